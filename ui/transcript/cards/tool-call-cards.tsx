/*
 * Draws a tool call, with its result if its message has one, and a result that stands alone. Both
 * cards take the server and tool names from the tag's properties and pass their raw text to
 * ToolData, which turns it into code blocks. For a call, subjectOfCall first picks the file or
 * command out of the arguments; that subject goes under the tool name and also tells ToolData
 * which path need not be repeated. Results get no subject, so a path in them stays visible.
 */
import { CornerDownRight, Wrench } from "lucide-react";
import { memo, useMemo } from "react";
import { Badge } from "#ui/kit/badge.tsx";
import { CodeBlock } from "#ui/kit/code-block.tsx";
import { withoutOutsideMarks } from "#bridge/shared/outside-text.ts";
import type { TagAttributes } from "#bridge/shared/response-tags/parser.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { readableBlocks, subjectOfCall } from "./tool-data.ts";
import type { CallState, CardInput } from "./frame/card-input.ts";
import {
  ToolCardLines,
  ToolCardNote,
  ToolCardPathLine,
  ToolCardSection,
  ToolCardTitle,
} from "./frame/card-texts.tsx";
import {
  ToolCard,
  ToolCardBadge,
  ToolCardBody,
  ToolCardHeader,
  ToolCardStatus,
} from "./frame/tool-card.tsx";
import { useFold } from "./frame/use-fold.ts";

/** A call, and what its message says of its result. */
export interface ToolCallInput {
  /**
   * Read here for server, tool and auto-approved-reason, any of which may be missing.
   */
  properties: TagAttributes;
  /** The call's arguments, as JSON. */
  content: string;
  /** Absent for a call without an id, which no result can be paired with. */
  outcome?: { state: CallState; resultContent?: string; exitCode?: string };
}

/**
 * Without an outcome the body is just the arguments, with no section labels. With one, input and
 * result get a section each, and a result that is undefined becomes a note: running while pending,
 * otherwise no result. An empty string counts as a result and goes to ToolData.
 */
export function McpToolCallCard({ properties, content, outcome }: ToolCallInput) {
  const { t } = useTranslator("chat");
  const fold = useFold();
  // Drives two things: the badge in the header and the note with the reason itself.
  const reason = properties["auto-approved-reason"];
  // Finding the subject parses the arguments as JSON, so it is kept until they change.
  const subject = useMemo(() => subjectOfCall(content), [content]);
  // A string, so "0" would still count as present. It only words the aborted status; without it
  // that status reads as a plain failure.
  const exitCode = outcome?.exitCode;
  return (
    <ToolCard state={outcome?.state} fold={fold}>
      <ToolCardHeader
        icon={<Wrench />}
        end={
          <ToolCardStatus
            pending={t("transcript.cards.running")}
            asking={t("waitingForYou")}
            waiting={t("transcript.cards.waiting")}
            finished=""
            skipped={t("transcript.cards.skipped")}
            cut={t("transcript.cards.interrupted")}
            aborted={
              exitCode ? t("transcript.cards.exitCode", { exitCode }) : t("transcript.cards.failed")
            }
          />
        }
      >
        <ToolCardBadge>
          {outcome ? t("transcript.cards.tool") : t("transcript.cards.toolCall")}
        </ToolCardBadge>
        <ToolName properties={properties} subject={subject} />
        {reason && <Badge variant="ok">{t("autoApproved")}</Badge>}
      </ToolCardHeader>
      <ToolCardLines>
        <ToolCardNote className="text-ok">{reason}</ToolCardNote>
      </ToolCardLines>
      <ToolCardBody>
        {outcome ? (
          <>
            <ToolCardSection label={t("transcript.cards.input")}>
              <ToolData text={content} subject={subject} />
            </ToolCardSection>
            <ToolCardSection label={t("transcript.cards.result")}>
              {outcome.resultContent === undefined ? (
                <ToolCardNote className="italic">
                  {outcome.state === "pending"
                    ? t("transcript.cards.running2")
                    : t("transcript.cards.noResult")}
                </ToolCardNote>
              ) : (
                <ToolData text={outcome.resultContent} />
              )}
            </ToolCardSection>
          </>
        ) : (
          <ToolData text={content} subject={subject} />
        )}
      </ToolCardBody>
    </ToolCard>
  );
}

/** A result whose call is not in its message. */
export function McpToolResultCard({ properties, content }: CardInput) {
  const { t } = useTranslator("chat");
  const fold = useFold();
  return (
    <ToolCard accentColor="emerald" fold={fold}>
      <ToolCardHeader icon={<CornerDownRight />}>
        <ToolCardBadge>{t("transcript.cards.toolResult")}</ToolCardBadge>
        <ToolName properties={properties} />
      </ToolCardHeader>
      <ToolCardBody>
        <ToolData text={content} />
      </ToolCardBody>
    </ToolCard>
  );
}

interface ToolNameProps {
  properties: TagAttributes;
  /** What the tool worked on. */
  subject?: string;
}

/**
 * The space test also catches a rename such as "a.ts → b.ts", which is therefore cut at its end
 * like a command. The title attribute keeps the full text within reach.
 */
function ToolName({ properties: { server, tool }, subject }: ToolNameProps) {
  // When it is cut, a path keeps its end, a command or a question its beginning.
  const isCommand = subject?.includes(" ");
  return (
    <>
      {server && <Badge>{server}</Badge>}
      <span className="flex min-w-0 flex-col">
        <ToolCardTitle className="font-mono text-code">{tool}</ToolCardTitle>
        {isCommand ? (
          <span title={subject} className="truncate font-mono text-micro text-3">
            {subject}
          </span>
        ) : (
          <ToolCardPathLine path={subject} />
        )}
      </span>
    </>
  );
}

/**
 * Both props are strings, so memo can compare them by value and skip the parsing and diffing when
 * a card renders again with the same text. The marks come off before readableBlocks, which needs
 * to parse the text as JSON. Blocks have no id of their own, and their order follows from the
 * text, so the index serves as key.
 */
const ToolData = memo(function ToolData({ text, subject }: { text: string; subject?: string }) {
  return readableBlocks(withoutOutsideMarks(text), subject).map((block, index) => (
    <CodeBlock key={index} {...block} />
  ));
});
