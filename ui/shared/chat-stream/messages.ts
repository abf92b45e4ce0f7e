import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { chatMessagesAtom, replaceChatMessagesAtom } from "#ui/base/state/chats.ts";
import type { WindowStateStore } from "#ui/base/state/store.ts";

/** Brings what the database holds of a chat into the window, which may be ahead of it. */
export function takeStoredMessages(
  store: Pick<WindowStateStore, "get" | "set">,
  chatId: number,
  stored: readonly ChatMessage[],
): void {
  const shown = store.get(chatMessagesAtom).get(chatId) ?? [];
  if (shown.length > stored.length) return;
  store.set(replaceChatMessagesAtom, chatId, mergeMessages(stored, shown));
}

/** A message that is still being written is longer here than in the database. */
function mergeMessages(stored: readonly ChatMessage[], shown: readonly ChatMessage[]) {
  const shownById = new Map(shown.map((message) => [message.id, message]));
  return stored.map((message) => {
    const ours = shownById.get(message.id);
    const isAhead =
      ours &&
      ours.content.length > message.content.length &&
      ours.content.startsWith(message.content);
    return isAhead ? ours : message;
  });
}
