/*
 * Opens a floating card for the plan comment whose mark was activated, and keeps it beside that
 * mark. PlanCommentPopover listens on the plan's root and remembers the annotation's id and the
 * mark's rectangle. OpenComment places itself by that rectangle, reports a new one as the plan
 * scrolls, and asks to be closed when the user turns elsewhere.
 */
import { useLayoutEffect, useState } from "react";
import { createPortal } from "react-dom";
import type { PlanAnnotation } from "#ui/base/state/plans.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { PlanCommentCard } from "./comment-card.tsx";
import { floatingLook, type PlanElements, useFloatingBox } from "./floating.ts";
import { findMark, markAround } from "./marks.ts";
import { useEvent } from "./use-event.ts";

const gap = 8;

/** Shows the comment of a mark that was clicked, or activated by keyboard. */
export function PlanCommentPopover({
  annotations,
  ...elements
}: PlanElements & { annotations: readonly PlanAnnotation[] }) {
  const [open, setOpen] = useState<{ id: string | undefined; rect: DOMRect }>();
  const openAt = (target: EventTarget | null) => {
    const mark = markAround(target);
    if (mark) setOpen({ id: mark.dataset.annotationId, rect: mark.getBoundingClientRect() });
    // Tells the keyboard handler whether a mark was hit.
    return mark !== null;
  };
  useEvent(elements.root, "click", ({ target }) => openAt(target));
  useEvent(elements.root, "keydown", (event) => {
    // Space would otherwise scroll the plan. Keys pressed outside a mark keep their default.
    if ((event.key === "Enter" || event.key === " ") && openAt(event.target))
      event.preventDefault();
  });

  // Looked up on each render, so the card shows the edited comment, and deleting the comment
  // closes it.
  const annotation = annotations.find(({ id }) => id === open?.id);
  if (!open || !annotation) return null;
  return createPortal(
    <OpenComment
      key={annotation.id}
      {...elements}
      annotation={annotation}
      markRect={open.rect}
      onMove={(rect) => setOpen({ ...open, rect })}
      onClose={() => setOpen(undefined)}
    />,
    document.body,
  );
}

interface OpenCommentProps extends PlanElements {
  annotation: PlanAnnotation;
  markRect: DOMRect;
  onMove(markRect: DOMRect): void;
  onClose(): void;
}

function OpenComment({
  root,
  scrollArea,
  annotation,
  markRect,
  onMove,
  onClose,
}: OpenCommentProps) {
  const { t } = useTranslator("home");
  const ref = useFloatingBox({ left: markRect.right + gap, top: markRect.top });
  // Moves the focus into the dialog before the browser paints, so the keyboard can go on from
  // there.
  useLayoutEffect(() => ref.current?.querySelector("button")?.focus(), [ref]);

  useEvent(document, "mousedown", ({ target }) => {
    // A press on a mark is left to the click handler, which moves the popover to that mark.
    if (!ref.current?.contains(target as Node) && !markAround(target)) onClose();
  });
  const closeOnEscape = ({ key }: { key: string }) => {
    if (key !== "Escape") return;
    onClose();
    // Gives the focus back to the comment's first mark, the one that can be reached by Tab.
    findMark(root, annotation.id)?.focus();
  };
  useEvent(document, "keydown", closeOnEscape);
  useEvent(scrollArea, "scroll", () => {
    const rect = findMark(root, annotation.id)?.getBoundingClientRect();
    const visible = scrollArea.getBoundingClientRect();
    // With a scroll area from 100 to 500, a mark that ends at 105 is still followed, and one that
    // ends at 95 closes the popover.
    if (rect && rect.bottom >= visible.top && rect.top <= visible.bottom) onMove(rect);
    else onClose();
  });

  return (
    <div
      ref={ref}
      role="dialog"
      aria-label={t("preview.planPanel.commentOnSelectedText")}
      tabIndex={-1}
      className={floatingLook}
      // The tooltip of a focused button keeps the key from the document.
      onKeyDownCapture={(event) =>
        event.target instanceof HTMLButtonElement && closeOnEscape(event)
      }
    >
      <PlanCommentCard annotation={annotation} />
    </div>
  );
}
