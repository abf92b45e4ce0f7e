/*
 * Pins down the order in which matches are listed and how a text is cut around the word found.
 */
import { expect, test } from "vitest";
import { findMatches, snippetAround } from "./find-matches.ts";

const a = (count: number) => "a".repeat(count);

test.for<[typed: string, ids: number[]]>([
  [" ", [1, 2, 3, 4, 5, 6]],
  ["TIDE ", [2, 1, 5, 3]],
  ["far", [3]],
  ["(", [4]],
  ["ışık", [6]],
])('"%s" finds %j', ([typed, ids]) => {
  // For "TIDE " entry 2 scores 100 and entry 1 scores 100 - 4 = 96. Entry 5 matches far behind but
  // in its content, which gives 50. Entry 3 matches at 114 in its title and keeps the minimum of
  // 1.
  const entries = [
    { id: 1, title: "The tide table" },
    { id: 2, title: "Tides" },
    { id: 3, title: `${a(110)}far tide` },
    { id: 4, title: "Night bus (2)" },
    // Found by its message, however long its title is.
    { id: 5, title: a(120), content: "At high tide the sauna is open" },
    { id: 6, title: "IŞIK" },
  ];
  expect(findMatches(entries, typed).map(({ id }) => id)).toEqual(ids);
});

test.for([
  [
    "in the middle of a long text",
    `${a(200)}Tide${a(96)}`,
    { before: `…${a(50)}`, match: "Tide", after: `${a(50)}…` },
  ],
  ["at the end of a short text", "İzmir: tide", { before: "İzmir: ", match: "tide", after: "" }],
  ["nowhere in a long text", a(101), { match: "", text: `${a(100)}…` }],
  ["nowhere in a short text", a(100), { match: "", text: a(100) }],
] as const)("shows the surroundings of a word %s", ([, content, snippet]) => {
  expect(snippetAround(content, "tide")).toMatchObject(snippet);
});
