/*
 * Checks in a real DOM that selections become text anchors and that anchors become marks. The
 * tests share one small plan, so the offsets in them refer to the same text.
 */
import { expect, test, vi } from "vitest";
import type { PlanAnnotation } from "#ui/base/state/plans.ts";
import { applyAnnotationMarks, clearAnnotationMarks, paintMarks } from "./marks.ts";
import { selectionToAnnotation } from "./plan-text.ts";

/**
 * The emoji takes two UTF-16 units, so "bold" starts at 5, " move" at 9 and "and more" at 14. The
 * ignored "Copy" takes up no offsets, and neither does the break between paragraphs.
 */
const html =
  '<p>A 😀 <b>bold</b> move</p><div data-plan-annotation-ignore="">Copy</div><p>and more</p>';

function renderPlan(): HTMLElement {
  return Object.assign(document.createElement("div"), { innerHTML: html });
}

const comment = (id: string, startOffset: number, selectedText: string): PlanAnnotation => ({
  id,
  startOffset,
  selectedText,
  selectionLength: selectedText.length,
  chatId: 1,
  comment: "",
  createdAt: 0,
});
const marksOf = (root: Element) =>
  Array.from(
    root.querySelectorAll("mark"),
    (mark) => `${mark.dataset.annotationId}:${mark.textContent}`,
  );

// Each end is a selector and an offset into that element's first text node. "mo" also occurs in
// "move", so its anchor carries the surrounding text.
test.each([
  [
    "with blanks at its ends",
    ["p", 4],
    ["b", 4],
    { selectedText: "bold", startOffset: 5, selectionLength: 4 },
  ],
  [
    "across a control",
    ["b", 2],
    ["p:last-child", 3],
    { selectedText: "ld moveand", startOffset: 7, selectionLength: 10 },
  ],
  [
    "that begins in a control",
    ["[data-plan-annotation-ignore]", 1],
    ["p:last-child", 4],
    { selectedText: "and", startOffset: 14, selectionLength: 3 },
  ],
  [
    "of a text that is there twice",
    ["p:last-child", 4],
    ["p:last-child", 6],
    {
      selectedText: "mo",
      startOffset: 18,
      selectionLength: 2,
      inContext: "…A 😀 bold moveand **mo**re…",
    },
  ],
  ["of a blank", ["p", 4], ["p", 5], undefined],
] as const)("anchors a selection %s", (_what, [from, start], [to, end], anchor) => {
  const root = renderPlan();
  const range = document.createRange();
  range.setStart(root.querySelector(from)!.firstChild!, start);
  range.setEnd(root.querySelector(to)!.firstChild!, end);
  expect(selectionToAnnotation(root, range)).toEqual(anchor);
});

test("marks each text node of the intact passages that don't overlap, and leaves no trace", () => {
  const root = renderPlan();
  // "long" covers 2 to 7 and beats "short", which starts at the same place. "touching" starts at
  // 7, right where "long" ends, so both stay. "changed" is dropped because the plan has "and" at
  // 14.
  applyAnnotationMarks(root, [
    comment("short", 2, "😀"),
    comment("long", 2, "😀 bo"),
    comment("touching", 7, "ld m"),
    comment("changed", 14, "but"),
    comment("first", 0, "A"),
  ]);
  expect(marksOf(root)).toEqual(["first:A", "long:😀 ", "long:bo", "touching:ld", "touching: m"]);
  expect(Array.from(root.querySelectorAll("[tabindex='0']"), (mark) => mark.ariaLabel)).toEqual(
    ["A", "😀 bo", "ld m"].map((text) => `View comment for ${text}`),
  );

  clearAnnotationMarks(root);
  // Text nodes left split would make this fail, even with the marks gone.
  expect(root.isEqualNode(renderPlan())).toBe(true);
});

test("paints again when the plan is rendered again, and not after its own changes", async () => {
  const root = renderPlan();
  const stop = paintMarks(root, [comment("a", 5, "bold")]);
  await vi.waitFor(() => expect(marksOf(root)).toEqual(["a:bold"]));
  root.innerHTML = html;
  const mark = await vi.waitUntil(() => root.querySelector("mark"));
  // If painting reacted to its own changes, one of these frames would replace the mark and leave
  // the old one without a parent.
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
  expect(mark.parentElement).not.toBeNull();
  stop();
  expect(marksOf(root)).toEqual([]);
});
