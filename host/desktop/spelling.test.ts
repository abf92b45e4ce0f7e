import { expect, test, vi } from "vitest";
import { createSpellChecker } from "./spelling.ts";

test("corrects misspelled words and leaves right ones alone", async () => {
  const suggest = createSpellChecker();
  // The first question may come back without an answer while the dictionary loads.
  await vi.waitFor(async () => expect(await suggest("langauge")).toEqual(["language"]), 10_000);
  expect(await suggest("accomodation")).toContain("accommodation");
  expect(await suggest("language")).toBeNull();
  expect(await suggest("don't")).toBeNull();
});
