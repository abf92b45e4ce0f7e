/*
 * Shows the error of a chat's stream, with ways to mend it, and below that a failure to load its
 * proposal. The two are independent and may appear together. Dismissing the banner and mending the
 * cause both close the error in the same way, while the proposal's message has no close button.
 */
import { useNavigate } from "@tanstack/react-router";
import { useAtomValue } from "jotai";
import { errorMessage } from "#bridge/shared/errors.ts";
import { useOpenNewChat } from "#ui/base/chat-tabs/use-open-new-chat.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useProposal } from "../proposals/use-proposal.ts";
import { ChatErrorBanner } from "./chat-error-banner.tsx";
import { ErrorRemedy } from "./error-remedy.tsx";
import { useChatError } from "./use-chat-error.ts";

/** What went wrong in a chat, above its composer. */
export function ChatNotices({ chatId }: { chatId: number }) {
  const { t } = useTranslator("chat");
  const proposal = useProposal(chatId);
  const startNewChat = useStartNewChat(chatId);
  const { error, closeError } = useChatError(chatId);
  return (
    <>
      {error && (
        <ChatErrorBanner error={error} onDismiss={closeError}>
          <ErrorRemedy
            chatId={chatId}
            error={error}
            onStartNewChat={() => void startNewChat()}
            onMended={closeError}
          />
        </ChatErrorBanner>
      )}
      {proposal.error && (
        <p className="text-small text-danger">
          {t("errorLoadingProposal", { message: proposal.error.message })}
        </p>
      )}
    </>
  );
}

/**
 * Returns the action behind the offer to go on in a new chat, which is told the chat it comes
 * from.
 */
function useStartNewChat(fromChatId: number): () => Promise<void> {
  const { t } = useTranslator("chat");
  const appId = useAtomValue(selectedAppIdAtom);
  const openNewChat = useOpenNewChat();
  const navigate = useNavigate();
  return async () => {
    // The caller drops the returned promise, so failures have to be caught here. Both branches are
    // awaited for that reason: without it, a rejection would escape the catch and the user would
    // see nothing.
    try {
      // A new chat needs an app to belong to. With none selected, the user is taken to the home
      // screen instead.
      if (appId === null) await navigate({ to: "/" });
      else await openNewChat({ appId, fromChatId });
    } catch (error) {
      showError(t("composer.chat.failedCreateNewChat", { error: errorMessage(error) }));
    }
  };
}
