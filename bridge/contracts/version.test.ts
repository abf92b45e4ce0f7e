/*
 * Runs version requests through the input schemas of their contracts and compares the first error
 * message, covering git refs, short commit ids and full ones.
 */
import { expect, test } from "vitest";
import { versionContracts } from "./version.ts";

const { listVersions, getVersionChanges, setVersionNote } = versionContracts;
/**
 * Exactly 40 characters, the fewest that a full id may have, in mixed case; shortening it would
 * break the setVersionNote row that must pass.
 */
const hash = "0123456789abcdefABCD0123456789abcdef0123";

test.each([
  [listVersions, { ref: "feature/login" }, undefined],
  [listVersions, { ref: "--output=/tmp/x" }, "git ref must not start with '-'"],
  [getVersionChanges, { versionId: "0aF9" }, undefined],
  [getVersionChanges, { versionId: "0af" }, "versionId must be a hex commit SHA"],
  [getVersionChanges, { versionId: "HEAD" }, "versionId must be a hex commit SHA"],
  [getVersionChanges, { versionId: `${hash}\n` }, "versionId must be a hex commit SHA"],
  [setVersionNote, { versionId: hash, note: null }, undefined],
  [setVersionNote, { versionId: "0af9", note: null }, "versionId must be a full hex commit SHA"],
])("$channel judges %j", ({ input }, request, message) => {
  // Success leaves no error, so the chain gives undefined, the expected value of the valid rows.
  expect(input.safeParse({ appId: 1, ...request }).error?.issues[0]?.message).toBe(message);
});
