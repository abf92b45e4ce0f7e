/*
 * Follows recipes from saving to replay. The first tests go through the store and its database, to
 * see what is kept of the typed texts and how a listing is ordered and cut. The later ones need no
 * database: they check where a replay stops and how it finds a field again by its name.
 */
import { expect, test } from "vitest";
import { startTestHost } from "#testing/host.ts";
import { findAgain, findRepeated, markElements, withElement } from "./find-again.ts";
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
  // The failure gives the second save something to reset: it starts again at one success and no
  // failure.
  recordRecipeOutcome(first, false);
  // Each typed text takes the next number, from input_1 for index 2 to input_5 for "green".
  // Control+a is a shortcut and stays. Both searches share the one variable query.
  const steps = [
    { tool: "search_google", args: { query: "tea" } },
    { tool: "input_text", args: { index: 2, text: "secret" } },
    { tool: "input_text", args: { index: 3, text: 1234 } },
    { tool: "send_keys", args: { keys: "secret" } },
    { tool: "send_keys", args: { keys: "Control+a" } },
    { tool: "answer_dialog", args: { accept: true, text: "secret" } },
    { tool: "execute_js", args: { code: "show({{inside}})" } },
    { tool: "input_text", args: { index: 5, text: "green" } },
    { tool: "search_google", args: { query: 4711 } },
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
  // The code's {{inside}} is only part of a text, so it was not listed above, yet it is filled in.
  // The $& in the query would insert the match if it were used as a plain replacement string.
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
    { query: 'a "$&"' },
  ]);
});

test("a listing holds the twenty most successful recipes of a site", () => {
  const fingerprints = Array.from({ length: 25 }, (_, n) =>
    saveTaskRecipe({ instruction: `Task ${n}`, domain: "busy.test", steps: [] }),
  );
  // All 25 begin with one success, so this second one puts Task 22 first.
  recordRecipeOutcome(fingerprints[22] ?? "", true);
  const listed = listRecipesForDomain("busy.test");
  expect(listed).toHaveLength(20);
  expect(listed[0]).toMatchObject({ instruction: "Task 22", successCount: 2 });
});

const open = (path: string) => ({ tool: "go_to_url", args: { url: `https://shop.test/${path}` } });

test.each([
  [true, { tool: "search_google", args: { query: "tea" } }],
  [true, open("order")],
  [false, open("order?day=2027-06-05")],
  [false, open("#/order/4")],
  [true, { tool: "input_text", args: { index: 0, text: "Ada" } }],
  [false, { tool: "click_element", args: { index: 0 } }],
  [false, { tool: "send_keys", args: { keys: "Enter" } }],
])("that a replay repeats it by itself is %j for %j", (isRepeated, step) => {
  // The step stands between two plain addresses. If it is left to the model, the last address goes
  // too, although it could be repeated by itself.
  const steps = [open(""), step, open("end")];
  expect(findRepeated(steps)).toEqual(isRepeated ? steps : [open("")]);
});

test("a replay fills in the field of the same name, wherever it stands now, or none", () => {
  const page = (...names: string[]) =>
    markElements({
      elements: names.map((field, index) => ({ index, tag: "input", text: `${field}: x`, field })),
    });
  // Recorded as number 1, "Name". The field without a name at 0 gets an empty mark, which matches
  // nothing.
  const step = withElement(
    { tool: "input_text", args: { index: 1, text: "Ada" } },
    page("", "Name"),
  );
  expect(findAgain(step, page("Title", "E-mail", "Name"))).toEqual({ index: 2, text: "Ada" });
  // With no such field, or two of them, the replay must stop rather than guess.
  for (const names of [
    ["Title", "E-mail"],
    ["Name", "Name"],
  ])
    expect(() => findAgain(step, page(...names))).toThrow("was not found");
});
