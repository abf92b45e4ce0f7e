import { useQuery, useQueryClient } from "@tanstack/react-query";
import { useCallback } from "react";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { queryKeys } from "../query-keys.ts";
import { chatListQuery } from "./chat-cache.ts";

const noChats: readonly ChatListItem[] = [];

/** The chats of one app, or of all apps, newest first. */
export function useChats(appId: number | null = null) {
  const queryClient = useQueryClient();
  const { data, isLoading, error } = useQuery(chatListQuery(appId));
  /** Starts to fetch again whatever is known of chats. */
  const invalidateChats = useCallback(
    () => void queryClient.invalidateQueries({ queryKey: queryKeys.chats.all }),
    [queryClient],
  );
  return { chats: data ?? noChats, loading: isLoading, failure: error, invalidateChats };
}
