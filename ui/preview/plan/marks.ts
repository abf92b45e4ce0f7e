/*
 * Wraps the commented passages of the rendered plan in mark elements and takes them out again.
 * paintMarks drives the rest: a change in the plan schedules a repaint for the next animation
 * frame, which clears the old marks, reads the text anew and wraps the passages that still match.
 * Clearing comes first, so that a repaint doesn't nest marks in older ones.
 */
import type { PlanAnnotation } from "#ui/base/state/plans.ts";
import { phrase } from "#ui/base/translations/translator.ts";
import {
  collectPlanTextSegments,
  endOf,
  findIntact,
  overlapsAnnotation,
  type PlanTextSegment,
  readPlanText,
} from "./plan-text.ts";

const markSelector = "mark[data-annotation-id]";
const markLook =
  "cursor-pointer rounded-1 bg-warn-line/50 text-[inherit] underline decoration-warn/50 underline-offset-2";

/** The mark that an event happened in. */
export function markAround(target: EventTarget | null): HTMLElement | null {
  return target instanceof Element ? target.closest<HTMLElement>(markSelector) : null;
}

/** The first mark of a comment, which is the one that takes the focus. */
export function findMark(root: Element, annotationId: string): HTMLElement | null {
  return root.querySelector<HTMLElement>(`mark[data-annotation-id="${CSS.escape(annotationId)}"]`);
}

/** Keeps the marks painted while the rendered plan changes. Returns what stops it. */
export function paintMarks(root: Element, annotations: readonly PlanAnnotation[]): () => void {
  let frame = 0;
  const schedule = () => {
    // Several changes within one frame lead to a single repaint.
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(repaint);
  };
  const observer = new MutationObserver(schedule);
  const repaint = () => {
    // The marks are changes to the plan as well, so observing them would schedule repaints without
    // end. Observation resumes in `finally`, even if painting throws.
    observer.disconnect();
    try {
      clearAnnotationMarks(root);
      applyAnnotationMarks(root, annotations);
    } finally {
      observer.observe(root, { childList: true, characterData: true, subtree: true });
    }
  };
  if (annotations.length > 0) schedule();
  return () => {
    observer.disconnect();
    cancelAnimationFrame(frame);
    clearAnnotationMarks(root);
  };
}

/** Leaves out a comment whose passage has changed, and of overlapping ones all but the first. */
export function applyAnnotationMarks(root: Element, annotations: readonly PlanAnnotation[]): void {
  const segments = collectPlanTextSegments(root);
  const text = readPlanText(segments);
  const painted: PlanAnnotation[] = [];
  // At the same start the longer passage comes first and wins: at offset 2, a length of 5 beats a
  // length of 2.
  const ordered = findIntact(text, annotations).toSorted(
    (a, b) => a.startOffset - b.startOffset || b.selectionLength - a.selectionLength,
  );
  for (const annotation of ordered) {
    if (!overlapsAnnotation(painted, annotation)) painted.push(annotation);
  }
  // Backwards: splitting a node leaves its beginning, and so every earlier segment, valid.
  for (const annotation of painted.toReversed()) wrapAnnotationRange(segments, annotation);
}

/**
 * A passage that spans several text nodes gets one mark in each, as a single element can't enclose
 * parts of different parents.
 */
function wrapAnnotationRange(segments: PlanTextSegment[], annotation: PlanAnnotation): void {
  const [start, end] = [annotation.startOffset, endOf(annotation)];
  const covered = segments.filter(
    ({ startOffset, endOffset }) => startOffset < end && start < endOffset,
  );
  for (const [index, { node, startOffset }] of covered.entries()) {
    // The end is cut before the start, while offsets still count from the node's beginning. For 7
    // to 8 in "bold" at 5, this cuts after "bol", and the next line cuts after "bo", which leaves
    // "l".
    if (end - startOffset < node.length) node.splitText(end - startOffset);
    const piece = start > startOffset ? node.splitText(start - startOffset) : node;
    const mark = createMark(annotation, index === 0);
    piece.replaceWith(mark);
    mark.append(piece);
  }
}

function createMark({ id, selectedText }: PlanAnnotation, isFirst: boolean): HTMLElement {
  const mark = document.createElement("mark");
  mark.dataset.annotationId = id;
  mark.className = markLook;
  // One Tab stop for each comment, however many pieces it has.
  mark.tabIndex = isFirst ? 0 : -1;
  if (isFirst) {
    mark.role = "button";
    mark.ariaHasPopup = "dialog";
    mark.ariaLabel = String(
      phrase("home:preview.planPanel.viewComment", {
        selectedText: selectedText.replace(/\s+/g, " "),
      }),
    );
  } else {
    // The first piece's label already holds the whole passage, so the others are hidden from
    // screen readers.
    mark.ariaHidden = "true";
  }
  return mark;
}

export function clearAnnotationMarks(root: Element): void {
  for (const mark of root.querySelectorAll(markSelector)) {
    const parent = mark.parentNode;
    mark.replaceWith(...mark.childNodes);
    // Joins the text nodes that wrapping had split, so the plan gets its former structure back.
    parent?.normalize();
  }
}
