/*
 * Checks which old run each character of a changed text falls to, by gathering the characters of
 * each run again.
 */
import { expect, test } from "vitest";
import { findOwners } from "./text-owners.ts";

test.each([
  [["«Name»", " aus «Ort»"], "Ann Lee aus Bonn", ["Ann Lee", " aus Bonn"]],
  [["«Name»", "   aus «Ort»"], "Ann Lee   aus Bonn", ["Ann Lee", "   aus Bonn"]],
  [["[Weg]", ", Bonn"], "Weg 1, links, Bonn", ["Weg 1, links", ", Bonn"]],
  [["«", "الاسم", "»", " ضيف"], "فهد الشهري ضيف", ["", "فهد الشهري", "", " ضيف"]],
  [["Miete:", " 500 €"], "Pacht: 600 €", ["Pacht:", " 600 €"]],
  [["Miete", " 500 €"], "Miete 500 € netto", ["Miete", " 500 € netto"]],
  [["We let it.", " No fires."], " No fires.", ["", " No fires."]],
  [["5", "geheim"], "7geheim", ["7", "geheim"]],
])("the runs %j share %j", (runs, text, expected) => {
  // "geheim" counts in every row, but matters in the last: "7geheim" has to split although the
  // digit touches it.
  const owners = findOwners(runs, text, ["geheim"]);
  const shares = runs.map((_, run) =>
    Array.from(text)
      .filter((__, at) => owners[at] === run)
      .join(""),
  );
  expect(shares).toEqual(expected);
});
