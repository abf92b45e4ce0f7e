/*
 * Draws what is known about an answer in up to two rows: time, model, tokens and the copy buttons,
 * then the decision on its changes and the version it made. The message brings most of it,
 * DecisionContext the decision, and the versions of the selected app the number and title of the
 * commit. Whatever is missing is left out.
 */
import { useQuery } from "@tanstack/react-query";
import { useAtomValue } from "jotai";
import { Bot, Check, Copy, GitCommitHorizontal } from "lucide-react";
import { use } from "react";
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Status } from "#ui/kit/status.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useCopy } from "#ui/kit/use-copy.ts";
import { useChatStream } from "#ui/shared/chat-stream/use-chat-stream.ts";
import { versionsQuery } from "#ui/base/data/use-versions.ts";
import { DecisionContext } from "../cards/decision.ts";
import { versionRowTitle } from "../last-turn/version-rules.ts";
import { ageText } from "#ui/shared/age.tsx";
import { useTime } from "#ui/base/hooks/use-now.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { messageToMarkdown } from "./copy-as-markdown.ts";

const notApplied = { variant: "off", label: phrase("chat:transcript.message.notApplied") } as const;
/**
 * The footer looks a decision up without a fallback, so each value the context can hold needs an
 * entry. Whether the user can still decide makes no difference to the label.
 */
const decisions = {
  approved: { variant: "ok", label: phrase("chat:transcript.message.approved") },
  rejected: { variant: "danger", label: phrase("chat:transcript.message.rejected") },
  waits: notApplied,
  passed: notApplied,
} as const;

/** What is known about a finished answer. Its height never changes, so nothing under it moves. */
export function AnswerFooter({ message, text }: { message: ChatMessage; text: string }) {
  const { t } = useTranslator("chat");
  const { model, createdAt, commitHash, requestId } = message;
  // The cards of an answer alone would look as if the changes had been made.
  const decision = use(DecisionContext);
  // Both rows have a fixed height and their text does not wrap, so a long model name or version
  // title is cut short instead. The second row is there only with a decision or a commit.
  return (
    <footer className="text-micro whitespace-nowrap text-3 icon-12">
      <div className="flex h-slim items-center gap-3">
        {createdAt && <MessageTime time={new Date(createdAt)} />}
        {model && (
          <span title={model} className="flex min-w-0 items-center gap-1">
            <Bot />
            <span className="truncate">{model}</span>
          </span>
        )}
        {text && (
          <span
            data-testid="token-usage-badge"
            title={t("transcript.message.outputTokenUsage")}
            className="@max-md:hidden"
          >
            {t("transcript.tokenCount", { count: outputTokensOf(message, text) })}
          </span>
        )}
        <span className="ml-auto flex items-center gap-2">
          {requestId && <CopyRequestIdButton requestId={requestId} />}
          {text && <CopyMessageButton text={text} />}
        </span>
      </div>
      {(decision || commitHash) && (
        <div className="flex h-box items-center gap-3">
          {decision && (
            <Status variant={decisions[decision].variant} className="text-micro icon-12">
              {t(decisions[decision].label)}
            </Status>
          )}
          {commitHash && <VersionLabel commitHash={commitHash} />}
        </div>
      )}
    </footer>
  );
}

/** Estimated from the text when the provider gave no count. */
function outputTokensOf(
  { outputTokens, totalTokens, inputTokens }: ChatMessage,
  text: string,
): number {
  // Tests the type and not the value, so a reported count of 0 is shown as it is.
  if (typeof outputTokens === "number") return outputTokens;
  // A total of 1200 with an input of 1000 gives 200. A total below the input gives 0 and not a
  // negative count.
  if (typeof totalTokens === "number" && typeof inputTokens === "number")
    return Math.max(0, totalTokens - inputTokens);
  // A text of 100 characters gives 70 / 4 = 17.5, rounded up to 18. Even the shortest text counts
  // as one token.
  return Math.max(1, Math.ceil((text.length * 0.7) / 4));
}

const dayMs = 24 * 3_600_000;

/**
 * Shows the age of an answer during its first day and its date from then on. The full date is
 * always in the title.
 */
function MessageTime({ time }: { time: Date }) {
  const translator = useTranslator();
  // Date and time are formatted apart and joined by a phrase, so that each language can set their
  // order.
  const date = translator.t("chat:transcript.message.dateAtTime", {
    date: translator.format.date(time, { dateStyle: "medium" }),
    time: translator.format.date(time, { timeStyle: "short" }),
  });
  // Exactly 24 hours already give the date. A time slightly ahead of this clock makes the
  // difference negative and is still told as an age.
  const age = useTime((now) =>
    now - time.getTime() < dayMs ? ageText(time, now, translator) : date,
  );
  return (
    <time dateTime={time.toISOString()} title={date}>
      {age}
    </time>
  );
}

function CopyMessageButton({ text }: { text: string }) {
  const { t } = useTranslator("chat");
  const { copied, copy } = useCopy("Failed to copy content:");
  // An empty box of the button's size holds its place during a stream, so that nothing beside it
  // shifts. The hooks above must run before this return.
  if (useChatStream().isStreaming) return <span className="size-slim" />;
  // Copies the text as messageToMarkdown turns it out, not as it is stored. The name for screen
  // readers stays the same while the label tells of the copy.
  return (
    <IconButton
      size="sm"
      label={copied ? t("common:copied") : t("transcript.message.copy")}
      aria-label={t("transcript.message.copy")}
      data-testid="copy-message-button"
      onClick={() => copy(messageToMarkdown(text))}
    >
      {copied ? <Check className="text-ok" /> : <Copy />}
    </IconButton>
  );
}

function CopyRequestIdButton({ requestId }: { requestId: string }) {
  const { t } = useTranslator("chat");
  const { copied, copy } = useCopy();
  // The tooltip shows only the first eight characters, but the whole id is copied. After that the
  // aria-label is dropped, so that the visible text becomes the button's name.
  return (
    <Tooltip
      text={
        copied
          ? t("common:copied")
          : t("transcript.message.copyRequestId", { requestId: requestId.slice(0, 8) })
      }
    >
      <button
        type="button"
        aria-label={copied ? undefined : t("transcript.message.copyRequestId2")}
        onClick={() => copy(requestId)}
        className="cursor-pointer rounded-1 hover:text-1 @max-md:hidden"
      >
        {copied ? t("transcript.message.copied") : t("transcript.message.requestId")}
      </button>
    </Tooltip>
  );
}

function VersionLabel({ commitHash }: { commitHash: string }) {
  const { t } = useTranslator("chat");
  const { data: versions = [] } = useQuery(versionsQuery(useAtomValue(selectedAppIdAtom)));
  // Seven characters are compared, so a shortened hash finds its version as well. An empty one
  // would match the first version, but the footer draws no label for it.
  const position = versions.findIndex(({ oid }) => oid.startsWith(commitHash.slice(0, 7)));
  const message = versions[position]?.message;
  // While the versions load, or when none matches, the position is -1 and there is no message, so
  // nothing is drawn.
  if (!message) return null;
  // The list is numbered from its end: position 2 of 10 is version 8, and the last entry is
  // version 1. The title keeps the whole message, while the visible text drops a leading
  // [velkrinStudio], in upper or lower case.
  return (
    <span title={message} className="flex min-w-0 items-center gap-1">
      <GitCommitHorizontal />
      <span className="font-medium text-2">
        {t("transcript.message.version", { value: versions.length - position })}
      </span>
      <span className="truncate">
        {versionRowTitle(message.replace(/^\[velkrinStudio\]\s*/i, ""))}
      </span>
    </span>
  );
}
