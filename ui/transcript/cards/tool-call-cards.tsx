import { CornerDownRight, Wrench } from "lucide-react";
import { memo } from "react";
import { Badge } from "#ui/kit/badge.tsx";
import { CodeBlock } from "#ui/kit/code-block.tsx";
import type { TagAttributes } from "#bridge/shared/response-tags/parser.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { prettyJsonWithLanguage } from "./json.ts";
import type { CardInput, CardState } from "./frame/card-input.ts";
import {
  ToolCardLines,
  ToolCardNote,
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
  properties: TagAttributes;
  /** The call's arguments, as JSON. */
  content: string;
  /** Absent for a call without an id, which no result can be paired with. */
  outcome?: { state: CardState; resultContent?: string; isError: boolean };
}

export function McpToolCallCard({ properties, content, outcome }: ToolCallInput) {
  const { t } = useTranslator("chat");
  const fold = useFold();
  const reason = properties["auto-approved-reason"];
  return (
    <ToolCard state={outcome?.state} fold={fold}>
      <ToolCardHeader
        icon={<Wrench />}
        end={
          <ToolCardStatus
            pending="Running"
            finished=""
            aborted={outcome?.isError ? "Failed" : "No result"}
          />
        }
      >
        <ToolCardBadge>{outcome ? "Tool" : "Tool Call"}</ToolCardBadge>
        <ToolName properties={properties} />
        {reason && <Badge variant="ok">{t("autoApproved")}</Badge>}
      </ToolCardHeader>
      <ToolCardLines>
        <ToolCardNote className="text-ok">{reason}</ToolCardNote>
      </ToolCardLines>
      <ToolCardBody>
        {outcome ? (
          <>
            <ToolCardSection label="Input">
              <JsonBlock text={content} />
            </ToolCardSection>
            <ToolCardSection label="Result">
              {outcome.resultContent === undefined ? (
                <ToolCardNote className="italic">
                  {outcome.state === "aborted" ? "No result." : "Running…"}
                </ToolCardNote>
              ) : (
                <JsonBlock text={outcome.resultContent} />
              )}
            </ToolCardSection>
          </>
        ) : (
          <JsonBlock text={content} />
        )}
      </ToolCardBody>
    </ToolCard>
  );
}

/** A result whose call is not in its message. */
export function McpToolResultCard({ properties, content }: CardInput) {
  const fold = useFold();
  return (
    <ToolCard accentColor="emerald" fold={fold}>
      <ToolCardHeader icon={<CornerDownRight />}>
        <ToolCardBadge>Tool Result</ToolCardBadge>
        <ToolName properties={properties} />
      </ToolCardHeader>
      <ToolCardBody>
        <JsonBlock text={content} />
      </ToolCardBody>
    </ToolCard>
  );
}

function ToolName({ properties: { server, tool } }: { properties: TagAttributes }) {
  return (
    <>
      {server && <Badge>{server}</Badge>}
      <ToolCardTitle className="font-mono text-code">{tool}</ToolCardTitle>
    </>
  );
}

const JsonBlock = memo(function JsonBlock({ text }: { text: string }) {
  return <CodeBlock {...prettyJsonWithLanguage(text)} />;
});
