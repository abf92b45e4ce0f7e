/*
 * Clears an app's chats and supplies the state for the dialog that asks first. Confirming starts
 * `clear`, which waits for the host, removes the chats from this window and then moves the user on
 * if he is still at a place that is affected. The lists are refreshed at the end, whether it
 * worked or not.
 */
import { useRouter } from "@tanstack/react-router";
import { useSetAtom } from "jotai";
import { useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useChats } from "#ui/base/data/use-chats.ts";
import { useForgetChats } from "./use-forget-chats.ts";

interface ClearChatsTexts {
  cleared: string;
  failed: (error: unknown) => string;
}

/** Deletes all chats of an app, after a question. */
export function useClearChats(appId: number | null, { cleared, failed }: ClearChatsTexts) {
  const { chats, invalidateChats } = useChats(appId);
  const forgetChats = useForgetChats();
  const selectChat = useSetAtom(selectedChatIdAtom);
  const router = useRouter();
  const [isOpen, setOpen] = useState(false);
  const [isClearing, setClearing] = useState(false);

  const clear = async (ofAppId: number) => {
    setClearing(true);
    // The ids as known when the clearing starts. They are needed after the wait, for forgetting
    // the chats and for checking the page.
    const chatIds = chats.map(({ id }) => id);
    // Remembered before the wait, to tell afterwards whether the user has gone elsewhere.
    const page = router.state.location.href;
    try {
      await ipcClient.chat.clearAppChats(ofAppId);
      showSuccess(cleared);
      forgetChats(chatIds);
      // The answers that run in them end first. Meanwhile he may have gone on elsewhere.
      const { href, search } = router.state.location;
      // Navigates if the page is unchanged or shows one of the deleted chats. With chats 4 and 5
      // cleared, a user who went to chat 5 meanwhile is moved on, while one who went to chat 9 is
      // left alone.
      if (href === page || ("id" in search && chatIds.includes(Number(search.id)))) {
        selectChat(null);
        void router.navigate({ to: "/chat", search: { appId: ofAppId } });
      }
    } catch (error) {
      showError(failed(error));
    } finally {
      setClearing(false);
      // A failure may have come after some of them had gone.
      invalidateChats();
    }
  };
  return {
    canClear: appId !== null && chats.length > 0 && !isClearing,
    askToClear: () => setOpen(true),
    /** For `ClearAllChatsDialog`. */
    dialog: {
      isOpen,
      // While a clearing runs, requests to open or close the dialog are ignored.
      onOpenChange: (open: boolean) => !isClearing && setOpen(open),
      onConfirmClear: () => appId !== null && void clear(appId),
      chatCount: chats.length,
    },
  };
}
