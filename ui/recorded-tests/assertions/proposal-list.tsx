/*
 * Renders an ordered list that mixes recorded steps with editable checks, and hands each change to
 * onChange as a whole new array, keeping no copy of the items itself. Its own state is about the
 * view: the check being edited, the one whose code is shown, the row being dragged and the last
 * text for screen readers. Drops and a row's relative moves both end in the same move function,
 * which holds the bounds check and the announcement. Steps can't be dragged here but accept drops,
 * so a check can be placed between two steps.
 */
import { Plus } from "lucide-react";
import { type DragEvent, useState } from "react";
import type { AssertionItem, AssertionProposalItem } from "#bridge/shared/recorder/records.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { AssertionRow } from "./assertion-row.tsx";

interface ProposalListProps {
  items: AssertionProposalItem[];
  /**
   * Takes away the add buttons and keeps every row out of edit mode, even when editedId still
   * names one.
   */
  isFrozen: boolean;
  onChange(items: AssertionProposalItem[]): void;
}

/** The recorded steps, which are fixed, and between them the checks that the user may edit. */
export function ProposalList({ items, isFrozen, onChange }: ProposalListProps) {
  const { t } = useTranslator("home");
  const [editedId, setEditedId] = useState<string>();
  // A single id, so showing the code of one check hides that of another.
  const [shownCodeId, setShownCodeId] = useState<string>();
  const [draggedIndex, setDraggedIndex] = useState<number>();
  const [announcement, announce] = useState("");

  // Takes the item out first and then inserts it, so it ends up at index `to` in either direction:
  // with [step, a, b], move(2, 0) gives [b, step, a] and move(1, 2) gives [step, b, a].
  function move(from: number, to: number): void {
    const item = items[from];
    // Moving the first row up asks for index -1 and moving the last one down asks for
    // items.length; both find no item and do nothing.
    if (!item || !items[to] || from === to) return;
    onChange(items.toSpliced(from, 1).toSpliced(to, 0, item));
    announce(t("tests.assertions.assertionMovedPosition", { value: to + 1, count: items.length }));
  }

  function addAfter(index: number): void {
    // The id is made here rather than by the receiver of the list, so that the new row can be put
    // into edit mode in the same step.
    const id = crypto.randomUUID();
    const item: AssertionItem = { kind: "assertion", id, text: "", code: null, ...byUser };
    onChange(items.toSpliced(index + 1, 0, item));
    setEditedId(id);
  }

  // Gives false while nothing is dragged, and spreading false adds no props, so rows take drops
  // just during a drag of one of this list's checks.
  const dropTarget = (index: number) =>
    draggedIndex !== undefined && {
      // Browsers refuse a drop on an element unless its dragover event is cancelled.
      onDragOver: (event: DragEvent) => event.preventDefault(),
      onDrop: () => move(draggedIndex, index),
    };

  return (
    <>
      <ol className="flex flex-col px-2 pb-2">
        {items.map((item, index) =>
          item.kind === "step" ? (
            <li
              key={item.stepIndex}
              {...dropTarget(index)}
              className="group flex min-h-slim items-center gap-2 text-2"
            >
              <span className="w-4 shrink-0 text-right text-micro text-3">
                {item.stepIndex + 1}
              </span>
              <span title={item.text} className="min-w-0 flex-1 truncate">
                {item.text}
              </span>
              {!isFrozen && (
                <IconButton
                  size="sm"
                  label={t("tests.assertions.addCheckAfterStep", { value: item.stepIndex + 1 })}
                  className="mr-1 opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
                  onClick={() => addAfter(index)}
                >
                  <Plus />
                </IconButton>
              )}
            </li>
          ) : (
            <AssertionRow
              key={item.id}
              {...dropTarget(index)}
              item={item}
              isFrozen={isFrozen}
              isEditing={!isFrozen && editedId === item.id}
              isCodeShown={shownCodeId === item.id}
              className={draggedIndex === index ? "opacity-50" : undefined}
              onDragStart={() => setDraggedIndex(index)}
              onDragEnd={() => setDraggedIndex(undefined)}
              onEdit={() => setEditedId(item.id)}
              onEditEnd={(text) => {
                // An undefined text means that editing ended without a change, so the item keeps
                // its flags. With a text, byUser comes last in the spread and overrides the item's
                // own needsCode and origin.
                if (text !== undefined) onChange(items.with(index, { ...item, text, ...byUser }));
                setEditedId(undefined);
              }}
              onToggleCode={() => setShownCodeId(shownCodeId === item.id ? undefined : item.id)}
              onMove={(by) => move(index, index + by)}
              onRemove={() => {
                onChange(items.toSpliced(index, 1));
                announce(t("tests.assertions.assertionRemoved"));
              }}
            />
          ),
        )}
      </ol>
      <p aria-live="polite" className="sr-only">
        {announcement}
      </p>
    </>
  );
}

/**
 * Marks a check as written by the user, with code still to be made for its text. Shared by added
 * and reworded checks.
 */
const byUser = { needsCode: true, origin: "user" } as const;
