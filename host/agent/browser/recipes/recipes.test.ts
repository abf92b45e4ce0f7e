import { expect, test } from "vitest";
import { startTestHost } from "#testing/host.ts";
import { findAgain, markElements, withElement } from "./find-again.ts";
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
  recordRecipeOutcome(fingerprints[22] ?? "", true);
  const listed = listRecipesForDomain("busy.test");
  expect(listed).toHaveLength(20);
  expect(listed[0]).toMatchObject({ instruction: "Task 22", successCount: 2 });
});

const elements = markElements({ elements: [{ index: 0, tag: "button", text: "Order" }] });
const click = { tool: "click_element", args: { index: 0 } };
const open = (url: string) => ({ tool: "go_to_url", args: { url: `https://shop.test/${url}` } });
const press = (keys: string) => ({ tool: "send_keys", args: { keys } });

test.each([
  [true, open("order")],
  [true, open("?page=order")],
  [true, open("?page=2")],
  [true, open("login?next=%2Faccount")],
  [false, open("login?next=%2Forder%3Fguests%3D4")],
  [false, open("find?q=tea")],
  [false, open("order?day=2027-06-05&guests=4")],
  [false, open("05-06-2027/order")],
  [false, open("#/order?guests=4")],
  [true, press("Control+a")],
  [true, press("Enter")],
  [false, press("ArrowDown")],
  [false, press("Space")],
  [true, withElement(click, elements)],
  // As recipes of earlier versions have it.
  [false, click],
])("that it is repeated for the next person is %j for %j", (isRepeated, step) => {
  const repeat = () => findAgain(step, step, elements);
  if (isRepeated) expect(repeat()).toBe(step.args);
  else expect(repeat).toThrow();
});
