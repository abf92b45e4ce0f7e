/*
 * Calls the contract's `invalidates` with made-up results, so the rule is tested without deleting
 * an app.
 */
import { expect, test } from "vitest";
import { appContracts } from "./app.ts";

test("windows refresh after a bulk deletion only when an app went away", () => {
  const invalidated = (...successes: boolean[]) =>
    appContracts.deleteApps
      .invalidates?.(
        { appIds: [1, 2] },
        { results: successes.map((success, index) => ({ appId: index + 1, success })) },
      )
      .map(({ family }) => family);
  expect(invalidated(false, false)).toEqual([]);
  // One success of two yields the full list, compared in order.
  expect(invalidated(false, true)).toEqual([
    "apps",
    "media",
    "missions",
    "chats",
    "app-collections",
    "planner",
  ]);
});
