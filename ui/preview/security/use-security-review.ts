import { useQuery } from "@tanstack/react-query";
import { useRouter } from "@tanstack/react-router";
import { useAtomValue, useStore } from "jotai";
import { useState } from "react";
import { securityContracts } from "#bridge/contracts/security.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createContractClient } from "#bridge/window/clients.ts";
import { useChatStream } from "#ui/shared/chat-stream/use-chat-stream.ts";
import { useSelectChat } from "#ui/base/chat-tabs/select-chat.ts";
import { useChatModeSelection } from "#ui/base/data/use-chat-mode-selection.ts";
import { useCreateChat } from "#ui/base/data/use-create-chat.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { isChatPanelHiddenAtom, showPreviewModeAtom } from "#ui/base/state/panels.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

export const securityClient = createContractClient(securityContracts);

/** Fails while the app has no review. */
export function useLatestSecurityReview(appId: number) {
  return useQuery({
    queryKey: queryKeys.securityReview.byApp({ appId }),
    queryFn: () => securityClient.getLatestSecurityReview(appId),
  });
}

/**
 * Returns a function to call when the user asks for a chat, which may take a while to make. What that
 * returns shows it beside the security panel, where he still waits for it.
 */
export function useOpenChat(appId: number): () => (chatId: number) => void {
  const store = useStore();
  const router = useRouter();
  const { selectChatFrom } = useSelectChat();
  return () => {
    const { href } = router.state.location;
    return (chatId) => {
      selectChatFrom(href, { chatId, appId });
      if (store.get(selectedChatIdAtom) !== chatId) return;
      // Afterwards: selecting a chat brings back the panels as that chat last had them.
      store.set(isChatPanelHiddenAtom, false);
      store.set(showPreviewModeAtom, "security");
    };
  };
}

/** Starts a review in a new chat. It counts as running until its findings are loaded. */
export function useRunSecurityReview(appId: number, loadReview: () => Promise<unknown>) {
  const { t } = useTranslator("home");
  const createChat = useCreateChat();
  const beginOpening = useOpenChat(appId);
  const { streamMessage } = useChatStream({ hasChatId: false });
  const { selectedMode } = useChatModeSelection(useAtomValue(selectedChatIdAtom));
  const [isRunning, setRunning] = useState(false);

  const run = async () => {
    setRunning(true);
    const openChat = beginOpening();
    try {
      // Who works in build mode gets versions, also of the fixes that follow.
      const initialChatMode = selectedMode === "build" ? selectedMode : undefined;
      const chatId = await createChat({ appId, initialChatMode });
      openChat(chatId);
      const onSettled = () => void loadReview().finally(() => setRunning(false));
      streamMessage({ prompt: "/security-review", chatId, onSettled });
    } catch (error) {
      showError(
        t("preview.securityReview.failedRunSecurityReview", { error: errorMessage(error) }),
      );
      setRunning(false);
    }
  };
  return { isRunning, onRun: () => void run() };
}
