import { useQueryClient } from "@tanstack/react-query";
import { useStore } from "jotai";
import { useEffect } from "react";
import { versionPreviewEvents } from "#bridge/contracts/version.ts";
import { createEventClient } from "#bridge/window/clients.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useSelectChat } from "#ui/base/chat-tabs/select-chat.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { replaceChatMessagesAtom } from "#ui/base/state/chats.ts";
import { showError, showSuccess, showWarning } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";

const events = createEventClient(versionPreviewEvents);

const toasts = {
  success: showSuccess,
  warning: (message: string) => showWarning(message, { duration: 8000 }),
  error: showError,
};

/** Shows how the version operations that this window has started ended. */
export function useOperationResults(): void {
  const store = useStore();
  const queryClient = useQueryClient();
  const { selectChat } = useSelectChat();
  useEffect(() => {
    async function reloadChat(chatId: number) {
      try {
        const { messages } = await ipcClient.chat.getChat(chatId);
        store.set(replaceChatMessagesAtom, chatId, messages);
      } catch {
        showWarning(String(phrase("home:shared.versions.versionChangedButRestored")));
      }
    }
    async function openChat(appId: number, chatId: number) {
      // First, since a chat that no list holds gets no tab.
      await queryClient.invalidateQueries({ queryKey: queryKeys.chats.all });
      selectChat({ appId, chatId, scrollToBottom: true });
    }
    return events.onPreviewResult((result) => {
      const { appId, notification, affectedChatId, createdChatId } = result;
      if (notification) toasts[notification.kind](notification.message);
      if (affectedChatId !== null) void reloadChat(affectedChatId);
      if (createdChatId !== null) void openChat(appId, createdChatId);
    });
  }, [store, queryClient, selectChat]);
}
