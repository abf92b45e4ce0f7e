import type { QueryClient } from "@tanstack/react-query";
import type { ChatResponseChunk, StreamingPatch } from "#bridge/contracts/chat-stream.ts";
import { queryKeys } from "../query-keys.ts";
import { chatMessagesAtom } from "../state/chats.ts";
import { withEntry } from "../state/collections.ts";
import type { WindowStateStore } from "../state/store.ts";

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
  const { chatId, messages, streamingMessageId, streamingPatch, streamingPreview } = chunk;
  if (streamingPreview) chatStreams?.setPreview(chatId, streamingPreview.content);
  if (messages)
    store.set(chatMessagesAtom, withEntry(store.get(chatMessagesAtom), chatId, messages));
  else if (streamingMessageId !== undefined && streamingPatch) {
    const isApplied = applyStreamingPatch(store, chatId, streamingMessageId, streamingPatch);
    if (!isApplied)
      void queryClient.invalidateQueries({ queryKey: queryKeys.chats.detail({ chatId }) });
  }
}

/** Changes nothing and returns false where the window's copy is not the one that was patched. */
export function applyStreamingPatch(
  store: WindowStateStore,
  chatId: number,
  messageId: number,
  { offset, content, prefixHash }: StreamingPatch,
): boolean {
  const messages = store.get(chatMessagesAtom).get(chatId);
  const index = messages?.findIndex(({ id }) => id === messageId) ?? -1;
  const message = messages?.[index];
  if (!messages || !message || message.content.length < offset) return false;
  const hasDrifted =
    prefixHash !== undefined &&
    offset > 0 &&
    hashTextPrefix(message.content, offset) !== prefixHash;
  if (hasDrifted) return false;
  const patched = { ...message, content: message.content.slice(0, offset) + content };
  const list = messages.with(index, patched);
  store.set(chatMessagesAtom, withEntry(store.get(chatMessagesAtom), chatId, list));
  return true;
}

/** Of the first `length` UTF-16 code units; the host computes the same. */
export function hashTextPrefix(text: string, length: number): number {
  let hash = 5381;
  const end = Math.min(length, text.length);
  for (let index = 0; index < end; index++) hash = (hash * 33) ^ text.charCodeAt(index);
  return hash >>> 0;
}
