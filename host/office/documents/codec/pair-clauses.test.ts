import { expect, test } from "vitest";
import { pairClauses } from "./pair-clauses.ts";

test.each([
  {
    what: "among equal ones, that with the same number",
    old: ["Flat 1: 500 € a month", "Flat 2: 600 € a month"],
    texts: ["Flat 2: 650 € a month", "Flat 1: 550 € a month"],
    places: [1, 0],
  },
  {
    what: "a heading of one word",
    old: ["§ 1 Keys", "§ 2 Costs"],
    texts: ["§ 1 Costs", "§ 2 Keys"],
    places: [1, 0],
  },
  {
    what: "one in a language without blanks between words",
    old: ["第一条 租金为每月五百元。", "第二条 不得饲养宠物。"],
    texts: ["第一条 不得饲养宠物。", "第二条 租金为每月六百元。"],
    places: [1, 0],
  },
  {
    what: "itself where the numbers of all have grown",
    old: ["See clause 1.", "See clause 2.", "See clause 3."],
    texts: ["See clause 2.", "See clause 3.", "See clause 4.2."],
    places: [0, 1, 2],
  },
  {
    what: "none of two that are as near",
    old: ["Figure 1 and section 2", "Figure 1 and section 3"],
    texts: ["None", "Keys", "Figure 2 and section 3"],
    places: [undefined, undefined, undefined],
  },
  {
    what: "none for the copy of another that has stayed",
    old: ["Flat 2: 600 € a month"],
    kept: ["Flat 3: 700 € a month"],
    texts: ["Flat 3: 700 € a month", "Flat 4: 700 € a month"],
    places: [undefined, undefined],
  },
])("a moved clause is $what", ({ old, kept = [], texts, places }) => {
  expect(pairClauses(texts, old, { own: kept.length > 0 ? [] : [...texts.keys()], kept })).toEqual(
    places,
  );
});
