/*
 * Holds the Brazilian Portuguese notice that a queued message is being edited.
 */
import type { composer as english } from "../en/chat-composer.ts";
import type { Translation } from "../text-keys.ts";

export const composer: Translation<typeof english> = {
  chat: { editingQueuedMessage: "Editando mensagem na fila" },
};
