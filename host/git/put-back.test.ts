/*
 * Changes files of a temporary repository as a user or another program might, has them put back,
 * then compares what was kept, what lies in the folder and what git status reports.
 */
import { readdirSync, renameSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { gitPutBack } from "./put-back.ts";
import { keptFiles } from "./test-support/kept-files.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";

const app = temporaryRepository({
  "a.txt": "one",
  "b.txt": "one",
  "c/[x].txt": "one",
  "d.txt": "1",
});
const kept = keptFiles(app);
const putBack = (...files: string[]) => gitPutBack({ path: app.path, files, keepFiles: kept.keep });

test("exactly the named files go back, and what was in them is kept", async () => {
  // Brackets are a pattern to git, so c/[x].txt shows that names are taken literally. The last
  // commit lacks new/e.txt and f.txt, so they must vanish from the project.
  const changed = { "a.txt": "mine", "c/[x].txt": "mine", "new/e.txt": "mine", "f.txt": "mine" };
  app.write({ ...changed, "b.txt": "later", "g.txt": "later" });
  app.git("rm", "--quiet", "d.txt");
  app.git("add", "a.txt", "f.txt");
  await putBack(...Object.keys(changed), "d.txt");
  expect(kept.read()).toEqual(changed);
  expect(app.git("status", "--porcelain")).toBe("M b.txt\n?? g.txt");
});

// Shows its fault on a disk that ignores case, as on macOS and Windows.
test("a folder gets back the spelling of its name", async () => {
  renameSync(join(app.path, "c"), join(app.path, "C"));
  app.git("rm", "--quiet", "--cached", "c/[x].txt");
  await putBack("c/[x].txt", "C/[x].txt");
  // On a disk that ignores case, c and C are one folder, so the renamed one has to go before git
  // writes the file.
  expect([readdirSync(app.path), app.git("status", "--porcelain")]).toEqual([
    expect.arrayContaining(["c"]),
    "",
  ]);
});

test("a file that git writes with the line ends of Windows is no longer changed", async () => {
  app.commit({ "lines.txt": "one\ntwo\n" });
  app.git("config", "core.autocrlf", "true");
  app.write({ "lines.txt": "mine\n" });
  await putBack("lines.txt");
  expect([app.read("lines.txt"), app.git("status", "--porcelain", "lines.txt")]).toEqual([
    "one\r\ntwo\r\n",
    "",
  ]);
  app.git("config", "core.autocrlf", "false");
  await putBack("lines.txt");
});

test("what another program saves in the same moment stays", async () => {
  app.write({ "a.txt": "mine" });
  // Saves a.txt right after it was moved away and before git writes, the moment in which an
  // overwrite would lose it.
  const keepFiles = async (files: string[], options?: { move: boolean }) => {
    await kept.keep(files, options);
    app.write({ "a.txt": "saved meanwhile" });
  };
  await gitPutBack({ path: app.path, files: ["a.txt"], keepFiles });
  expect([kept.read(), app.read("a.txt")]).toEqual([{ "a.txt": "mine" }, "saved meanwhile"]);
});

test("what only discarded rules ignored stays out of the versions", async () => {
  app.commit({ ".gitignore": "*.log\n" });
  // The committed rules ignore run.log but not data/, the discarded ones the reverse. So data/
  // alone is returned, and the empty status shows that it is still ignored.
  app.write({ "run.log": "log", "data/shop.db": "rows", ".gitignore": "data\n" });
  expect(await putBack(".gitignore")).toEqual(["data/"]);
  expect([app.read("data/shop.db"), app.git("status", "--porcelain")]).toEqual(["rows", ""]);
});

test("a repository inside of the app goes back too, and its commits get a branch", async () => {
  const inner = (...args: string[]) => app.git("-C", "inner", ...args);
  const recorded = app.commit();
  app.git("clone", "--quiet", ".", "inner");
  app.commit();
  // Detached, the next commit belongs to no branch, so moving away from it would leave it without
  // a name.
  inner("checkout", "--quiet", "--detach");
  const user = ["-c", "user.name=A", "-c", "user.email=a@example.com"];
  inner(...user, "commit", "--quiet", "--allow-empty", "-m", "Mine");
  const own = inner("rev-parse", "HEAD");
  // The moved commit is in turn unstaged, staged, and gone from the index.
  for (const stage of [["status"], ["add", "inner"], ["rm", "--quiet", "--cached", "inner"]]) {
    inner("checkout", "--quiet", own);
    app.git(...stage);
    // After the last one, git lists it under both names.
    await putBack("inner", "inner/");
    expect([app.git("status", "--porcelain"), inner("rev-parse", "HEAD")]).toEqual(["", recorded]);
  }
  expect(inner("rev-parse", `preview-${own.slice(0, 7)}`)).toBe(own);
});
