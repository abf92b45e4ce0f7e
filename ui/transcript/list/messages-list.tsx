/*
 * Draws the scrolling transcript of a chat and, under its messages, what belongs to its end. The
 * state of the stream and the role of the last message together decide what that is: an empty
 * state, the indicator of an answer, the undo and retry footer or the way to set up a provider.
 * The follower from useFollowEnd is attached to the scrolling element, and the button that leads
 * back to the end reads the same follower.
 */
import { ArrowDown, MessageSquare } from "lucide-react";
import { memo } from "react";
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { isChatStreamActive } from "#ui/shared/chat-stream/manager.ts";
import { useChatStreamState } from "#ui/shared/chat-stream/state-hooks.ts";
import { useChatMessagesSelector } from "#ui/base/data/use-chat-messages.ts";
import { useStoreSnapshot } from "#ui/base/hooks/store-hooks.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { UndoRetryFooter } from "../last-turn/undo-retry-footer.tsx";
import { AnswerIndicator } from "../message/answer-indicator.tsx";
import type { EndFollower } from "./end-follower.ts";
import { AnswersSubmitted, SetupBanner } from "./list-end.tsx";
import { MessagePages } from "./message-pages.tsx";
import { useFollowEnd } from "./use-follow-end.ts";

/**
 * One word stays the same while an answer grows, unlike the messages themselves. Undefined gives
 * "loading" and an empty list "none", which must stay apart: only the second is an empty chat.
 */
const lastRoleOf = (messages?: readonly ChatMessage[]) =>
  messages ? (messages.at(-1)?.role ?? "none") : "loading";

/** The transcript of one chat; another chat needs another key. */
export const MessagesList = memo(function MessagesList({ chatId }: { chatId: number | null }) {
  const { t } = useTranslator("chat");
  // Lives as long as the component and remembers the offset and the pinned state of one list.
  const follower = useFollowEnd(chatId);
  // Mounts every message, however far from the view.
  const isTestMode = useSettings().settings?.isTestMode === true;
  const stream = useChatStreamState(chatId);
  const isStreaming = isChatStreamActive(stream);
  const lastRole = useChatMessagesSelector(chatId, lastRoleOf);
  // Until the host has taken the turn, the last answer is still that of the turn before.
  const isAnswering = isStreaming && stream?.phase !== "admitting" && lastRole === "assistant";
  const hasMessages = lastRole === "user" || lastRole === "assistant";
  // A chat whose messages are still loading is not empty, so the empty state does not flash up
  // before them. Without a chat it shows at once.
  const isEmpty = !isStreaming && (chatId === null || lastRole === "none");
  // The scrolling element must keep a single child, because the follower watches only the first
  // one for growth. The button stands outside it, so that it does not scroll away.
  return (
    <div className="relative min-h-0 flex-1">
      <div
        ref={follower.attach}
        data-testid="messages-list"
        className="h-full overflow-x-hidden overflow-y-auto -outline-offset-2 [scrollbar-gutter:stable]"
      >
        <div className="mx-auto flex min-h-full max-w-2xl flex-col pt-3 pr-1 pl-3">
          <MessagePages chatId={chatId} isStreaming={isAnswering} showsAll={isTestMode} />
          {isEmpty && (
            <div className="my-auto">
              <SetupBanner chatId={chatId}>
                <EmptyState
                  icon={<MessageSquare />}
                  title={t(
                    chatId === null
                      ? "transcript.list.chooseAChat"
                      : "transcript.list.sendAMessageToGet",
                  )}
                />
              </SetupBanner>
            </div>
          )}
          <div className="flex flex-col gap-2 pb-3 empty:hidden">
            {isStreaming && !isAnswering && <AnswerIndicator hasBegun={false} />}
            {lastRole !== "loading" && chatId !== null && !isStreaming && (
              <UndoRetryFooter chatId={chatId} />
            )}
            <AnswersSubmitted chatId={chatId} />
            {hasMessages && <SetupBanner chatId={chatId} />}
          </div>
        </div>
      </div>
      <JumpToEndButton follower={follower} />
    </div>
  );
});

/**
 * Reads the pinned state here, so that a change of it need not render the whole list again.
 */
function JumpToEndButton({ follower }: { follower: EndFollower }) {
  const { t } = useTranslator("chat");
  if (useStoreSnapshot(follower.pinned)) return null;
  return (
    <IconButton
      label={t("scrollToBottom")}
      tooltipSide="top"
      className="absolute bottom-3 left-1/2 -translate-x-1/2 rounded-full border border-line-2 bg-raised shadow-menu hover:bg-raised hover:tint-hover"
      onClick={() => follower.scrollToEnd()}
    >
      <ArrowDown />
    </IconButton>
  );
}
