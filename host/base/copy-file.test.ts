/*
 * Checks that a copy which cannot share space with its original is refused when the disk reports
 * too little room. Only the report of free space is replaced; the files and the copying are real.
 */
import { mkdtempSync, rmSync, statSync, truncateSync, writeFileSync } from "node:fs";
import type * as files from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { copyFileWithRoom } from "./copy-file.ts";

vi.mock("node:fs/promises", async (load) => ({
  ...(await load<typeof files>()),
  // That is 40 KB free. "blocks" must be above zero, or the report counts as unknown and the copy
  // goes ahead.
  statfs: () => Promise.resolve({ bavail: 10, blocks: 100, bsize: 4096 }),
}));

test("a file that claims a large size does not fill the disk with its copy", async () => {
  const folder = mkdtempSync(join(tmpdir(), "morvint-copy-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [from, to] = [join(folder, "from"), join(folder, "to")];
  writeFileSync(from, "");
  // Sets a size past the limit of 100 MB without writing any data.
  truncateSync(from, 101 * 1024 ** 2);
  // Some disks share the space.
  await copyFileWithRoom(from, to).catch(() => {});
  expect(statSync(to, { throwIfNoEntry: false })?.blocks ?? 0).toBe(0);
});
