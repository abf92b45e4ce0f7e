/*
 * Turns preview results sent by the host into what the user sees: a toast, reloaded messages, an
 * opened chat and a new screenshot. One subscription in an effect receives them. The parts of a
 * result are handled independently of each other, and neither the reload nor the opening is
 * awaited, so a slow one doesn't hold up the rest.
 */
import { useQueryClient } from "@tanstack/react-query";
import { useRouter } from "@tanstack/react-router";
import { atom, useStore } from "jotai";
import { useEffect } from "react";
import { versionPreviewEvents } from "#bridge/contracts/version.ts";
import { createEventClient } from "#bridge/window/clients.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { isWritingElsewhere, useSelectChat } from "#ui/base/chat-tabs/select-chat.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { openChatTabAtom } from "#ui/base/state/chat-tabs.ts";
import { replaceChatMessagesAtom } from "#ui/base/state/chats.ts";
import { showError, showSuccess, showWarning } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";
import { useScreenshotManager } from "../preview/screenshot/provider.ts";

const events = createEventClient(versionPreviewEvents);

/**
 * The keys are the kinds that a notification can have, so the kind alone picks the function.
 */
const toasts = {
  success: showSuccess,
  warning: showWarning,
  error: showError,
};

/** The chat from which the user has last asked for a new one with its first messages. */
export const forkedChatIdAtom = atom<number | null>(null);

/** Shows how the version operations that this window has started ended. */
export function useOperationResults(): void {
  const store = useStore();
  const router = useRouter();
  const queryClient = useQueryClient();
  const { selectChat } = useSelectChat();
  const { requestCapture } = useScreenshotManager();
  useEffect(() => {
    async function reloadChat(chatId: number) {
      try {
        // The messages are replaced only once the answer is there. If the read fails, the chat
        // keeps the ones it had and the user gets a warning.
        const { messages } = await ipcClient.chat.getChat(chatId);
        store.set(replaceChatMessagesAtom, chatId, messages);
      } catch {
        showWarning(String(phrase("home:shared.versions.versionChangedButRestored")));
      }
    }
    async function openChat(appId: number, chatId: number) {
      // First, since a chat that no list holds gets no tab.
      await queryClient.invalidateQueries({ queryKey: queryKeys.chats.all });
      // Read after the await, so that a fork asked for in the meantime counts. In the first case
      // the chat only gets a tab and the user stays where they are.
      if (isWritingElsewhere(router, store.get(forkedChatIdAtom)))
        store.set(openChatTabAtom, chatId);
      else selectChat({ appId, chatId, scrollToBottom: true });
    }
    return events.onPreviewResult((result) => {
      const { appId, notification, affectedChatId, createdChatId } = result;
      if (notification) toasts[notification.kind](notification.message);
      if (affectedChatId !== null) void reloadChat(affectedChatId);
      if (createdChatId !== null) void openChat(appId, createdChatId);
      // A look at a version tells neither.
      const isReplaced = affectedChatId !== null || notification?.kind === "success";
      // A warning without an affected chat ends here, while the same warning with affected chat 7
      // goes on to the capture.
      if (!isReplaced) return;
      requestCapture(appId, "commit");
    });
  }, [store, router, queryClient, selectChat, requestCapture]);
}
