/*
 * Checks that runs are joined without a sign between them but cells with one, in a tree with both
 * sections and slides.
 */
import { expect, test } from "vitest";
import { officeTextLines } from "./text.ts";

test("a paragraph and a row of a table are one line each", () => {
  // The last run is a bare string, which counts as text like an object does.
  const runs = { children: [{ text: "On " }, { text: "12 June", bold: true }, "!"] };
  const cell = (text: string) => ({ children: [{ paragraph: { text } }] });
  const row = { cells: [cell("Buffet"), cell("42")] };
  const slide = { children: [{ shape: { textBody: { paragraphs: [{ runs: ["Menu", " 1"] }] } } }] };
  expect(
    officeTextLines({
      sections: [{ children: [{ paragraph: runs }, { table: { rows: [row] } }] }],
      slides: [slide],
    }),
  ).toEqual(["On 12 June!", "Buffet  |  42", "Menu 1"]);
});
