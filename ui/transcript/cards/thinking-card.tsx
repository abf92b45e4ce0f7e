/*
 * Shows a model's reasoning as a foldable block of Markdown, or a small savings card when the
 * content is a token-savings query string instead. ThinkingCard decides between the two by
 * matching the whole content against one pattern. While the state is pending the text renders as
 * streaming, and a folded block previews its first line. Fold state comes from useSelfFolding, and
 * two buttons change it: the header toggles, the rail beside the text closes.
 */
import { Leaf } from "lucide-react";
import { Chevron } from "#ui/kit/chevron.tsx";
import { Collapse } from "#ui/kit/collapse.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { MarkdownText } from "#ui/shared/markdown-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { CardInput } from "./frame/card-input.ts";
import { ToolCardTitle } from "./frame/card-texts.tsx";
import { ToolCard, ToolCardHeader } from "./frame/tool-card.tsx";
import { useSelfFolding } from "./frame/use-fold.ts";

/**
 * Anchored at both ends, so reasoning that merely mentions this string stays ordinary text. The
 * two groups hold the original and the sent token counts, in that order.
 */
const tokenSavings =
  /^velkrin-studio-token-savings\?original-tokens=([\d.]+)&smart-context-tokens=([\d.]+)$/;

/** The model's reasoning: open while it streams, one quiet line afterwards. */
export function ThinkingCard({ content, state }: CardInput) {
  // The hooks run before the early return below, because content can grow into a match between
  // renders and React needs the same hooks each time.
  const { t } = useTranslator("chat");
  const isPending = state === "pending";
  const { isExpanded, setExpanded } = useSelfFolding(isPending);
  const [, original, sent] = tokenSavings.exec(content) ?? [];
  // Both groups are still strings here, so a count of "0" is truthy and still leads to the savings
  // card.
  if (original && sent)
    return (
      <TokenSavingsCard
        originalTokens={parseFloat(original)}
        smartContextTokens={parseFloat(sent)}
      />
    );

  return (
    <div className="text-ui">
      <button
        type="button"
        aria-expanded={isExpanded}
        onClick={() => setExpanded(!isExpanded)}
        className="flex h-slim max-w-full cursor-pointer items-center gap-1.5 rounded-1 text-2 icon-14 transition-colors hover:text-1"
      >
        <Chevron open={isExpanded} />
        <span className="shrink-0 font-medium">
          {isPending ? t("transcript.cards.thinking") : t("transcript.cards.thought")}
        </span>
        {!isExpanded && <span className="truncate text-3">{firstLineOf(content)}</span>}
      </button>
      <Collapse open={isExpanded} className="flex">
        <button
          type="button"
          aria-label={t("transcript.cards.collapseThinking")}
          onClick={() => setExpanded(false)}
          className="group flex w-chip shrink-0 cursor-pointer pl-1.5 -outline-offset-2"
        >
          <span className="border-l border-line-2 group-hover:border-l-mark group-hover:border-line-field" />
        </button>
        <MarkdownText text={content} streaming={isPending} className="flex-1 py-1 text-ui text-2" />
      </Collapse>
    </div>
  );
}

/** Models begin with a bold heading, whose words stand for the whole thought. */
function firstLineOf(text: string): string {
  // The dot stops at a line break, so this takes the first line that isn't blank, at most 201
  // characters of it. Trimming comes first, or trailing spaces would keep the closing asterisks
  // from matching: "\n**Plan the fix** \nMore" gives "Plan the fix".
  const line = /\S.{0,200}/.exec(text)?.[0] ?? "";
  return line.trim().replaceAll(/^\*{1,2}|\*{1,2}$/g, "");
}

function TokenSavingsCard({
  originalTokens,
  smartContextTokens,
}: {
  originalTokens: number;
  smartContextTokens: number;
}) {
  const { t } = useTranslator("chat");
  const saved = originalTokens - smartContextTokens;
  // With 1000 original and 250 sent tokens, 750 are saved and this is 75. An original of 0 gives 0
  // rather than a division by zero.
  const percent = originalTokens > 0 ? Math.round((saved / originalTokens) * 100) : 0;
  return (
    <Tooltip side="top" text={t("transcript.cards.savedTokens", { tokens: Math.round(saved) })}>
      <ToolCard accentColor="green">
        <ToolCardHeader icon={<Leaf />}>
          <ToolCardTitle className="text-small text-ok">
            {t("transcript.cards.savedCodebaseTokensWith", { percent })}
          </ToolCardTitle>
        </ToolCardHeader>
      </ToolCard>
    </Tooltip>
  );
}
