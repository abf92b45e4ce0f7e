/*
 * Checks the numbering of names, the planning of transfers and the settling of conflicts, all
 * without a call to the host.
 */
import { expect, test } from "vitest";
import { planTransfers, resolveConflicts, transferInto, uniqueConflictPath } from "./transfers.ts";

test.each([
  ["src/a.ts", "src/a (2).ts"],
  ["archive.tar.gz", "archive.tar (2).gz"],
  [".env", ".env (2)"],
  ["v1.0/Makefile", "v1.0/Makefile (2)"],
])("the free name beside %s is %s", (path, free) => {
  expect(uniqueConflictPath(new Set([path]), path)).toBe(free);
});

// "docs" is not listed itself, but counts as taken as the parent of "docs/a.md".
test("a folder conflicts through its files, and a transfer onto itself is dropped", () => {
  const [folder, itself] = [
    transferInto("", "move", "old/docs"),
    transferInto("docs", "copy", "docs/a.md"),
  ];
  expect(planTransfers([folder, itself], ["docs/a.md"])).toMatchObject({
    transfers: [folder],
    conflicts: [folder],
  });
});

// The first "a.md" cannot become "a (2).md", as the third transfer goes there, and gets 3; that is
// then taken as well, so the second gets 4.
test("each conflict follows its own choice, and new names avoid the rest of the batch", () => {
  const batch = ["/x/a.md", "/y/a.md", "/a (2).md", "/b.md", "/c.md"].map((path) =>
    transferInto("", "import", path),
  );
  const plan = planTransfers(batch, ["a.md", "b.md", "c.md"]);
  const resolved = resolveConflicts(plan, ["rename", "rename", "skip", "overwrite"]);
  expect(resolved.map(({ to, overwrite }) => [to, overwrite])).toEqual([
    ["a (3).md", false],
    ["a (4).md", false],
    ["a (2).md", false],
    ["c.md", true],
  ]);
});
