import { Bot, Check, CircleX, TriangleAlert } from "lucide-react";
import { type ReactNode, useMemo, useState } from "react";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Chevron } from "#ui/kit/chevron.tsx";
import { CodeBlock } from "#ui/kit/code-block.tsx";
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

const statusBadges = new Map<string, ReactNode>([
  [
    "complete",
    <Badge key="complete" variant="ok">
      <Check />
      Completed
    </Badge>,
  ],
  [
    "partial",
    <Badge key="partial" variant="warn">
      <TriangleAlert />
      Partial
    </Badge>,
  ],
  [
    "blocked",
    <Badge key="blocked" variant="danger">
      <CircleX />
      Blocked
    </Badge>,
  ],
]);

export function SubagentCard({ content, outcome }: ToolCallInput) {
  const fold = useFold();
  const { description, role, allowedFiles } = useMemo(() => parseSubagentInput(content), [content]);
  const resultContent = outcome?.resultContent;
  const result = useMemo(() => parseSubagentResult(resultContent ?? ""), [resultContent]);
  const status =
    result?.status &&
    (statusBadges.get(result.status) ?? <Badge className="capitalize">{result.status}</Badge>);
  return (
    <ToolCard accentColor="violet" state={outcome?.state} fold={fold}>
      <ToolCardHeader
        icon={<Bot />}
        end={
          <>
            {status}
            <ToolCardStatus pending="" aborted="" finished={status ? undefined : ""} />
          </>
        }
      >
        <ToolCardBadge>Sub-Agent</ToolCardBadge>
        <Badge className="capitalize">{role.slice(0, 40)}</Badge>
        <ToolCardTitle className="text-small text-2">{description.slice(0, 200)}</ToolCardTitle>
      </ToolCardHeader>
      <ToolCardBody>
        <ToolCardSection label="Goal & Configuration">
          <ToolCardNote className="text-1">{description}</ToolCardNote>
          <ToolCardNote label="Allowed files: ">{allowedFiles.join(", ")}</ToolCardNote>
        </ToolCardSection>
        {resultContent !== undefined && (
          <ToolCardSection
            label={
              <>
                {outcome?.isError ? "Sub-Agent Error" : "Sub-Agent Output"}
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

function Usage({ model, tokens, costUsd }: SubagentResult) {
  return (
    <span className="ml-auto flex flex-wrap gap-1">
      {model && <Badge>{model}</Badge>}
      {tokens !== null && <Badge>{tokens.toLocaleString()} tokens</Badge>}
      {costUsd > 0 && <Badge>${costUsd.toFixed(4)}</Badge>}
    </span>
  );
}

function Report({ result, raw }: { result: SubagentResult; raw: string }) {
  const { errorText, resultText, notes, actionsTaken } = result;
  const [showActions, setShowActions] = useState(false);
  const [showRawJson, setShowRawJson] = useState(false);
  return (
    <>
      <ToolCardOutput className="bg-danger-wash text-danger">{errorText}</ToolCardOutput>
      <ToolCardOutput className="font-sans">{resultText}</ToolCardOutput>
      {notes !== resultText && <ToolCardNote label="Note: ">{notes}</ToolCardNote>}
      {actionsTaken.length > 0 && (
        <Disclosure isOpen={showActions} onToggle={setShowActions}>
          Actions Performed ({actionsTaken.length})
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
        {showRawJson ? "Hide raw JSON envelope" : "View raw JSON envelope"}
      </Disclosure>
      {showRawJson && <CodeBlock {...prettyJsonWithLanguage(raw)} />}
    </>
  );
}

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
