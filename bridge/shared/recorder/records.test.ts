/*
 * Checks the limits of a recorded draft, and the way of a page's raw report through parsing into
 * the list of actions.
 */
import { expect, test } from "vitest";
import { addAction } from "./add-action.ts";
import {
  normalizeTestName,
  parseRecordedAction,
  type RecordedAction,
  recordedTestDraftSchema,
} from "./records.ts";

const draft = { version: 1, draftId: "d", authMode: "none", actions: [] };
/**
 * Starts from a valid draft, so an issue can come only from the change; undefined means that it
 * passed.
 */
const firstIssue = (change: object): string | undefined =>
  recordedTestDraftSchema.safeParse({ ...draft, ...change }).error?.issues[0]?.message;

test.each([
  ["/page?x=1", true],
  ["/pa\nge", true],
  ["/", true],
  ["page", false],
  ["//other.example", false],
  ["/\\other.example", false],
  ["/\n/other.example", false],
  ["https://other.example/", false],
  ["", false],
])("a journey may go to %j: %s", (path, may) => {
  expect(firstIssue({ actions: [{ kind: "navigate", path }] })).toBe(
    may ? undefined : "navigate path must be app-relative",
  );
});

// The limits are just exceeded: 129 characters against 128, 5001 actions against 5000. The blank
// name is trimmed before its length is checked.
test.each([
  [{ testName: "  Sign in " }, true],
  [{ testName: "   " }, false],
  [{ draftId: "d".repeat(129) }, false],
  [{ actions: Array.from({ length: 5001 }, () => ({ kind: "back" })) }, false],
  [{ actions: [{ kind: "press", key: "Enter" }] }, true],
  [{ actions: [{ kind: "fill", value: "x" }] }, false],
])("a draft passes or not by its parts (case %#)", (change, passes) => {
  expect(firstIssue(change) === undefined).toBe(passes);
});

test("a test's name is one line that a draft can hold", () => {
  expect(normalizeTestName("  Sign\n in\tagain ")).toBe("Sign in again");
  // The cut at 120 characters ends on the space, which the second trim removes, leaving 119.
  expect(normalizeTestName(`${"x".repeat(119)} yz`)).toBe("x".repeat(119));
  expect(normalizeTestName()).toBe("");
});

test("a step with too long a text is noted once in its place, and nonsense is not", () => {
  const typed = [10_000, 10_001, 10_002].map((length) => "x".repeat(length));
  const locator = { kind: "label", value: "Text" };
  // The first text just fits. The two longer ones each become the same note, of which addAction
  // keeps one; the unknown kind parses to undefined and flatMap drops it.
  const reported = [...typed.map((value) => ({ kind: "fill", locator, value })), { kind: "fly" }];
  const actions = reported
    .flatMap((data) => parseRecordedAction(data) ?? [])
    .reduce<RecordedAction[]>(addAction, []);
  expect(actions.map(({ kind }) => kind)).toEqual(["fill", "skipped"]);
});
