/*
 * Builds by hand the state of an app whose move from its second version to its first stopped
 * halfway, runs `leaveHalfVersions`, and compares what git reports. Both cases share that state
 * and differ only in the file times of the note and the lock.
 */
import { rmSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startTestHost } from "#testing/host.ts";
import { commit } from "../test-support/test-preview.ts";
import { leaveHalfVersions } from "./recover-repository.ts";

const host = startTestHost();

test.each([
  ["a power failure", 0, " M mine.txt"],
  ["a kill", Date.now() / 1000, " M a.txt\n D b.txt\n M mine.txt\n?? old.txt"],
])("after %s between two versions, the app is at the last one", async (_, time, status) => {
  const app = host.addApp({
    "a.txt": "1",
    "b.txt": "1",
    "c.txt": "1",
    "old.txt": "1",
    "mine.txt": "",
  });
  const first = app.git("rev-parse", "HEAD");
  rmSync(join(app.folder, "old.txt"));
  commit(app, { "a.txt": "2", "b.txt": "2", "c.txt": "2" });
  // `a.txt` and `old.txt` are already as in the first version, while `c.txt` still holds "2";
  // `mine.txt` stands for the user's own edit, which has to survive in both cases.
  app.write({ "a.txt": "1", "old.txt": "1", "mine.txt": "edited" });
  rmSync(join(app.folder, "b.txt"));
  const left = {
    ".git/MORVINT_MOVE": `${app.git("rev-parse", "HEAD")} ${first}`,
    ".git/index.lock": "",
  };
  app.write(left);
  for (const file of Object.keys(left)) utimesSync(join(app.folder, file), time, time);
  await leaveHalfVersions();
  rmSync(join(app.folder, ".git/index.lock"), { force: true });
  expect(app.git("status", "--short", "--untracked-files=all")).toBe(status.trim());
});
