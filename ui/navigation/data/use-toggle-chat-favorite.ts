import { useMutation, useQueryClient } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { chatListsWith, patchChatLists } from "#ui/base/data/chat-cache.ts";

interface Favorite {
  chatId: number;
  appId: number;
  /** The new value. */
  isFavorite: boolean;
}

/** Shows the star at once and takes it back if the host refuses; the caller tells the failure. */
export function useToggleChatFavorite() {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: ({ chatId, isFavorite }: Favorite) =>
      ipcClient.chat.setChatFavorite({ chatId, isFavorite }),
    onMutate: ({ chatId, appId, isFavorite }) =>
      patchChatLists(queryClient, chatListsWith(appId), { chatId, isFavorite }),
    onError: (_error, _favorite, undo) => undo?.(),
    onSettled: (_data, _error, { appId }) => queryClient.invalidateQueries(chatListsWith(appId)),
  });
}
