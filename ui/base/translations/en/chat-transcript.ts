/**
 * Holds the English texts for submitted answers and for a chat without messages.
 */
export const transcript = {
  list: {
    answersSubmitted: "Answers submitted",
    sendAMessageToGet: "Send a message to get started",
  },
} as const;
