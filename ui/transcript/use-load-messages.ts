import { useQuery } from "@tanstack/react-query";
import { useStore } from "jotai";
import { useLayoutEffect } from "react";
import { takeStoredMessages } from "#ui/shared/chat-stream/messages.ts";
import { useChatStreamManager } from "#ui/shared/chat-stream/provider.ts";
import { chatQuery } from "#ui/base/data/chat-cache.ts";
import { chatMessagesAtom, replaceChatMessagesAtom } from "#ui/base/state/chats.ts";

/** Brings the stored messages into the window when a chat opens, and whenever they change. */
export function useLoadMessages(chatId: number | null): void {
  const store = useStore();
  const manager = useChatStreamManager();
  const { data: chat, isFetching, isFetchedAfterMount } = useQuery(chatQuery(chatId));
  // Before the browser paints, so that the messages show a frame earlier.
  useLayoutEffect(() => {
    // What was cached before this fetch may be older than what the window shows.
    const isFresh = isFetchedAfterMount && !isFetching;
    if (!chat || (!isFresh && store.get(chatMessagesAtom).has(chat.id))) return;
    // What a running turn has sent is newer than the database.
    if (manager.getIsStreaming(chat.id)) takeStoredMessages(store, chat.id, chat.messages);
    else store.set(replaceChatMessagesAtom, chat.id, chat.messages);
  }, [store, manager, chat, isFetching, isFetchedAfterMount]);
}
