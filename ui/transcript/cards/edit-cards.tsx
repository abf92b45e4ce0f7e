/*
 * Draws the two cards for edits to an existing file. Both show the path and a summary above a body
 * that folds. TurboEditCard puts its content into one code block, while SearchReplaceCard hands it
 * to Changes, which splits a finished body into pairs of old and new code.
 */
import { Replace, Zap } from "lucide-react";
import { useMemo } from "react";
import {
  parseSearchReplaceBlocks,
  type SearchReplaceBlock,
} from "#bridge/shared/response-tags/search-replace.ts";
import { cn } from "#ui/kit/cn.ts";
import { CodeBlock } from "#ui/kit/code-block.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { CardInput } from "./frame/card-input.ts";
import {
  ToolCardFileTitle,
  ToolCardLines,
  ToolCardNote,
  ToolCardSection,
} from "./frame/card-texts.tsx";
import {
  didNotFinish,
  ToolCard,
  ToolCardBadge,
  ToolCardBody,
  ToolCardHeader,
  ToolCardStatus,
} from "./frame/tool-card.tsx";
import { useFold } from "./frame/use-fold.ts";

/** In a narrow chat the name of the file needs the room; the icon tells the kind as well. */
const besideStatus = "@max-lg:hidden";

/**
 * The fold is used twice: the frame opens and closes with it, and the summary, which stays visible
 * when folded, is cut to two lines until the card is open.
 */
export function TurboEditCard({ properties: { path, description }, content, state }: CardInput) {
  const { t } = useTranslator("chat");
  const fold = useFold();
  return (
    <ToolCard accentColor="sky" state={state} fold={fold}>
      <ToolCardHeader
        icon={<Zap />}
        end={
          <>
            <ToolCardStatus pending={t("transcript.cards.editing")} aborted={didNotFinish} />
            <ToolCardBadge className={besideStatus}>
              {t("transcript.cards.turboEdit")}
            </ToolCardBadge>
          </>
        }
      >
        <ToolCardFileTitle path={path} />
      </ToolCardHeader>
      <ToolCardLines>
        <ToolCardNote
          label={t("transcript.cards.summary")}
          className={cn(!fold.isExpanded && "line-clamp-2")}
        >
          {description}
        </ToolCardNote>
      </ToolCardLines>
      <ToolCardBody>
        <CodeBlock language="typescript" code={content} />
      </ToolCardBody>
    </ToolCard>
  );
}

/**
 * Only the state "finished" counts as complete, so an aborted edit shows its raw body, just as a
 * pending one does.
 */
export function SearchReplaceCard({
  properties: { path, description },
  content,
  state,
}: CardInput) {
  const { t } = useTranslator("chat");
  const fold = useFold();
  return (
    <ToolCard
      accentColor="violet"
      state={state}
      fold={fold}
      data-testid="velkrin-studio-search-replace"
    >
      <ToolCardHeader
        icon={<Replace />}
        end={
          <>
            <ToolCardStatus
              pending={t("transcript.cards.applyingChanges")}
              aborted={didNotFinish}
            />
            <ToolCardBadge className={besideStatus}>
              {t("transcript.cards.searchReplace")}
            </ToolCardBadge>
          </>
        }
      >
        <ToolCardFileTitle path={path} />
      </ToolCardHeader>
      <ToolCardLines>
        <ToolCardNote label={t("transcript.cards.summary")}>{description}</ToolCardNote>
      </ToolCardLines>
      <ToolCardBody>
        <Changes body={content} isComplete={state === "finished"} />
      </ToolCardBody>
    </ToolCard>
  );
}

/** An unfinished body shows as it is, since its last change would be missing from the list. */
function Changes({ body, isComplete }: { body: string; isComplete: boolean }) {
  // Skips the parser while the body still grows, and afterwards keeps the result, so that folding
  // the card doesn't parse the same text again.
  const changes = useMemo(
    () => (isComplete ? parseSearchReplaceBlocks(body) : []),
    [body, isComplete],
  );
  // The list is also empty when a finished body has no block that the parser recognises. The raw
  // text is then shown, so the content doesn't vanish.
  if (changes.length === 0) return <CodeBlock language="typescript" code={body} />;
  // Blocks have no id and two may be equal, so the position is the key. It is stable because the
  // list is made only from a finished body.
  return changes.map((change, index) => (
    <SearchReplaceChangeView key={index} index={index} {...change} />
  ));
}

function SearchReplaceChangeView({
  index,
  search,
  replace,
}: SearchReplaceBlock & { index: number }) {
  const { t } = useTranslator("chat");
  // The index starts at 0 and the heading at 1, so the first block reads "Change 1". Each change
  // is a container of its own: its width, not that of the window, decides whether search and
  // replace stand side by side or one below the other.
  return (
    <div className="@container">
      <div className="mb-1 text-small font-semibold text-2">
        {t("transcript.cards.change", { value: index + 1 })}
      </div>
      <div className="grid grid-cols-1 gap-2 @xl:grid-cols-2">
        <ToolCardSection label={t("common:search")}>
          <CodeBlock
            language="typescript"
            code={search}
            className="border-l-mark border-l-del-mark"
          />
        </ToolCardSection>
        <ToolCardSection label={t("transcript.cards.replace")}>
          <CodeBlock
            language="typescript"
            code={replace}
            className="border-l-mark border-l-add-mark"
          />
        </ToolCardSection>
      </div>
    </div>
  );
}
