import { useQueryClient } from "@tanstack/react-query";
import { useStore } from "jotai";
import { useCallback } from "react";
import { removeChatEverywhereAtom } from "#ui/base/state/chat-tabs.ts";
import { dropChats } from "#ui/base/data/chat-cache.ts";

/** Returns a function that takes deleted chats out of this window: their tabs, drafts and rows. */
export function useForgetChats(): (chatIds: readonly number[]) => void {
  const store = useStore();
  const queryClient = useQueryClient();
  return useCallback(
    (chatIds) => {
      for (const chatId of chatIds) store.set(removeChatEverywhereAtom, chatId);
      // The lists are fetched again later; until then the chat page would open a deleted chat.
      dropChats(queryClient, chatIds);
    },
    [store, queryClient],
  );
}
