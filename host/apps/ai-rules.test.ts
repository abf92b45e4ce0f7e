/*
 * Checks how the server block joins an app's rules, and that a text holding it already yields
 * null.
 */
import { expect, test } from "vitest";
import { readRulesWithServerLayer } from "./ai-rules.ts";
import { temporaryProjects } from "./test-support/test-projects.ts";

const projects = temporaryProjects();

// One final newline is cut before two are added, so both spellings of the rules start alike.
test.each([
  [null, ""],
  ["Rules", "Rules\n\n"],
  ["Rules\n", "Rules\n\n"],
])("adds the server layer to %j once", async (before, start) => {
  const folder = (text: string | null) =>
    projects.folder("app", text === null ? {} : { "AI_RULES.md": text });
  const rules = await readRulesWithServerLayer(folder(before));
  expect(rules).toMatch(new RegExp(`^${start}<!-- nitro:start -->\n.*<!-- nitro:end -->\n$`, "s"));
  expect(await readRulesWithServerLayer(folder(rules))).toBeNull();
});
