/*
 * Draws two kinds of report: a single security finding and a list of TypeScript problems. The
 * finding takes its colour and badge from its level and renders its body as Markdown, also while
 * the text is still arriving. The problem report reads its entries out of the body with a regular
 * expression, and shows the body as it stands when nothing matches.
 */
import { ShieldAlert, TriangleAlert } from "lucide-react";
import { useMemo } from "react";
import { Badge } from "#ui/kit/badge.tsx";
import { MarkdownText } from "#ui/shared/markdown-text.tsx";
import {
  isSecurityLevel,
  securityLevelAccent,
  SecurityLevelBadge,
} from "#ui/shared/security-level.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { CardInput } from "./frame/card-input.ts";
import { ToolCardNote, ToolCardOutput, ToolCardTitle } from "./frame/card-texts.tsx";
import { ToolCard, ToolCardBadge, ToolCardBody, ToolCardHeader } from "./frame/tool-card.tsx";
import { useFold } from "./frame/use-fold.ts";

/**
 * The state tells the Markdown text whether more is to come; it is not passed on to the frame.
 */
export function SecurityFindingCard({ properties, content, state }: CardInput) {
  const { t } = useTranslator("chat");
  const fold = useFold(true);
  const { title } = properties;
  // Some models write it with a capital; the list of findings knows it as well.
  const level = properties.level?.toLowerCase();
  // An unknown or missing level is not an error: the card then takes slate and goes without a
  // badge. The accent and the badge are asked for a known level alone, so both stay behind this
  // check.
  const hasLevel = isSecurityLevel(level);
  return (
    <ToolCard
      accentColor={hasLevel ? securityLevelAccent(level) : "slate"}
      showAccent
      fold={fold}
      data-testid="security-finding"
    >
      <ToolCardHeader icon={<ShieldAlert />}>
        {hasLevel && <SecurityLevelBadge level={level} />}
        <ToolCardTitle>{title || t("transcript.cards.securityFinding")}</ToolCardTitle>
      </ToolCardHeader>
      <ToolCardBody>
        {content && (
          <MarkdownText text={content} streaming={state === "pending"} className="px-1 text-ui" />
        )}
      </ToolCardBody>
    </ToolCard>
  );
}

/** A message may name a type such as Array<string>. */
const problemElement =
  /<problem\s+file="([^"]+)"\s+line="(\d+)"\s+column="(\d+)"\s+code="(\d+)">(.+?)<\/problem>/gs;

/**
 * A summary in the attributes wins as title. Without one the title counts the parsed problems,
 * which is 0 when the body is shown as plain output.
 */
export function ProblemReportCard({ properties: { summary }, content }: CardInput) {
  const { t } = useTranslator("chat");
  const fold = useFold();
  // matchAll throws on an expression without the flag g. It works on a copy, so the shared
  // constant carries no position over from one card to the next. An entry counts if its attributes
  // come in the order file, line, column, code and the last three are digits; its message runs to
  // the nearest closing tag.
  const problems = useMemo(() => [...content.matchAll(problemElement)], [content]);
  return (
    <ToolCard accentColor="amber" fold={fold} data-testid="problem-summary">
      <ToolCardHeader icon={<TriangleAlert />}>
        <ToolCardBadge>{t("transcript.cards.autoFix")}</ToolCardBadge>
        <ToolCardTitle>
          {summary ||
            t("transcript.cards.problemsFoundTypescriptErrors", { count: problems.length })}
        </ToolCardTitle>
      </ToolCardHeader>
      <ToolCardBody>
        {problems.length === 0 ? (
          <ToolCardOutput>{content}</ToolCardOutput>
        ) : (
          <ol className="max-h-md divide-y overflow-y-auto rounded-2 bg-sunken px-2.5">
            {problems.map(([, file, line, column, code, message], index) => (
              <li key={index} className="flex gap-2 py-2">
                <Badge className="tabular-nums">{index + 1}</Badge>
                <div className="min-w-0">
                  <div className="flex items-center gap-2 text-small">
                    <ToolCardTitle>{file}</ToolCardTitle>
                    <span className="font-mono text-micro text-3">{`${line}:${column}`}</span>
                    <Badge variant="line" className="font-mono">
                      {t("transcript.cards.ts", { code: code ?? "" })}
                    </Badge>
                  </div>
                  <ToolCardNote>{message}</ToolCardNote>
                </div>
              </li>
            ))}
          </ol>
        )}
      </ToolCardBody>
    </ToolCard>
  );
}
