import { expect, test } from "vitest";
import { startTestHost } from "#testing/host.ts";
import { fillRecipeVariables } from "./steps.ts";
import {
  getRecipeByFingerprint,
  listRecipesForDomain,
  recordRecipeOutcome,
  saveTaskRecipe,
} from "./store.ts";

startTestHost();

test("typed texts become variables, and the same task in other spelling replaces the steps", () => {
  const first = saveTaskRecipe({ instruction: "Buy tea", domain: "shop.test", steps: [] });
  recordRecipeOutcome(first, false);
  const steps = [
    { tool: "search_google", args: { query: "tea" } },
    { tool: "input_text", args: { index: 2, text: "secret" } },
    { tool: "input_text", args: { index: 3, text: 1234 } },
    { tool: "send_keys", args: { keys: "secret" } },
    { tool: "send_keys", args: { keys: "Control+a" } },
    { tool: "answer_dialog", args: { accept: true, text: "secret" } },
    { tool: "execute_js", args: { code: "show({{inside}})" } },
    { tool: "input_text", args: { index: 5, text: "green" } },
  ];
  expect(saveTaskRecipe({ instruction: " BUY  tea ", domain: " Shop.Test", steps })).toBe(first);

  expect(listRecipesForDomain(" SHOP.test")).toMatchObject([
    {
      instruction: "Buy tea",
      successCount: 1,
      failureCount: 0,
      variables: ["query", "input_1", "input_2", "input_3", "input_4", "input_5"],
    },
  ]);
  const stored = getRecipeByFingerprint(first)?.steps ?? [];
  expect(
    fillRecipeVariables(stored, { query: 'a "$&"', inside: 1 }).map(({ args }) => args),
  ).toEqual([
    { query: 'a "$&"' },
    { index: 2, text: "" },
    { index: 3, text: "" },
    { keys: "" },
    { keys: "Control+a" },
    { accept: true, text: "" },
    { code: "show(1)" },
    { index: 5, text: "" },
  ]);
});

test("a listing holds the twenty most successful recipes of a site", () => {
  const fingerprints = Array.from({ length: 25 }, (_, n) =>
    saveTaskRecipe({ instruction: `Task ${n}`, domain: "busy.test", steps: [] }),
  );
  recordRecipeOutcome(fingerprints[22] ?? "", true);
  const listed = listRecipesForDomain("busy.test");
  expect(listed).toHaveLength(20);
  expect(listed[0]).toMatchObject({ instruction: "Task 22", successCount: 2 });
});
