/*
 * Checks that git's words become a coded conflict only when the caller allows that code, and that
 * other errors come back as the same object.
 */
import { expect, test } from "vitest";
import { classifyGitError, GitErrorCode } from "./errors.ts";

const { NonFastForward, DivergentBranches, UncommittedChanges } = GitErrorCode;

// The fourth row repeats the first text without `NonFastForward` among the allowed codes: a known
// text alone is not enough.
test.each([
  ["Updates were rejected (fetch first)", [NonFastForward, DivergentBranches], NonFastForward],
  ["Need to specify how to reconcile divergent branches", [DivergentBranches], DivergentBranches],
  [
    "Your local changes to the following files would be lost",
    [UncommittedChanges],
    UncommittedChanges,
  ],
  ["Updates were rejected (fetch first)", [DivergentBranches], undefined],
  ["Permission denied", [NonFastForward, DivergentBranches, UncommittedChanges], undefined],
])("%s", (message, allowed, code) => {
  const error = new Error(message);
  const classified = classifyGitError(error, allowed);
  expect(classified).toMatchObject(code ? { message, code, kind: "conflict" } : { message });
  if (!code) expect(classified).toBe(error);
});

// The text would match `UncommittedChanges`, so only the check for an existing code keeps this
// error from being replaced.
test("an error that has a code already keeps it", () => {
  const error = Object.assign(new Error("local changes"), { code: "ENOENT" });
  expect(classifyGitError(error, [UncommittedChanges])).toBe(error);
});
