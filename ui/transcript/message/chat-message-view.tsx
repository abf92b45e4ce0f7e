/*
 * Renders one message of a chat, as a prompt with its attachments or as an answer with its cards.
 * The stored content carries more than prose, so markers for cancelled, interrupted and missing
 * answers are read from it first and then kept out of the text. An answer hands its request id and
 * what may be approved to the cards through contexts. While it is being written it ends in a live
 * preview and an indicator, and afterwards in a footer.
 */
import { useIsMutating } from "@tanstack/react-query";
import { useAtomValue } from "jotai";
import { CircleStop, TriangleAlert } from "lucide-react";
import { memo, useMemo } from "react";
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import {
  endsWithCancellationMarker,
  stripCancellationMarker,
} from "#bridge/shared/chat-turns/cancellation.ts";
import {
  readInterruption,
  readMissingAnswer,
  stripInterruptionMarker,
  toOneLine,
} from "#bridge/shared/chat-turns/interruption.ts";
import { cn } from "#ui/kit/cn.ts";
import {
  useChatStreamPreviewText,
  useChatStreamState,
} from "#ui/shared/chat-stream/state-hooks.ts";
import { MarkdownText } from "#ui/shared/markdown-text.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { DecisionContext, decisionOf } from "../cards/decision.ts";
import { RequestIdContext } from "../cards/request-id.ts";
import { AnswerIndicator } from "./answer-indicator.tsx";
import { AnswerFooter } from "./answer-footer.tsx";
import { MessageAttachmentChip } from "./attachment-chip.tsx";
import {
  parseMessageAttachments,
  writtenPromptOf,
} from "#bridge/shared/response-tags/attachment-tags.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { StreamingMessageContent } from "./message-content.tsx";
import { RestoreButton } from "./restore-button.tsx";

interface ChatMessageViewProps {
  message: ChatMessage;
  isLast: boolean;
  /** This is the answer that is being written. */
  isStreaming: boolean;
  /** This is a prompt whose answer was cancelled. */
  isCancelledPrompt: boolean;
}

/**
 * The memo compares props by identity, so a changed message must arrive as a new object; one
 * altered in place would not be drawn again.
 */
export const ChatMessageView = memo(function ChatMessageView({
  message,
  isLast,
  isStreaming,
  isCancelledPrompt,
}: ChatMessageViewProps) {
  const { t } = useTranslator("chat");
  // A prompt learns of the cancellation from its parent through the prop, while an answer carries
  // the marker at the end of its own content.
  const isCancelled = isCancelledPrompt || endsWithCancellationMarker(message.content);
  return (
    <article
      data-role={message.role}
      // Dimmed by colour: opacity would take hints and code below the contrast needed to read them.
      className={cn(
        "flex flex-col gap-1 pb-4",
        isCancelled && "text-3 [--text-color-1:var(--text-color-2)]",
      )}
    >
      {message.role === "user" ? (
        <Prompt message={message} canRestore={!isCancelled} />
      ) : (
        <Answer {...{ message, isLast, isStreaming, isCancelled }} />
      )}
      {isCancelled && (
        <span className="flex items-center gap-1 self-end text-micro text-2 icon-12">
          <CircleStop />
          {t("transcript.message.cancelled")}
        </span>
      )}
    </article>
  );
});

/** What is sent after a plan was accepted names its file. */
const nameThePlan = (prompt: string) =>
  /^\/implement-plan=\S+$/.test(prompt)
    ? String(phrase("chat:transcript.message.implementAcceptedPlan"))
    : prompt;

/**
 * The restore button has two possible places: inside the text box, or in the row of attachments
 * when there is no text. A prompt with neither text nor attachments shows no button.
 */
function Prompt({
  message: { id, content },
  canRestore,
}: {
  message: ChatMessage;
  canRestore: boolean;
}) {
  // The plan command is replaced only when it is the whole prompt: "/implement-plan=x" becomes the
  // phrase, "/implement-plan=x now" stays.
  const text = useMemo(() => writtenPromptOf(nameThePlan(content)), [content]);
  // Read from the raw content, since the text above is meant for reading and is no source for the
  // tags.
  const attachments = useMemo(() => parseMessageAttachments(content), [content]);
  // One attachment gets "lg", two or three get "md", four or more get "sm". None also yields "md",
  // but then no chip is drawn.
  const size = attachments.length === 1 ? "lg" : attachments.length <= 3 ? "md" : "sm";
  return (
    <div className="flex flex-col gap-2 pl-4 @md:pl-bar">
      {text && (
        <div className="relative rounded-3 border bg-sunken py-2 pr-bar pl-3">
          <MarkdownText text={text} />
          {canRestore && <RestoreButton messageId={id} className="absolute top-1.5 right-1.5" />}
        </div>
      )}
      {attachments.length > 0 && (
        <div className="flex flex-wrap items-start justify-end gap-2">
          {canRestore && !text && <RestoreButton messageId={id} />}
          {attachments.map((attachment, index) => (
            <MessageAttachmentChip key={index} attachment={attachment} size={size} />
          ))}
        </div>
      )}
    </div>
  );
}

function Answer({
  message,
  isLast,
  isStreaming,
  isCancelled,
}: {
  message: ChatMessage;
  isLast: boolean;
  isStreaming: boolean;
  isCancelled: boolean;
}) {
  const { t } = useTranslator("chat");
  const { content } = message;
  // Undefined means the answer was not interrupted. An empty string means it was, without a
  // reason, so test against undefined and not for truth.
  const interruption = readInterruption(content);
  const isMissing = readMissingAnswer(content) !== undefined;
  // An answer recorded as missing counts as having no text at all. In any other the markers are
  // taken out, or they would be shown as prose.
  const text = isMissing ? "" : stripCancellationMarker(stripInterruptionMarker(content));
  const chatId = useAtomValue(selectedChatIdAtom) ?? 0;
  // Counts the approvals running anywhere in the window under this chat's key, so one started from
  // another card also blocks this answer's cards. The 0 above only fills the key when no chat is
  // selected.
  const isApproving = useIsMutating({ mutationKey: queryKeys.proposals.approval({ chatId }) }) > 0;
  // Only the last answer can be approved, once it is fully written and while no approval is
  // running.
  const canApprove = isLast && !isStreaming && !isApproving;
  return (
    <DecisionContext value={decisionOf(message, canApprove)}>
      <RequestIdContext value={message.requestId}>
        {text && <StreamingMessageContent text={text} isStreaming={isStreaming} />}
      </RequestIdContext>
      {!text && isCancelled && (
        <p className="text-2 italic">{t("transcript.message.responseCancelledBeforeAny")}</p>
      )}
      {interruption !== undefined && <Interruption reason={interruption} />}
      {isStreaming ? (
        <LiveEnd hasText={text !== ""} />
      ) : (
        <AnswerFooter message={message} text={text} />
      )}
    </DecisionContext>
  );
}

/** The error above the composer says why, and twice would be once too often. */
function Interruption({ reason }: { reason: string }) {
  const { t } = useTranslator("chat");
  // Compared through toOneLine, so that an error of several lines still matches a reason kept on
  // one. On a match, or with an empty reason, the general sentence is shown; any other reason is
  // shown itself.
  const shown = useChatStreamState(useAtomValue(selectedChatIdAtom))?.error ?? "";
  return (
    <p className="flex gap-1 text-2 italic icon-12">
      <TriangleAlert className="mt-1 shrink-0" />
      <span className="line-clamp-3 wrap-anywhere">
        {reason === "" || reason === toOneLine(shown)
          ? t("transcript.message.responseInterruptedBeforeFinished")
          : reason}
      </span>
    </p>
  );
}

/** Under an answer that is being written: what is about to be added to it, and the indicator. */
function LiveEnd({ hasText }: { hasText: boolean }) {
  // The preview comes from the stream state and is not part of the message's text. Either of the
  // two is enough for the indicator to count the answer as begun.
  const preview = useChatStreamPreviewText(useAtomValue(selectedChatIdAtom) ?? 0);
  return (
    <>
      {preview && (
        <div className="pt-1">
          <StreamingMessageContent text={preview} isStreaming />
        </div>
      )}
      <AnswerIndicator hasBegun={hasText || preview !== ""} />
    </>
  );
}
