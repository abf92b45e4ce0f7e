/*
 * Feeds `parseStatus` records split at NUL and checks the names together with the status that
 * `statusOf` derives from each code.
 */
import { expect, test } from "vitest";
import { parseStatus, statusOf } from "./status-entries.ts";

test.each([
  [" M src/App.tsx", { path: "src/App.tsx", status: "modified" }],
  ["?? new/", { path: "new/", status: "added" }],
  ["AM a.ts", { path: "a.ts", status: "added" }],
  [" D a.ts", { path: "a.ts", status: "deleted" }],
  ["?? a -> b.ts", { path: "a -> b.ts", status: "added" }],
  ["R  c d.ts\0a -> b.ts", { path: "c d.ts", status: "renamed", oldPath: "a -> b.ts" }],
])("status record %j", (record, expected) => {
  // The second record shows that a rename takes exactly one extra field, its old name, and other
  // records none.
  const entries = parseStatus(`${record}\0 M next.ts\0`.split("\0"));
  expect(entries.map(({ code, ...names }) => ({ ...names, status: statusOf(code) }))).toEqual([
    expected,
    { path: "next.ts", status: "modified" },
  ]);
});
