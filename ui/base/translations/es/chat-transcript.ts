/*
 * Holds the Spanish texts for submitted answers and for a chat without messages.
 */
import type { transcript as english } from "../en/chat-transcript.ts";
import type { Translation } from "../text-keys.ts";

/**
 * The English object is imported just for its type, so it adds no code here.
 */
export const transcript: Translation<typeof english> = {
  list: {
    answersSubmitted: "Respuestas enviadas",
    sendAMessageToGet: "Envía un mensaje para empezar",
  },
};
