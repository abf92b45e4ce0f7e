/*
 * Holds the Korean notice that a queued message is being edited.
 */
import type { composer as english } from "../en/chat-composer.ts";
import type { Translation } from "../text-keys.ts";

export const composer: Translation<typeof english> = {
  chat: { editingQueuedMessage: "대기 중인 메시지 편집 중" },
};
