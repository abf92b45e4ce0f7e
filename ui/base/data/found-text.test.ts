/*
 * Checks which part of a stored message is shown for a search, with one message that mixes prose,
 * a tool call, a written file, an edit and a table.
 */
import { expect, test } from "vitest";
import { formatResponseTag as tag } from "#bridge/shared/response-tags/format.ts";
import { foundText } from "./found-text.ts";

const message = [
  tag(
    "mcp-tool-call",
    { tool: "update_todos", "call-id": "a" },
    JSON.stringify({ todos: [{ title: "Count the votes" }, { title: "Draw the garden" }] }),
  ),
  "## Done\n\nYour **garden** has a [vote](https://example.org) for `max_size` beds.",
  tag("write", { path: "a.ts" }, "const soil = 1;"),
  tag(
    "search-replace",
    { path: "shed.ts" },
    "<<<<<<< SEARCH\nconst spade = 1;\n=======\nconst spade = 2;\n>>>>>>> REPLACE",
  ),
  "Prices\n\n| Tea | 3 |\n| --- | :-: |\n\na | b",
].join("\n\n");

test.each([
  ["GARDEN", "Done Your garden has a vote for max_size beds."],
  ["max_size", "Done Your garden has a vote for max_size beds."],
  ["count the", "Count the votes"],
  ["soil", "const soil = 1;"],
  ["spade", "const spade = 2;"],
  ["shed", "shed.ts"],
  ["tea", "Prices Tea 3 a | b"],
  ["nowhere", message],
])('a message found by "%s" reads: %s', (wanted, text) => {
  expect(foundText(message, wanted)).toBe(text);
});

test("what was added to a prompt for the model is not shown", () => {
  const file = tag("attachment", { name: "plan.csv", type: "text/csv", path: "/media/1.csv" });
  const prompt = `/letter for Ada\n${file}\n\n<system-reminder>\nUse the skill.\n</system-reminder>`;
  expect(foundText(prompt, "ada")).toBe("/letter for Ada");
  expect(foundText(prompt, "plan")).toBe("plan.csv");
});
