/*
 * Provides the two actions that start and delete a chat, including where the user ends up
 * afterwards. Both read the Jotai store at the moment they run, not through subscriptions, so
 * after a wait they can see what has changed meanwhile. Failures of the host calls end in an error
 * toast and are not passed on to the caller.
 */
import { useQueryClient } from "@tanstack/react-query";
import { useNavigate } from "@tanstack/react-router";
import { useStore } from "jotai";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useOpenNewChat } from "#ui/base/chat-tabs/use-open-new-chat.ts";
import { homeChatInputValueAtom } from "#ui/base/state/composer.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { appsQuery } from "#ui/base/data/use-apps.ts";
import { useChats } from "#ui/base/data/use-chats.ts";
import { readDraft, shownDeletedChatAtom, writeDraftText } from "#ui/shared/drafts.ts";
import { useForgetChats } from "./use-forget-chats.ts";

/** Starts and deletes chats of an app. */
export function useChatActions(appId: number | null) {
  const { t } = useTranslator("chat");
  const store = useStore();
  const navigate = useNavigate();
  const openNewChat = useOpenNewChat();
  const { invalidateChats } = useChats(appId);
  const forgetChats = useForgetChats();
  const queryClient = useQueryClient();

  const startChat = async (): Promise<void> => {
    const deletedChatId = store.get(shownDeletedChatAtom);
    // If a deleted chat is still on show, the text typed there is carried over to the new chat.
    const draft = deletedChatId === null ? "" : readDraft(store, deletedChatId).text;
    if (appId === null) {
      // An empty draft must not overwrite what may already stand in the input of the home page.
      if (draft) store.set(homeChatInputValueAtom, draft);
      void navigate({ to: "/" });
      return;
    }
    try {
      const chatId = await openNewChat({ appId });
      // Drafts are kept by chat id, so the text can be written once the new chat has one. If
      // opening fails, this is skipped.
      if (draft) writeDraftText(store, chatId, draft);
    } catch (error) {
      showError(t("failedCreateChat", { error: errorMessage(error) }));
    }
  };

  const deleteChat = async (chatId: number) => {
    // The host tells the window of the deletion first, which already clears the selection.
    const wasSelected = store.get(selectedChatIdAtom) === chatId;
    try {
      await ipcClient.chat.deleteChat(chatId);
    } catch (error) {
      showError(t("failedDeleteChat", { error: errorMessage(error) }));
      // After a failure the chat's tab, draft and row have to stay, so nothing below may run.
      return;
    }
    showSuccess(t("chatDeleted"));
    forgetChats([chatId]);
    // Read again, since the user may have moved on during the deletion. If chat 7 was selected and
    // the selection is now 7 or null, he is led away from it. If he has opened chat 9 meanwhile,
    // he stays there. If 7 was not selected before, a null selection is no reason to navigate.
    const selected = store.get(selectedChatIdAtom);
    if (selected === chatId || (wasSelected && selected === null)) {
      store.set(selectedChatIdAtom, null);
      // Reads the cache without fetching. If the apps are not loaded, `app` is undefined and the
      // details page is the target.
      const app = queryClient.getQueryData(appsQuery.queryKey)?.find(({ id }) => id === appId);
      // The project of the chats without one is nothing that a user knows of.
      const to = app?.isDefaultChatProject ? "/chat" : "/app-details";
      void (appId === null ? navigate({ to: "/" }) : navigate({ to, search: { appId } }));
    }
    invalidateChats();
  };
  return { startChat, deleteChat };
}
