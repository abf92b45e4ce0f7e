/*
 * Holds the Brazilian Portuguese transcript texts for submitted answers and for starting a chat.
 */
import type { transcript as english } from "../en/chat-transcript.ts";
import type { Translation } from "../text-keys.ts";

export const transcript: Translation<typeof english> = {
  list: {
    answersSubmitted: "Respostas enviadas",
    sendAMessageToGet: "Envie uma mensagem para começar",
  },
};
