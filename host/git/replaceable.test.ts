/*
 * Drives checkout, restore, put back and the showing of an older version against a real temporary
 * repository in which some files can't be replaced. Each test decides through the spied path
 * checks which files those are, so no file has to be locked or to change its owner. A refusal must
 * leave the folder wholly as it was, while files of another user are passed over and the rest
 * changes.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { canReplace, isOfOtherUser } from "#host/base/safe-paths.ts";
import { gitLeaveVersion, gitRestoreVersion, gitShowVersion } from "./older-version.ts";
import { gitPutBack } from "./put-back.ts";
import { gitCheckout } from "./refs.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";

vi.mock("#host/base/safe-paths.ts", { spy: true });

const app = temporaryRepository({ "a.txt": "old", "open.xlsx": "old", "same.txt": "same" });

test("with a file that can't be replaced, the others stay as they are, too", async () => {
  const { path } = app;
  app.commit({ "a.txt": "new", "open.xlsx": "new" });
  // `same.txt` can't be replaced either, but both commits hold it alike. The comparison of
  // versions therefore leaves it out, and the message names `open.xlsx` alone.
  vi.mocked(canReplace).mockImplementation((file) => !/open|same/.test(file));
  const message = "since open.xlsx can't be replaced";
  await expect(gitCheckout({ path, ref: "main~1" })).rejects.toThrow(message);
  const restore = { path, version: "main~1", message: "Back", savedMessage: "Saved" };
  await expect(gitRestoreVersion(restore)).rejects.toThrow(message);
  expect([app.read("a.txt"), app.git("status", "--short")]).toEqual(["new", ""]);
  const keepFiles = vi.fn();
  const discard = gitPutBack({ path, files: ["a.txt", "open.xlsx"], keepFiles });
  await expect(discard).rejects.toThrow(message);
  expect(keepFiles).not.toHaveBeenCalled();
});

test("files of another user, as those of a container, stay in each version as they are", async () => {
  const { path } = app;
  const keepFiles = vi.fn();
  const isOthers = (file: string) => file.includes("data/");
  vi.mocked(isOfOtherUser).mockImplementation(isOthers);
  vi.mocked(canReplace).mockImplementation((file) => !isOthers(file));
  app.commit({ "a.txt": "1", "data/db": "1", "data/gone": "1" });
  app.git("rm", "--quiet", "data/gone");
  // `git rm` has only staged the deletion, so this commit still holds `data/gone`.
  const version = app.git("rev-parse", "HEAD");
  app.commit({ "a.txt": "2", "data/db": "2", "data/new": "2" });
  const files = () => [app.read("a.txt"), app.read("data/db"), ...readdirSync(join(path, "data"))];

  const staying = await gitShowVersion({ path, version, keepFiles });
  // One file for each way to differ: changed, there only in the older version, there only in the
  // newer one.
  expect(staying.toSorted()).toEqual(["data/db", "data/gone", "data/new"]);
  expect(files()).toEqual(["1", "2", "db", "new"]);
  app.write({ "data/db": "3" });
  await gitLeaveVersion({ path, ref: "main", keepFiles });
  expect(files()).toEqual(["2", "3", "db", "new"]);
  await gitRestoreVersion({ path, version, message: "Back", savedMessage: "Saved" });
  // Were `data/gone` in the new commit, the status would show it as deleted, and without
  // `data/new` there, that one as untracked.
  expect([files(), app.git("status", "--short")]).toEqual([["1", "3", "db", "new"], "M data/db"]);
  expect(keepFiles).not.toHaveBeenCalled();
});
