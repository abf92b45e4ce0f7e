/*
 * Checks that fitText keeps a text within the picture by moving its start and breaking it into
 * rows.
 */
import { expect, test } from "vitest";
import { fitText, textLineHeight } from "./marks.ts";

test("a text that was begun at the edge of the picture stays inside it", () => {
  const picture = { width: 300, height: 200 };
  expect(fitText("Larger", { x: 40, y: 100 }, picture)).toEqual({
    lines: ["Larger"],
    at: { x: 40, y: 100 },
  });

  const note = "Larger, and to the right of it work no. 3 with its own title";
  const { lines, at } = fitText(note, { x: 280, y: 195 }, picture);
  // Each row has lost the blank at its end, so joining with one blank restores the note.
  expect(lines.join(" ")).toBe(note);
  expect(lines.length).toBeGreaterThan(1);
  expect(at.x).toBeLessThan(100);
  // The y is the first row's baseline: two rows start at 200 - 56 + 18 = 162 at the lowest, and
  // the last is at 190.
  expect(at.y + (lines.length - 1) * textLineHeight).toBeLessThan(picture.height);
});

test("a text without blanks between its words breaks between them", () => {
  const picture = { width: 300, height: 200 };
  const note = "ใส่รูปครูแดงกับนักเรียนในครัวตรงนี้แล้วย้ายรีวิวของลูกค้าลงไปด้านล่าง";
  const { lines } = fitText(note, { x: 10, y: 50 }, picture);
  expect(lines.join("")).toBe(note);
  expect(lines.length).toBeGreaterThan(1);
});
