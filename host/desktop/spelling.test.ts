import { expect, test } from "vitest";
import { createSpellChecker } from "./spelling.ts";

test("corrects misspelled words and leaves right ones alone", async () => {
  const suggest = createSpellChecker();
  // A question that takes too long comes back without an answer, as while the dictionary loads.
  const suggestions = (word: string) => expect.poll(() => suggest(word));
  await suggestions("langauge").toEqual(["language"]);
  await suggestions("accomodation").toContain("accommodation");
  expect(await suggest("language")).toBeNull();
  expect(await suggest("don't")).toBeNull();
});
