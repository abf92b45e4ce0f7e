import { useQuery } from "@tanstack/react-query";
import { useRouter } from "@tanstack/react-router";
import { atom, useAtom, useAtomValue, useStore } from "jotai";
import { securityContracts } from "#bridge/contracts/security.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createContractClient } from "#bridge/window/clients.ts";
import { useChatStream } from "#ui/shared/chat-stream/use-chat-stream.ts";
import { useSelectChat } from "#ui/base/chat-tabs/select-chat.ts";
import { useChatModeSelection } from "#ui/base/data/use-chat-mode-selection.ts";
import { useCreateChat } from "#ui/base/data/use-create-chat.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { withMember, withoutMember } from "#ui/base/state/collections.ts";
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

/** A review goes on while the user looks at something else, and must not be started twice. */
const reviewedAppsAtom = atom<ReadonlySet<number>>(new Set<number>());

/** Starts a review in a new chat. It counts as running until its findings are loaded. */
export function useRunSecurityReview(appId: number, loadReview: () => Promise<unknown>) {
  const { t } = useTranslator("home");
  const createChat = useCreateChat();
  const beginOpening = useOpenChat(appId);
  const { streamMessage } = useChatStream({ hasChatId: false });
  const besideChatId = useAtomValue(selectedChatIdAtom);
  const { selectedMode } = useChatModeSelection(besideChatId);
  const [reviewedApps, setReviewedApps] = useAtom(reviewedAppsAtom);
  const end = () => setReviewedApps((apps) => withoutMember(apps, appId));

  const run = async () => {
    setReviewedApps((apps) => withMember(apps, appId));
    const openChat = beginOpening();
    try {
      // Who works in build mode gets versions, also of the fixes that follow.
      const initialChatMode = selectedMode === "build" ? selectedMode : undefined;
      // Its model reads the whole code. Another one may be of somebody whom the user shows none of it.
      const fromChatId = besideChatId ?? undefined;
      const chatId = await createChat({ appId, initialChatMode, fromChatId });
      openChat(chatId);
      const onSettled = () => void loadReview().finally(end);
      streamMessage({ prompt: "/security-review", chatId, onSettled });
    } catch (error) {
      showError(
        t("preview.securityReview.failedRunSecurityReview", { error: errorMessage(error) }),
      );
      end();
    }
  };
  return { isRunning: reviewedApps.has(appId), onRun: () => void run() };
}
