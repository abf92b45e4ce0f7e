import type { QueryClient } from "@tanstack/react-query";
import type { ChatResponseChunk } from "#bridge/contracts/chat-stream.ts";
import type { Chat, ChatMessage } from "#bridge/contracts/chat.ts";
import {
  applyPatch,
  type HashedText,
  hashText,
  type StreamingPatch,
} from "#bridge/shared/chat-turns/streaming-patch.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { chatMessagesAtom, chatTodosAtom, replaceChatMessagesAtom } from "#ui/base/state/chats.ts";
import { withEntry } from "#ui/base/state/collections.ts";
import type { WindowStateStore } from "#ui/base/state/store.ts";

/** Keeps the text that a chat shows while its answer is being written. */
export interface ChatPreviews {
  setPreview(chatId: number, text: string): void;
}

interface ChunkTargets {
  store: WindowStateStore;
  queryClient: QueryClient;
  chatStreams?: ChatPreviews;
}

/** Shows what a turn that was started elsewhere adds to a chat of this window. */
export function showChatChunk(
  chunk: ChatResponseChunk,
  { store, queryClient, chatStreams }: ChunkTargets,
): void {
  const { chatId, messages, streamingMessageId, streamingPatch, streamingPreview, todos } = chunk;
  const queryKey = queryKeys.chats.detail({ chatId });
  // The first turn has just given the chat its mode and model, which the composer shows and changes.
  if (chunk.effectiveChatMode && !queryClient.getQueryData<Chat>(queryKey)?.modelSelection)
    void queryClient.invalidateQueries({ queryKey });
  if (todos) store.set(chatTodosAtom, withEntry(store.get(chatTodosAtom), chatId, todos));
  if (streamingPreview) chatStreams?.setPreview(chatId, streamingPreview.content);
  if (messages) store.set(replaceChatMessagesAtom, chatId, messages);
  else if (streamingMessageId !== undefined && streamingPatch) {
    const isApplied = applyStreamingPatch(store, chatId, streamingMessageId, streamingPatch);
    if (!isApplied) void queryClient.invalidateQueries({ queryKey });
  }
}

/** Spares hashing the whole answer again for each of its pieces. */
const hashedContents = new WeakMap<ChatMessage, HashedText>();

/** Changes nothing and returns false where the window's copy is not the one that was patched. */
export function applyStreamingPatch(
  store: WindowStateStore,
  chatId: number,
  messageId: number,
  patch: StreamingPatch,
): boolean {
  const messages = store.get(chatMessagesAtom).get(chatId);
  const index = messages?.findIndex(({ id }) => id === messageId) ?? -1;
  const message = messages?.[index];
  if (!messages || !message) return false;
  const next = applyPatch(hashedContents.get(message) ?? hashText(message.content), patch);
  if (!next) return false;
  const patched = { ...message, content: next.text };
  hashedContents.set(patched, next);
  const list = messages.with(index, patched);
  store.set(chatMessagesAtom, withEntry(store.get(chatMessagesAtom), chatId, list));
  return true;
}
