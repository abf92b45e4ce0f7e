/*
 * Shows at most one sign on a chat's tab, chosen from three sources: the chat's stream, a pending
 * question to the user and the set of chats with news. A running stream takes precedence over
 * news.
 */
import { useAtomValue } from "jotai";
import { useCallback, useSyncExternalStore } from "react";
import { Dot } from "#ui/kit/dot.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { chatsWithNewsAtom } from "#ui/base/state/chat-tabs.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useIsWaitingForUser } from "#ui/shared/user-input/use-user-input.ts";
import type { ChatStreams } from "./services.ts";

interface ChatTabActivityIndicatorProps {
  chatId: number;
  chatStreams: ChatStreams | undefined;
}

/** Turns while the chat is being answered, and marks what the user has to answer or has not seen. */
export function ChatTabActivityIndicator({ chatId, chatStreams }: ChatTabActivityIndicatorProps) {
  const { t } = useTranslator("chat");
  const hasNews = useAtomValue(chatsWithNewsAtom).has(chatId);
  // Kept stable, since useSyncExternalStore subscribes anew whenever this function changes.
  // Without streams there is nothing to end, and the chat counts as idle.
  const subscribe = useCallback(
    (listener: () => void) => chatStreams?.subscribeKey(chatId, listener) ?? (() => {}),
    [chatStreams, chatId],
  );
  const isBusy = useSyncExternalStore(subscribe, () => chatStreams?.isActive(chatId) ?? false);

  const isWaiting = useIsWaitingForUser(chatId);

  // Waiting counts only during a stream; an idle chat falls through to the news mark.
  if (isBusy && isWaiting) return <Dot variant="accent" label={t("waitingForYou")} />;
  if (isBusy)
    return (
      <Spinner
        role="img"
        aria-hidden={false}
        aria-label={t("chatInProgress")}
        className="text-accent"
      />
    );
  return hasNews ? <Dot variant="accent" label={t("newActivity")} /> : null;
}
