/*
 * Checks which slugs the update request accepts, and that an empty one becomes undefined while
 * null stays null.
 */
import { expect, test } from "vitest";
import { promptContracts } from "./prompt.ts";

test.each([
  ["my-Prompt-2", "my-Prompt-2"],
  ["fișă-翻译", "fișă-翻译"],
  ["", undefined],
  [null, null],
  ["my prompt", "Slug must be letters, numbers, and hyphens only"],
  ["my_prompt", "Slug must be letters, numbers, and hyphens only"],
])("the slug %j is read as %j", (slug, read) => {
  // One column serves both outcomes: the parsed slug on success, the first issue's message on
  // failure.
  const result = promptContracts.update.input.safeParse({ id: 1, slug });
  expect(result.success ? result.data.slug : result.error.issues[0]?.message).toBe(read);
});
