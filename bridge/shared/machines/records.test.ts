/*
 * Checks at the edges of three machines' schemas which records pass and which are refused. Each
 * test feeds safeParse nearly equal values, so that one difference decides the result.
 */
import { expect, test } from "vitest";
import { appRunOperationOutcomeSchema } from "./app-run.ts";
import { conflictNameSchema, gitHubOpSchema } from "./github-ops.ts";
import { versionPreviewIntentSchema } from "./version-preview.ts";

// Two dots are refused only as a whole segment, behind either kind of slash: "..dots/file..ts"
// passes, "src\\..\\file" does not.
test.each([
  ["src/app.ts", true],
  ["..dots/file..ts", true],
  ["", false],
  ["/etc/passwd", false],
  ["\\share\\file", false],
  ["c:/windows", false],
  ["src/../../file", false],
  ["src\\..\\file", false],
])("%j may name a file with conflicts: %s", (name, passes) => {
  expect(conflictNameSchema.safeParse(name).success).toBe(passes);
});

test("an existing repository is connected by its branch", () => {
  const repository = { type: "connect-repo", repo: "shop", thenAutoPush: true };
  const passes = (op: object) => gitHubOpSchema.safeParse({ ...repository, ...op }).success;
  expect(passes({ mode: "create", org: "me" })).toBe(true);
  expect(passes({ mode: "existing", owner: "me" })).toBe(false);
  expect(passes({ mode: "existing", owner: "me", branch: "main" })).toBe(true);
});

test("git can't take a version for an option", () => {
  const intent = { type: "SELECT_VERSION", operationId: "o" };
  const passes = (versionId: string) =>
    versionPreviewIntentSchema.safeParse({ ...intent, versionId }).success;
  // Git reads an argument with a leading dash as an option, so such a name must fail before it
  // gets there.
  expect([passes("main"), passes("--force")]).toEqual([true, false]);
});

test("an error object is not taken for its data", () => {
  const failed = { kind: "failed", operation: "run" };
  const passes = (error: unknown) =>
    appRunOperationOutcomeSchema.safeParse({ ...failed, error }).success;
  // Both values carry the same message, so the refusal depends on the second being an Error.
  expect([passes({ message: "no port" }), passes(new Error("no port"))]).toEqual([true, false]);
});
