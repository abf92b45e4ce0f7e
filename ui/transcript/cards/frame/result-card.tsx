import type { ReactNode } from "react";
import { CodeBlock } from "#ui/kit/code-block.tsx";
import type { Hue } from "#ui/kit/hue.ts";
import type { CardState } from "./card-input.ts";
import { ToolCardFact, ToolCardTitle } from "./card-texts.tsx";
import {
  type CardLabels,
  ToolCard,
  ToolCardBadge,
  ToolCardBody,
  ToolCardHeader,
  ToolCardStatus,
} from "./tool-card.tsx";
import { type Fold, useFold } from "./use-fold.ts";

interface ResultCardProps {
  icon: ReactNode;
  accentColor: Hue;
  badge: string;
  /** The app that was looked at, if it is another one. */
  appName?: string;
  title?: string;
  /** Stands in parentheses. */
  statistics?: string | false;
  note?: ReactNode;
  state: CardState;
  labels: CardLabels;
  content: string;
  language?: string;
  /** For a card that does not simply start closed. */
  fold?: Fold;
  "data-testid"?: string;
}

/** A request and its outcome in one line, and the raw result in the body. */
export function ResultCard({
  icon,
  badge,
  appName,
  title,
  statistics,
  note,
  labels,
  content,
  language = "log",
  fold,
  ...frame
}: ResultCardProps) {
  const ownFold = useFold();
  return (
    <ToolCard fold={fold ?? ownFold} {...frame}>
      <ToolCardHeader icon={icon} end={<ToolCardStatus {...labels} />}>
        <ToolCardBadge>{badge}</ToolCardBadge>
        <ToolCardBadge color="sky">{appName}</ToolCardBadge>
        <span className="flex min-w-0 flex-col">
          <ToolCardTitle>{title}</ToolCardTitle>
          <span className="-mt-0.5 flex gap-2 empty:hidden">
            <ToolCardFact className="shrink">{statistics && `(${statistics})`}</ToolCardFact>
            <ToolCardFact className="shrink">{note}</ToolCardFact>
          </span>
        </span>
      </ToolCardHeader>
      <ToolCardBody>
        {content.trim() && <CodeBlock language={language} code={content} />}
      </ToolCardBody>
    </ToolCard>
  );
}
