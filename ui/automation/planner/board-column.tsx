/*
 * Renders one column of the board: a heading with the number of cards, a virtualised list and a
 * button to add a card. The column is also a drop target, which lights up while a card is over it
 * and hands the id of a dropped card to the parent. It moves nothing itself; its only state is the
 * highlight.
 */
import { Plus } from "lucide-react";
import { type DragEvent, type ReactNode, useState } from "react";
import { Virtuoso } from "react-virtuoso";
import type { PlannerTask } from "#bridge/contracts/planner.ts";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { cardDragType, type PlannerColumn } from "./board.ts";

/** So that the Tab key always finds a next card to scroll to. */
const overscanPx = 200;

interface BoardColumnProps {
  column: PlannerColumn;
  cards: PlannerTask[];
  renderCard: (card: PlannerTask) => ReactNode;
  onAdd: () => void;
  onDropCard: (cardId: number) => void;
}

export function BoardColumn({ column, cards, renderCard, onAdd, onDropCard }: BoardColumnProps) {
  const { t } = useTranslator("home");
  const [isTarget, setTarget] = useState(false);

  function onDragOver(event: DragEvent): void {
    // During a drag the browser reveals the types but not the data, so the type alone must tell a
    // card from a file or a piece of text.
    if (!event.dataTransfer.types.includes(cardDragType)) return;
    // Without this the browser refuses the drop and `onDrop` does not run.
    event.preventDefault();
    setTarget(true);
  }
  function onDragLeave({ currentTarget, relatedTarget }: DragEvent): void {
    // The event also fires when the pointer passes onto a child of the section, which must not end
    // the highlight. A null `relatedTarget` counts as having left.
    if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setTarget(false);
  }
  function onDrop(event: DragEvent): void {
    event.preventDefault();
    setTarget(false);
    // Missing data reads as an empty string and becomes 0, other text becomes NaN; the check below
    // drops both.
    const cardId = Number(event.dataTransfer.getData(cardDragType));
    if (Number.isInteger(cardId) && cardId > 0) onDropCard(cardId);
  }

  // The gap is padding because Virtuoso measures the box of an item, and a margin would be left
  // out of its height.
  const cardRow = (_index: number, card: PlannerTask) => (
    <div className="pb-2 pl-2">{renderCard(card)}</div>
  );

  // `tabIndex` -1 keeps the section out of the Tab order but lets code focus it; the page finds it
  // by `data-status` after a move.
  return (
    <section
      aria-label={t(column.label)}
      data-status={column.value}
      tabIndex={-1}
      onDragOver={onDragOver}
      onDragLeave={onDragLeave}
      onDrop={onDrop}
      className={cn(
        "flex min-w-xs flex-1 flex-col rounded-3 border bg-sunken -outline-offset-2 transition-colors",
        isTarget && "border-accent bg-accent-wash",
      )}
    >
      <header className="px-3 py-2">
        <div className="flex items-baseline gap-2">
          <h2 className="font-semibold">{t(column.label)}</h2>
          <span className="text-small text-3">{cards.length}</span>
        </div>
        <p className="truncate text-small text-3">{t(column.description)}</p>
      </header>
      <Virtuoso
        className="flex-1 [scrollbar-gutter:stable]"
        tabIndex={-1}
        data={cards}
        increaseViewportBy={overscanPx}
        computeItemKey={(_index, card) => card.id}
        itemContent={cardRow}
      />
      <Button variant="ghost" className="m-2 border-dashed border-line-2" onClick={onAdd}>
        <Plus />
        {t("automation.planner.addTask")}
      </Button>
    </section>
  );
}
