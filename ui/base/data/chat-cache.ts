import {
  type QueryClient,
  type QueryFilters,
  queryOptions,
  skipToken,
} from "@tanstack/react-query";
import type { Chat, ChatListItem } from "#bridge/contracts/chat.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

/** The chats of one app, or of all; newest first. */
export const chatListQuery = (appId: number | null) =>
  queryOptions({
    queryKey: queryKeys.chats.list({ appId }),
    queryFn: () => ipcClient.chat.getChats(appId ?? undefined),
  });

/**
 * A chat with its messages; nothing is asked while `chatId` is null. While a long chat opens, it has
 * only the last ones.
 */
export const chatQuery = (chatId: number | null) =>
  queryOptions({
    queryKey: queryKeys.chats.detail({ chatId: chatId ?? 0 }),
    queryFn: chatId === null ? skipToken : ({ client }) => loadChat(client, chatId),
  });

async function loadChat(client: QueryClient, chatId: number): Promise<Chat> {
  const { queryKey } = chatQuery(chatId);
  if (!client.getQueryData(queryKey)) {
    // If this fails, so does the request for the whole chat, and tells why.
    const end = await ipcClient.chat.getChatEnd(chatId).catch(() => null);
    if (end?.isWhole) return end.chat;
    if (end) {
      client.setQueryData(queryKey, (known) => known ?? end.chat);
      await rendered();
    }
  }
  return ipcClient.chat.getChat(chatId);
}

/** Ends when the page has shown what it has just received, or can't. */
const rendered = () =>
  new Promise<void>((resolve) =>
    setTimeout(() => requestIdleCallback(() => resolve(), { timeout: 500 })),
  );

/** Finds the cached lists of chats, and neither single chats nor searches. */
export const everyChatList = {
  predicate: ({ queryKey: [family, appId, ...others] }) =>
    family === queryKeys.chats.all[0] && appId !== undefined && others.length === 0,
} satisfies QueryFilters;

/** Finds the lists in which the chats of an app stand. */
export const chatListsWith = (appId: number): QueryFilters => ({
  predicate: (query) =>
    everyChatList.predicate(query) && (query.queryKey[1] === appId || query.queryKey[1] === null),
});

type ChatRows = readonly ChatListItem[] | undefined;

/**
 * Shows a change of one chat in the cached lists before the host has made it. The returned function
 * takes it back.
 */
export async function patchChatLists(
  queryClient: QueryClient,
  lists: QueryFilters,
  { chatId, ...patch }: { chatId: number } & Partial<ChatListItem>,
): Promise<() => void> {
  // An answer that is under way would bring the old value back.
  await queryClient.cancelQueries(lists);
  const before = queryClient.getQueriesData<ChatRows>(lists);
  queryClient.setQueriesData<ChatRows>(lists, (chats) =>
    chats?.map((chat) => (chat.id === chatId ? { ...chat, ...patch } : chat)),
  );
  return () => {
    for (const [queryKey, chats] of before) queryClient.setQueryData(queryKey, chats);
  };
}

/** Takes deleted chats out of every cached list, so that nothing opens them again. */
export function dropChats(queryClient: QueryClient, chatIds: readonly number[]): void {
  queryClient.setQueriesData<ChatRows>(everyChatList, (chats) =>
    chats?.filter(({ id }) => !chatIds.includes(id)),
  );
}
