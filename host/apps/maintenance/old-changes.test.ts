/*
 * Checks what the clean-up removes from the disk and from repositories. clearOldChanges judges age
 * by modification time, so the tests set that time back instead of waiting; dropOldSnapshots is
 * checked by the refs that remain.
 */
import { execFileSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startTestHost } from "#testing/host.ts";
import { locateContent } from "../changes/contents.ts";
import { readRecord, recordChange } from "../changes/record.ts";
import { clearOldChanges } from "./old-changes.ts";
import { dropOldSnapshots } from "./old-snapshots.ts";

const host = startTestHost();

test("what undo keeps is cleared away after some months", async () => {
  const { folder } = host.addApp({ "a.txt": "old", "b.txt": "new" });
  for (const file of ["a.txt", "b.txt"])
    await recordChange({ folder, record: file }, [file], async () =>
      writeFileSync(join(folder, file), ""),
    );
  const [change] = (await readRecord("a.txt"))!;
  const content = locateContent(change!.before!.id);
  const records = join(host.userData, "changes/records");
  // 100 days is past the limit of 90. The content and its record are aged separately, as each is
  // judged by its own time, and "b.txt" stays recent.
  const longAgo = new Date(Date.now() - 100 * 24 * 60 * 60 * 1000);
  for (const path of [content, join(records, "a.txt")]) utimesSync(path, longAgo, longAgo);
  await clearOldChanges();
  expect([existsSync(content), readdirSync(records)]).toEqual([false, ["b.txt"]]);
});

test("copies that take too much of the disk are cleared away after a day, and no smaller ones", async () => {
  const folder = join(host.userData, "kept-files");
  // The limit is 5 * 1024 ** 3 = 5368709120 bytes, filled from the newest on. "today" leaves
  // 1368709120, so "large" doesn't fit and may stay one day at most. "small" still fits and is
  // under 90 days, while "old" fits but is past them.
  const sizes = { today: 4e9, large: 4e9, small: 1, old: 1 };
  for (const [index, [name, size]] of Object.entries(sizes).entries()) {
    const path = join(folder, name);
    mkdirSync(path, { recursive: true });
    writeFileSync(join(path, "a"), "");
    // Lengthens the empty file to its size without writing gigabytes of data.
    truncateSync(join(path, "a"), size);
    const days = [0, 2, 3, 100][index]!;
    const date = new Date(Date.now() - days * 24 * 60 * 60 * 1000);
    // Comes last, because creating a file in the folder would renew the folder's time.
    utimesSync(path, date, date);
  }
  await clearOldChanges();
  expect(readdirSync(folder)).toEqual(["small", "today"]);
});

test("snapshots of an earlier version leave the repositories", async () => {
  const app = host.addApp();
  const git = (...args: string[]) => execFileSync("git", args, { cwd: app.folder });
  for (const ref of ["refs/morvint-turns-1-before", "refs/morvint/a/b"])
    git("update-ref", ref, "HEAD");
  writeFileSync(join(app.folder, ".git/morvint-index"), "");
  await dropOldSnapshots();
  expect(app.git("for-each-ref", "--format=%(refname)")).toBe("refs/heads/main");
});
