/*
 * Checks the order that sortAppsFavoritesFirst gives to five mixed apps.
 */
import { expect, test } from "vitest";
import { sortAppsFavoritesFirst } from "./sort-apps.ts";

test("favourites come first, then what was worked on last; equal ones keep their order", () => {
  const app = (name: string, isFavorite: boolean, created: number, updated?: number) => ({
    name,
    isFavorite,
    createdAt: new Date(created),
    ...(updated !== undefined && { updatedAt: new Date(updated) }),
  });
  const sorted = sortAppsFavoritesFirst([
    app("old", false, 1, 2),
    app("new", false, 9),
    app("worked on", false, 1, 10),
    app("as old", false, 2),
    app("old favourite", true, 0),
  ]);
  // The favourite leads although its time is 0. The others compare as 10, 9, 2 and 2, where "old"
  // counts by its update and "as old" by its creation.
  expect(sorted.map(({ name }) => name)).toEqual([
    "old favourite",
    "worked on",
    "new",
    "old",
    "as old",
  ]);
});
