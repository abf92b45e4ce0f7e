import { useEffect, useEffectEvent, useState } from "react";
import type { PlanAnnotation } from "#ui/base/state/plans.ts";
import type { Place } from "./floating.ts";
import { markAround } from "./marks.ts";
import {
  collectPlanTextSegments,
  findIntact,
  overlapsAnnotation,
  type PlanAnchor,
  readPlanText,
  selectionToAnnotation,
} from "./plan-text.ts";

/** A selection by keyboard has no end, so it counts when it stops changing. */
const restMs = 200;

export interface PendingSelection {
  anchor: PlanAnchor;
  place: Place;
}

/** The selected passage of the plan, if it can be commented on. It stays until it is dismissed. */
export function usePlanSelection(root: HTMLElement, annotations: readonly PlanAnnotation[]) {
  const [selection, setSelection] = useState<PendingSelection>();

  const evaluate = useEffectEvent(() => {
    const range = selectedRange(root);
    const anchor = range && selectionToAnnotation(root, range);
    const marked = findIntact(readPlanText(collectPlanTextSegments(root)), annotations);
    if (!anchor || overlapsAnnotation(marked, anchor)) return setSelection(undefined);
    const { right, top } = lastClientRect(range);
    return setSelection({
      anchor,
      place: { left: right + 4, top: top - 4 },
    });
  });

  useEffect(() => {
    let frame = 0;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const onMouseUp = ({ target }: MouseEvent) => {
      if (markAround(target)) return;
      // Or the timer would evaluate the same selection again, after the user has begun to act on it.
      clearTimeout(timer);
      cancelAnimationFrame(frame);
      // A click on selected text only removes the selection after this event.
      frame = requestAnimationFrame(() => evaluate());
    };
    const onSelectionChange = () => {
      clearTimeout(timer);
      timer = setTimeout(() => {
        const range = selectedRange(root);
        // At once: a moment later, the selection may be in the comment that the user has begun.
        if (range?.toString().trim() && root.contains(range.commonAncestorContainer)) evaluate();
      }, restMs);
    };
    root.addEventListener("mouseup", onMouseUp);
    document.addEventListener("selectionchange", onSelectionChange);
    return () => {
      root.removeEventListener("mouseup", onMouseUp);
      document.removeEventListener("selectionchange", onSelectionChange);
      clearTimeout(timer);
      cancelAnimationFrame(frame);
    };
  }, [root]);

  return { selection, dismiss: () => setSelection(undefined) };
}

function selectedRange(root: Element): Range | undefined {
  const selection = getSelection();
  if (!selection?.rangeCount) return undefined;
  const range = selection.getRangeAt(0).cloneRange();
  // A triple click on the last paragraph ends at the beginning of whatever follows the plan.
  if (root.contains(range.startContainer) && !root.contains(range.endContainer))
    range.setEnd(root, root.childNodes.length);
  return range;
}

function lastClientRect(range: Range): DOMRect {
  const rects = [...range.getClientRects()];
  return (
    rects.findLast(({ width, height }) => width > 0 || height > 0) ?? range.getBoundingClientRect()
  );
}
