// Comments are anchored by offsets into the visible text of the rendered plan, in UTF-16 units.
import type { PlanAnnotation } from "#ui/base/state/plans.ts";

export type TextRange = Pick<PlanAnnotation, "startOffset" | "selectionLength">;
export type PlanAnchor = TextRange & Pick<PlanAnnotation, "selectedText" | "inContext">;

export interface PlanTextSegment {
  node: Text;
  startOffset: number;
  endOffset: number;
}

export const endOf = ({ startOffset, selectionLength }: TextRange) => startOffset + selectionLength;

/** The text nodes of the plan, without those of controls such as a code block's header. */
export function collectPlanTextSegments(root: Element): PlanTextSegment[] {
  const segments: PlanTextSegment[] = [];
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const node = walker.currentNode as Text;
    if (node.length === 0 || node.parentElement?.closest("[data-plan-annotation-ignore]")) continue;
    const startOffset = segments.at(-1)?.endOffset ?? 0;
    segments.push({ node, startOffset, endOffset: startOffset + node.length });
  }
  return segments;
}

export function readPlanText(segments: PlanTextSegment[]): string {
  return segments.map(({ node }) => node.data).join("");
}

/** The comments whose passages still stand where they stood. */
export function findIntact(
  text: string,
  annotations: readonly PlanAnnotation[],
): readonly PlanAnnotation[] {
  return annotations.filter(
    (annotation) =>
      text.slice(annotation.startOffset, endOf(annotation)) === annotation.selectedText,
  );
}

/** In characters, on each side of a passage. */
const contextLength = 60;

/** The passage that a selection covers, without the white space at its ends. */
export function selectionToAnnotation(root: Element, range: Range): PlanAnchor | undefined {
  if (!root.contains(range.commonAncestorContainer)) return undefined;
  const segments = collectPlanTextSegments(root);
  const start = textOffsetOfBoundary(root, range.startContainer, range.startOffset, segments);
  const end = textOffsetOfBoundary(root, range.endContainer, range.endOffset, segments);
  const text = readPlanText(segments);
  const covered = text.slice(start, end);
  const selectedText = covered.trim();
  if (selectedText === "") return undefined;
  const startOffset = end - covered.trimStart().length;
  const anchor = { selectedText, startOffset, selectionLength: selectedText.length };
  if (text.indexOf(selectedText) === text.lastIndexOf(selectedText)) return anchor;
  const before = text.slice(0, startOffset).slice(-contextLength);
  const after = text.slice(endOf(anchor)).slice(0, contextLength);
  return { ...anchor, inContext: `…${before}**${selectedText}**${after}…` };
}

/** A point outside the plan's text counts as the end of the last text before it. */
function textOffsetOfBoundary(
  root: Element,
  node: Node,
  offset: number,
  segments: PlanTextSegment[],
): number {
  const upToPoint = document.createRange();
  upToPoint.setStart(root, 0);
  upToPoint.setEnd(node, offset);
  const last = segments.findLast((segment) => upToPoint.intersectsNode(segment.node));
  if (!last) return 0;
  return last.node === node ? last.startOffset + offset : last.endOffset;
}

/** Ranges that only touch don't overlap. */
export function overlapsAnnotation(annotations: readonly TextRange[], range: TextRange): boolean {
  return annotations.some(
    (other) => other.startOffset < endOf(range) && range.startOffset < endOf(other),
  );
}
