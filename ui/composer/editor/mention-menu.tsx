/*
 * Draws the suggestions of the text editor as a listbox and keeps no state of its own: the caller
 * passes the rows and the highlighted index, and hears of hovering and clicks through callbacks.
 * The keyboard stays with the editor, which keeps the focus and refers to the highlighted row by
 * its id.
 */
import { History } from "lucide-react";
import { Badge } from "#ui/kit/badge.tsx";
import { cn } from "#ui/kit/cn.ts";
import type { Hue } from "#ui/kit/hue.ts";
import { menuPopup, menuRow } from "#ui/kit/menu-look.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import type { MentionItem } from "./use-mention-sources.ts";

/**
 * Earlier prompts have no entry, as they get an icon instead of a badge. A new item type fails to
 * compile until it has a label here.
 */
const badges: Record<Exclude<MentionItem["type"], "history">, { label: Phrase; hue: Hue }> = {
  skill: { label: phrase("chat:composer.editor.skill"), hue: "purple" },
  shortcut: { label: phrase("chat:composer.editor.prompt"), hue: "purple" },
  prompt: { label: phrase("chat:composer.editor.prompt"), hue: "purple" },
  app: { label: phrase("chat:composer.editor.app"), hue: "indigo" },
  media: { label: phrase("chat:composer.editor.media"), hue: "amber" },
  file: { label: phrase("chat:composer.editor.file"), hue: "sky" },
};

/**
 * The rows and the editor's `aria-activedescendant` must agree on this id, so both build it here:
 * menu "m" and index 2 give "m-2".
 */
export const mentionOptionId = (menuId: string, index: number) => `${menuId}-${index}`;

interface MentionMenuProps {
  id: string;
  items: readonly MentionItem[];
  highlighted: number;
  /**
   * Runs with every mouse movement over a row, also for the one already highlighted.
   */
  onHighlight: (index: number) => void;
  /**
   * Runs on click. The menu closes when the editor loses the focus, so the mousedown before it is
   * cancelled.
   */
  onChoose: (item: MentionItem) => void;
}

/** Opens above the element named "--editor", or below it where there is no room. */
export function MentionMenu({ id, items, highlighted, onHighlight, onChoose }: MentionMenuProps) {
  const { t } = useTranslator("chat");
  return (
    <div
      id={id}
      role="listbox"
      aria-label={t("composer.editor.suggestions")}
      data-mentions-menu="true"
      // The editor keeps the focus and its cursor.
      onMouseDown={(event) => event.preventDefault()}
      className={cn(
        menuPopup,
        "fixed bottom-[anchor(top)] left-[anchor(left)] z-20 my-1 max-h-[256px] w-[anchor-size(width)] max-w-lg min-w-[300px] scroll-py-1 [position-anchor:--editor] [position-try-fallbacks:flip-block]",
      )}
    >
      {items.map((item, index) => (
        <div
          // A name may be there twice, and a row that changes must not take the click on the former one.
          key={`${index} ${item.type} ${item.value}`}
          id={mentionOptionId(id, index)}
          ref={index === highlighted ? reveal : undefined}
          role="option"
          aria-selected={index === highlighted}
          data-highlighted={index === highlighted || undefined}
          className={menuRow}
          onMouseMove={() => onHighlight(index)}
          onClick={() => onChoose(item)}
        >
          <MentionMenuItem item={item} />
        </div>
      ))}
    </div>
  );
}

/**
 * React passes null when a row loses the highlight or goes away. As the function stays the same
 * between renders, it runs when the highlight reaches a row, and "nearest" leaves a visible row in
 * place.
 */
function reveal(row: HTMLElement | null): void {
  row?.scrollIntoView({ block: "nearest" });
}

/** More than fits on a line; an earlier prompt may be very long. */
const maxShownLength = 300;

/**
 * The test for "history" must come before the lookup in `badges`, which has no such key.
 */
function MentionMenuItem({ item: { type, value } }: { item: MentionItem }) {
  const { t } = useTranslator();
  return (
    <>
      {type === "history" ? (
        <History className="text-3" />
      ) : (
        <Badge hue={badges[type].hue} className="w-12 justify-center px-0">
          {t(badges[type].label)}
        </Badge>
      )}
      <span className="truncate">{value.slice(0, maxShownLength)}</span>
    </>
  );
}
