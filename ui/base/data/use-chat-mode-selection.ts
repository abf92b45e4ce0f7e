import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { useAtom } from "jotai";
import {
  type ChatMode,
  getEffectiveDefaultChatMode,
  type ResolvedModelSelection,
} from "#bridge/shared/settings-record.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";
import { useSettings } from "./use-settings.ts";
import { homeChatModeAtom } from "../state/composer.ts";
import { chatQuery, everyChatList, patchChatLists } from "./chat-cache.ts";

export interface ChatSelection {
  /** Null returns to the default mode. */
  chatMode?: ChatMode | null;
  modelSelection?: ResolvedModelSelection;
}

/** The mode and the model of a chat; without a chat, the mode that the home composer starts with. */
export function useChatModeSelection(chatId: number | null = null) {
  const { settings, updateSettings } = useSettings();
  const [homeMode, setHomeMode] = useAtom(homeChatModeAtom);
  const { data: chat = null, isLoading } = useQuery(chatQuery(chatId));
  const update = useUpdateChatSelection();

  const effectiveDefaultMode = settings ? getEffectiveDefaultChatMode(settings) : "build";
  const storedChatMode = chat?.chatMode ?? null;
  const selectedMode = (chatId === null ? homeMode : storedChatMode) ?? effectiveDefaultMode;

  const setChatSelection = async (selection: ChatSelection) => {
    if (chatId !== null) await update.mutateAsync({ chatId, ...selection });
  };
  return {
    chat,
    isLoading,
    settings,
    storedChatMode,
    selectedMode,
    /** The mode in which the next turn runs: no mode falls back to another one. */
    effectiveMode: selectedMode,
    /** The model of the settings while the chat has none: then it lacks an effort level. */
    selectedModel: chat?.modelSelection ?? settings?.selectedModel,
    /** `setChatSelection` and `setChatMode` show a failure, and reject. */
    setChatSelection,
    setChatMode: async (chatMode: ChatMode | null) => {
      if (chatId !== null) await setChatSelection({ chatMode });
      else if (chatMode) {
        setHomeMode(chatMode);
        await updateSettings({ selectedChatMode: chatMode });
      }
    },
  };
}

function useUpdateChatSelection() {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (update: { chatId: number } & ChatSelection) => ipcClient.chat.updateChat(update),
    onMutate: async ({ chatId, ...selection }) => {
      const { queryKey } = chatQuery(chatId);
      await queryClient.cancelQueries({ queryKey });
      const undoLists = await patchChatLists(queryClient, everyChatList, { chatId, ...selection });
      const before = queryClient.getQueryData(queryKey);
      queryClient.setQueryData(queryKey, (chat) => chat && { ...chat, ...selection });
      return () => {
        undoLists();
        queryClient.setQueryData(queryKey, before);
      };
    },
    onError: (_error, _update, undo) => undo?.(),
    onSettled: () => void queryClient.invalidateQueries({ queryKey: queryKeys.chats.all }),
    meta: { showErrorToast: true },
  });
}
