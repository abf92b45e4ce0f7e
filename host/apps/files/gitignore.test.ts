/*
 * Checks that the app's handling of `.gitignore` agrees with git, by listing files, asking about
 * single paths and adding rules in a real repository. The tests share that repository and expect
 * exact lists, so each relies on finding none of the files an earlier one wrote. Where git can
 * answer, its own output is the expected value; elsewhere the results are spelled out. One test
 * skips the repository and measures the matcher alone.
 */
import { rmSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryRepository } from "#host/git/test-support/test-repository.ts";
import { addUnreadableFolder } from "#testing/unreadable-folder.ts";
import {
  appendGitignoreEntries,
  hideAppDataFolders,
  ignoreAppDataFolders,
  isGitIgnored,
} from "./gitignore.ts";
import { IgnoreFile } from "./ignore-file.ts";
import { listAppFiles, listEveryFile } from "./list-files.ts";

const app = temporaryRepository({});

test("the files of an app are those that git would keep", async () => {
  // Nested files can overrule the outer ones, except below an ignored folder: `!a.js` in `dist`
  // changes nothing, while `!back/` in `b` takes that folder back in. The line with a million
  // blanks would stall a pattern that retried at each blank.
  app.write({
    ".gitignore": `dist/\n*.log\n/root.txt  \n**/deep/*.tmp\nCase\n# comment\n\\#file\nback/\nx${" ".repeat(1e6)}x`,
    "dist/a.js": "",
    "dist/.gitignore": "!a.js",
    "src/a.js": "",
    "src/.gitignore": "!keep.log\nlocal.txt",
    "src/keep.log": "",
    "src/other.log": "",
    "src/local.txt": "",
    "src/more/local.txt": "",
    "src/root.txt": "",
    "root.txt": "",
    "local.txt": "",
    "a/deep/x.tmp": "",
    "a/x.tmp": "",
    case: "",
    "#file": "",
    "b/.gitignore": "!back/",
    "b/back/in.txt": "",
    "é ü/a b.txt": "",
  });
  // With `-z` git separates names by NUL and leaves them unquoted, which `é ü/a b.txt` needs. The
  // last NUL leaves an empty piece, hence the filter.
  const output = app.git("ls-files", "-z", "--others", "--exclude-standard");
  const files = output.split("\0").filter(Boolean).toSorted();
  expect(files).toContain("src/keep.log");
  expect((await listAppFiles(app.path, app.path)).toSorted()).toEqual(files);
  // Ignored files are in this list too, so both answers get tested. The name stands in the
  // compared pair so that a failure shows which file it was.
  for (const file of await listEveryFile(app.path)) {
    const isIgnored = await isGitIgnored({ basePath: app.path, filePath: join(app.path, file) });
    expect([file, isIgnored]).toEqual([file, !files.includes(file)]);
  }
});

test("a .gitignore with endless lines keeps nothing waiting", () => {
  const lines = Array.from({ length: 20_000 }, (_, at) => `data-${at}*`);
  const file = new IgnoreFile(lines.join("\n"), { ignoreCase: true });
  // CPU time of this thread, in microseconds, so the limit below is five seconds and other
  // processes on a busy machine don't count. A `page-` name matches nothing and has to pass all
  // 20,000 rules.
  const start = process.threadCpuUsage();
  const names = Array.from(
    { length: 2000 },
    (_, at) => `src/${at % 2 ? "Data-" : "page-"}${at}.ts`,
  );
  expect(names.filter((name) => file.test(name) === "ignored")).toHaveLength(1000);
  expect(process.threadCpuUsage(start).user).toBeLessThan(5_000_000);
});

test("packages and build output of frameworks are no files of an app, ignored or not", async () => {
  // `d/node_modules` is a plain file here: only folders of that name are skipped.
  app.write({ "a.js": "", "node_modules/b/b.js": "", "c/.next/c.js": "", "d/node_modules": "" });
  expect(await listAppFiles(app.path, app.path)).toEqual(["a.js", "d/node_modules"]);
  expect(await listEveryFile(app.path)).toEqual(["a.js", "d/node_modules"]);
  expect(await listAppFiles(join(app.path, "d"), app.path)).toEqual(["d/node_modules"]);
  expect(await listAppFiles(join(app.path, "missing"), app.path)).toEqual([]);
});

test("a folder that cannot be read hides no other files", async () => {
  app.write({ "a.js": "", "z/z.js": "" });
  // With rules, a failed read of a subfolder counts as empty; without them, the error reaches the
  // caller.
  addUnreadableFolder(app.path);
  expect(await listAppFiles(app.path, app.path)).toEqual(["a.js", "z/z.js"]);
  // Whoever synchronises would delete them elsewhere.
  await expect(listEveryFile(app.path)).rejects.toThrow("ENAMETOOLONG");
});

test("a changed or deleted .gitignore holds at once", async () => {
  const isIgnored = (path: string) =>
    isGitIgnored({ basePath: app.path, filePath: join(app.path, path) });
  app.write({ ".gitignore": "a.txt" });
  expect([await isIgnored("a.txt"), await isIgnored("b.txt")]).toEqual([true, false]);
  app.write({ ".gitignore": "b.txt" });
  // Matchers are cached by modification time, and two quick writes could share one. The cache
  // compares for equality, so an older time also forces a new read.
  utimesSync(join(app.path, ".gitignore"), 1, 1);
  expect([await isIgnored("a.txt"), await isIgnored("b.txt")]).toEqual([false, true]);
  rmSync(join(app.path, ".gitignore"));
  expect(await isIgnored("b.txt")).toBe(false);
  expect(await isIgnored("../a.txt")).toBe(false);
  expect(await isIgnored(".")).toBe(false);
});

test("what is stored in a project hides itself, and its own rules stay", async () => {
  // The project's rule covers the first folder already, so only the second gets a `.gitignore` of
  // its own. Its `*` hides that file as well.
  app.write({ ".gitignore": ".morvint\n", ".morvint/a": "", ".velkrinStudio/a": "" });
  await hideAppDataFolders(app.path);
  expect(app.git("status", "--porcelain", "--untracked-files=all")).toBe("?? .gitignore");
  expect(app.read(".gitignore")).toBe(".morvint\n");
});

test("an app's .gitignore gets the lines that it lacks", async () => {
  await ignoreAppDataFolders(app.path);
  expect(app.read(".gitignore")).toBe(".morvint/\n.velkrinStudio/\n");
  // The carriage return is trimmed for comparison but stays in the file, and `.morvint` counts as
  // `.morvint/`. As the last line has no line break, one goes in before the addition.
  app.write({ ".gitignore": "node_modules\r\n.morvint" });
  await ignoreAppDataFolders(app.path);
  await ignoreAppDataFolders(app.path);
  expect(app.read(".gitignore")).toBe("node_modules\r\n.morvint\n.velkrinStudio/\n");
  // The reverse doesn't count: `dist/` matches folders only, so `dist` is still added.
  app.write({ ".gitignore": "dist/\n" });
  await appendGitignoreEntries(app.path, ["dist"]);
  expect(app.read(".gitignore")).toBe("dist/\ndist\n");
});
