// What an editable area shows, as nodes that can be put back, and where its caret is.
import { isBlank } from "./note-signs.ts";

/** The indexes of the nodes that lead from the area to the caret, and the place in the last one. */
export type CaretPath = readonly number[];

export interface Caret {
  areaId: string;
  /** Or how many letters stand before the caret. Without one, it is at the end. */
  path?: CaretPath | number;
}

export const copyContent = (area: HTMLElement): Node => area.cloneNode(true);

export function showContent(area: HTMLElement, content: Node): void {
  area.replaceChildren(...content.cloneNode(true).childNodes);
}

export function readCaret(area: HTMLElement): CaretPath | undefined {
  const { focusNode, focusOffset = 0 } = getSelection() ?? {};
  if (!focusNode || !area.contains(focusNode)) return undefined;
  const path = [focusOffset];
  for (let node: Node = focusNode; node !== area && node.parentNode; node = node.parentNode)
    path.unshift([...node.parentNode.childNodes].indexOf(node as ChildNode));
  return path;
}

export function placeCaret(area: HTMLElement, path?: CaretPath | number): void {
  area.focus({ preventScroll: true });
  const selection = getSelection();
  // Behind the break that gives an empty line its height, what an input method writes begins with its first letter twice.
  let end: Node = area;
  while (end.lastChild && end.lastChild.nodeName !== "BR") end = end.lastChild;
  selection?.collapse(
    end,
    end instanceof Text ? end.length : Math.max(0, end.childNodes.length - 1),
  );
  if (typeof path === "number") placeCaretAtOffset(area, path);
  if (typeof path !== "object") return;
  const node = path
    .slice(0, -1)
    .reduce<Node | undefined>((at, index) => at?.childNodes[index], area);
  const length = node instanceof Text ? node.length : node?.childNodes.length;
  if (node && length !== undefined) selection?.collapse(node, Math.min(path.at(-1) ?? 0, length));
}

/** How many letters stand before the caret. */
export function readCaretOffset(area: HTMLElement): number {
  const { focusNode, focusOffset = 0 } = getSelection() ?? {};
  if (!focusNode || !area.contains(focusNode)) return area.textContent.length;
  const before = document.createRange();
  before.setStart(area, 0);
  before.setEnd(focusNode, focusOffset);
  return before.toString().length;
}

function placeCaretAtOffset(area: HTMLElement, offset: number): void {
  const texts = document.createTreeWalker(area, NodeFilter.SHOW_TEXT);
  let left = offset;
  for (let node = texts.nextNode(); node instanceof Text; node = texts.nextNode()) {
    if (left <= node.length) {
      getSelection()?.collapse(node, left);
      return;
    }
    left -= node.length;
  }
}

/** Whether nothing is selected and nothing stands between the caret and this edge. */
export function isCaretAt(edge: "start" | "end", area: HTMLElement): boolean {
  const selection = getSelection();
  if (!selection?.isCollapsed || !selection.focusNode || !area.contains(selection.focusNode))
    return false;
  const between = document.createRange();
  between.selectNodeContents(area);
  if (edge === "start") between.setEnd(selection.focusNode, selection.focusOffset);
  else between.setStart(selection.focusNode, selection.focusOffset);
  // The page does not show a last line break.
  const content = document.createElement("div");
  content.append(between.cloneContents());
  const breaks = content.querySelectorAll("br").length;
  return isBlank(content) && breaks <= (edge === "end" ? 1 : 0);
}

/** Replaces the selection by the content, and takes away what stands behind it. */
export function cutBehindCaret(area: HTMLElement, content: DocumentFragment): DocumentFragment {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : document.createRange();
  if (!area.contains(range.commonAncestorContainer)) {
    range.selectNodeContents(area);
    range.collapse(false);
  }
  range.deleteContents();
  if (content.firstChild) range.insertNode(content);
  range.collapse(false);
  range.setEnd(area, area.childNodes.length);
  const behind = range.extractContents();
  // Without a break, an empty line has no height.
  if (isBlank(area)) area.replaceChildren(document.createElement("br"));
  return behind;
}

/**
 * Where a line is wrapped, one place of the text is both its end and the beginning of the next one. Ranges always tell
 * the end, and only the browser knows where the caret stands.
 */
function caretBox(selection: Selection): DOMRect | undefined {
  const { focusNode: node, focusOffset: at } = selection;
  const range = selection.getRangeAt(0);
  const [caret] = range.getClientRects();
  if (!caret || !(node instanceof Text) || at === node.length) return caret;
  const letter = document.createRange();
  letter.setStart(node, at);
  letter.setEnd(node, at + 1);
  const [next] = letter.getClientRects();
  if (!next || next.top < caret.bottom) return caret;
  selection.modify("move", "backward", "lineboundary");
  if (selection.focusNode === node && selection.focusOffset === at) return next;
  selection.modify("move", "forward", "lineboundary");
  return caret;
}

const lineSteps: Partial<Record<string, 1 | -1>> = { ArrowUp: -1, ArrowDown: 1 };

/** The browser keeps the caret in its area. With the arrow keys it goes on to the next one, as in any text. */
export function leaveWithArrow(event: KeyboardEvent): void {
  const step = lineSteps[event.key];
  const selection = getSelection();
  const area = event.target instanceof Element && event.target.closest<HTMLElement>("[data-area]");
  if (!step || !area || !selection?.isCollapsed || event.shiftKey || event.isComposing) return;
  const box = area.getBoundingClientRect();
  const caret = caretBox(selection) ?? box;
  const isLastLine = (step > 0 ? box.bottom - caret.bottom : caret.top - box.top) < caret.height;
  if (!isLastLine) return;

  // In a table that is the cell of the next row.
  const placed = [...area.closest("article")!.querySelectorAll<HTMLElement>("[data-area]")].map(
    (each) => {
      const { top, bottom, left, right } = (each.closest("td") ?? each).getBoundingClientRect();
      const aside = Math.max(0, left - caret.left, caret.left - right);
      return { area: each, down: step > 0 ? top - box.bottom : box.top - bottom, aside };
    },
  );
  const [next] = placed
    .filter(({ area: each, down }) => each !== area && down > -1)
    .toSorted((a, b) => a.down - b.down || a.aside - b.aside);
  if (!next) return;
  event.preventDefault();
  next.area.scrollIntoView({ block: "nearest" });
  const { top, bottom, left, right } = next.area.getBoundingClientRect();
  const place = document.caretPositionFromPoint(
    Math.min(Math.max(caret.left, left + 1), right - 1),
    step > 0 ? top + caret.height / 2 : bottom - caret.height / 2,
  );
  placeCaret(next.area, [0]);
  if (place && next.area.contains(place.offsetNode))
    selection.collapse(place.offsetNode, place.offset);
}
