import type { QueryClient } from "@tanstack/react-query";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { everyChatList } from "#ui/base/data/chat-cache.ts";

/** The title and app of a chat, without a request where a cached list holds it. */
export async function getChatMetadata(
  chatId: number,
  queryClient: QueryClient,
): Promise<Pick<ChatListItem, "appId" | "title"> | null> {
  const cached = queryClient
    .getQueriesData<readonly ChatListItem[]>(everyChatList)
    .flatMap(([, chats]) => chats ?? [])
    .find(({ id }) => id === chatId);
  try {
    return cached ?? (await ipcClient.chat.getChatMetadata(chatId));
  } catch (error) {
    console.warn(`[CHAT_UTILS] Failed to fetch chat metadata for ${chatId}:`, error);
    return null;
  }
}
