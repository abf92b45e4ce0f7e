/*
 * Shows the run of a sub-agent: its role and goal, and what came back. The goal is parsed from the
 * content of the call, the answer from the outcome, which may be missing. An answer that the
 * parser recognises is laid out as a report with badges for its usage, and other text is shown as
 * it is. The report remembers which of its two sections are open, while the button that opens them
 * just asks for the change.
 */
import { Bot, Check, CircleX, TriangleAlert } from "lucide-react";
import { type ReactNode, useMemo, useState } from "react";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Chevron } from "#ui/kit/chevron.tsx";
import { CodeBlock } from "#ui/kit/code-block.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { prettyJsonWithLanguage } from "./json.ts";
import {
  parseSubagentInput,
  parseSubagentResult,
  type SubagentResult,
} from "./subagent-records.ts";
import type { ToolCallInput } from "./tool-call-cards.tsx";
import {
  ToolCardNote,
  ToolCardOutput,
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

/**
 * The const assertion keeps the variants as literal types; as plain strings they would no longer
 * tell the badge which variant is meant.
 */
const knownStatuses = new Map([
  [
    "complete",
    { variant: "ok", icon: <Check />, label: phrase("chat:transcript.cards.completed") },
  ],
  [
    "partial",
    { variant: "warn", icon: <TriangleAlert />, label: phrase("chat:transcript.cards.partial") },
  ],
  [
    "blocked",
    { variant: "danger", icon: <CircleX />, label: phrase("chat:transcript.cards.blocked") },
  ],
] as const);

function StatusBadge({ status }: { status: string }) {
  const { t } = useTranslator();
  // The cast is for the type checker alone. At run time the status may be any text, and get
  // returns undefined for one the map lacks; that text then goes into a plain badge.
  const known = knownStatuses.get(status as "complete");
  if (!known) return <Badge className="capitalize">{status}</Badge>;
  return (
    <Badge variant={known.variant}>
      {known.icon}
      {t(known.label)}
    </Badge>
  );
}

/**
 * The header cuts the role at 40 characters and the description at 200 so that a long goal cannot
 * fill it; the body gives the description in full.
 */
export function SubagentCard({ content, outcome }: ToolCallInput) {
  const { t } = useTranslator("chat");
  const fold = useFold();
  const { description, role, allowedFiles } = useMemo(() => parseSubagentInput(content), [content]);
  const resultContent = outcome?.resultContent;
  // Hooks cannot be skipped, so a missing answer is parsed as an empty text. The section for the
  // answer tests for undefined and not for emptiness, so an empty answer still gets its place.
  const result = useMemo(() => parseSubagentResult(resultContent ?? ""), [resultContent]);
  // Falsy when there is no result or its status is empty. The general status then gets an empty
  // text for finished, and undefined when this badge stands beside it, so the two belong together.
  const status = result?.status && <StatusBadge status={result.status} />;
  return (
    <ToolCard accentColor="violet" state={outcome?.state} fold={fold}>
      <ToolCardHeader
        icon={<Bot />}
        end={
          <>
            {status}
            <ToolCardStatus
              pending=""
              asking={t("waitingForYou")}
              waiting={t("transcript.cards.waiting")}
              aborted=""
              skipped={t("transcript.cards.skipped")}
              cut={t("transcript.cards.interrupted")}
              finished={status ? undefined : ""}
            />
          </>
        }
      >
        <ToolCardBadge>{t("transcript.cards.subAgent")}</ToolCardBadge>
        <Badge className="capitalize">{role.slice(0, 40)}</Badge>
        <ToolCardTitle className="text-small text-2">{description.slice(0, 200)}</ToolCardTitle>
      </ToolCardHeader>
      <ToolCardBody>
        <ToolCardSection label={t("transcript.cards.goalConfiguration")}>
          <ToolCardNote className="text-1">{description}</ToolCardNote>
          <ToolCardNote label={t("transcript.cards.allowedFiles")}>
            {allowedFiles.join(", ")}
          </ToolCardNote>
        </ToolCardSection>
        {resultContent !== undefined && (
          <ToolCardSection
            label={
              <>
                {outcome?.state === "aborted"
                  ? t("transcript.cards.subAgentError")
                  : t("transcript.cards.subAgentOutput")}
                {result && <Usage {...result} />}
              </>
            }
          >
            {result ? (
              <Report result={result} raw={resultContent} />
            ) : (
              <CodeBlock language="text" code={resultContent} />
            )}
          </ToolCardSection>
        )}
      </ToolCardBody>
    </ToolCard>
  );
}

/**
 * Zero tokens are shown, since null is what marks an unknown number. A cost of 0 is hidden,
 * because the parser also gives 0 for a missing cost. A cost of 0.01234 reads $0.0123.
 */
function Usage({ model, tokens, costUsd }: SubagentResult) {
  const { t } = useTranslator("chat");
  return (
    <span className="ml-auto flex flex-wrap gap-1">
      {model && <Badge>{model}</Badge>}
      {tokens !== null && <Badge>{t("transcript.tokenCount", { count: tokens })}</Badge>}
      {costUsd > 0 && <Badge>${costUsd.toFixed(4)}</Badge>}
    </span>
  );
}

/**
 * Notes that equal the result text are left out so that the same text does not appear twice. The
 * raw answer is formatted while its section is open, which spares the work for a closed one.
 */
function Report({ result, raw }: { result: SubagentResult; raw: string }) {
  const { t } = useTranslator("chat");
  const { errorText, resultText, notes, actionsTaken } = result;
  // Both sections start closed, and their state lasts as long as the report stays mounted.
  const [showActions, setShowActions] = useState(false);
  const [showRawJson, setShowRawJson] = useState(false);
  return (
    <>
      <ToolCardOutput className="bg-danger-wash text-danger">{errorText}</ToolCardOutput>
      <ToolCardOutput className="font-sans">{resultText}</ToolCardOutput>
      {notes !== resultText && (
        <ToolCardNote label={t("transcript.cards.note")}>{notes}</ToolCardNote>
      )}
      {actionsTaken.length > 0 && (
        <Disclosure isOpen={showActions} onToggle={setShowActions}>
          {t("transcript.cards.actionsPerformed", { count: actionsTaken.length })}
        </Disclosure>
      )}
      {showActions &&
        actionsTaken.map(({ tool, input }, index) => (
          <div key={index} className="truncate font-mono text-micro text-3">
            <span className="font-semibold text-hue-violet">{String(tool)}</span>{" "}
            {JSON.stringify(input)}
          </div>
        ))}
      <Disclosure isOpen={showRawJson} onToggle={setShowRawJson}>
        {showRawJson
          ? t("transcript.cards.hideRawJsonEnvelope")
          : t("transcript.cards.viewRawJsonEnvelope")}
      </Disclosure>
      {showRawJson && <CodeBlock {...prettyJsonWithLanguage(raw)} />}
    </>
  );
}

/**
 * Holds no state itself. onToggle gets the wanted new value and not the click event, which lets
 * the report pass its state setters directly.
 */
function Disclosure({
  isOpen,
  onToggle,
  children,
}: {
  isOpen: boolean;
  onToggle: (isOpen: boolean) => void;
  children: ReactNode;
}) {
  return (
    <Button
      variant="ghost"
      size="sm"
      aria-expanded={isOpen}
      className="self-start pl-0.5"
      onClick={() => onToggle(!isOpen)}
    >
      <Chevron open={isOpen} />
      {children}
    </Button>
  );
}
