/*
 * Copies real git repositories and plain folders, then inspects the result through file lists,
 * link targets and git itself. Whole projects go through `copyAppTree`, `linkProject` or
 * `copyProject`, which have to respect ignore rules and history; `copyDirectory` knows only its
 * filter. Git serves as the strictest judge, since an empty status means that no tracked file is
 * missing or altered and nothing untracked was added.
 */
import { execFileSync } from "node:child_process";
import {
  lstatSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import Sqlite from "better-sqlite3";
import { expect, onTestFinished, test } from "vitest";
import { temporaryRepository } from "#host/git/test-support/test-repository.ts";
import { copyAppTree, copyProject, linkProject } from "../folders/copy-project.ts";
import { copyDirectory } from "./copy-tree.ts";
import { listEveryFile } from "./list-files.ts";

/**
 * The last two patterns also match names within `.git`, its packs and its `config`, so ignore
 * rules applied there would break the copied history.
 */
const app = temporaryRepository({ ".gitignore": "build\n*.pack\nconfig\n", "a.txt": "a" });

test("a project is copied with its history and without what it ignores", async () => {
  app.write({
    "build/out.js": "",
    "src/build/out.js": "",
    "src/new.ts": "new",
    "node_modules/a/a.js": "",
  });
  // Packs the objects into a `*.pack` file, which `fsck` would miss if it were left out as
  // ignored.
  app.git("gc", "-q");
  symlinkSync("../a.txt", join(app.path, "src/file-link"));
  symlinkSync("src", join(app.path, "folder-link"));
  symlinkSync("nowhere", join(app.path, "dangling"));

  const target = join(app.home, "apps/copy");
  await copyAppTree(app.path, target);
  expect(await listEveryFile(target)).toEqual([
    ".gitignore",
    "a.txt",
    "dangling",
    "folder-link",
    "src/file-link",
    "src/new.ts",
  ]);
  expect(app.git("-C", target, "fsck", "--full")).toBe("");
  expect(app.git("-C", target, "log", "--format=%s")).toBe("First");
  // A link to a file inside the project arrives as a file with its content, while a link to a
  // folder stays a link.
  expect(lstatSync(join(target, "src/file-link")).isFile()).toBe(true);
  expect(readFileSync(join(target, "src/file-link"), "utf8")).toBe("a");
  expect(readlinkSync(join(target, "folder-link"))).toBe("src");
});

test("a copy has the entries that an ignored log holds", async () => {
  app.write({ ".gitignore": "*-wal\n*-shm\n" });
  const server = new Sqlite(join(app.path, "shop.db"));
  // The connection stays open during the copy, because closing the last one would move the log
  // into the database and delete it. Until then the new table may stand only in `shop.db-wal`,
  // which the patterns above ignore.
  onTestFinished(() => void server.close());
  server.pragma("journal_mode = WAL");
  server.exec("CREATE TABLE customers AS SELECT 'Ada' AS name");
  const target = join(app.home, "copy");
  await copyAppTree(app.path, target);
  const copy = new Sqlite(join(target, "shop.db"));
  expect(copy.prepare("SELECT name FROM customers").pluck().all()).toEqual(["Ada"]);
  copy.close();
});

test("a link that leads out of the project never becomes a file", async () => {
  writeFileSync(join(app.home, "id"), "private key");
  symlinkSync(join(app.home, "id"), join(app.path, "notes.txt"));
  await copyAppTree(app.path, join(app.home, "copy"));
  expect(lstatSync(join(app.home, "copy/notes.txt")).isSymbolicLink()).toBe(true);
});

test.each([
  ["imported", copyAppTree],
  ["moved", linkProject],
  ["copied", (from: string, to: string) => copyProject(from, to, { withHistory: true })],
])("a clean repository is clean when it is %s", async (_how, repeat) => {
  app.write({ "build/kept.js": "", "test/node_modules/a/a.js": "" });
  symlinkSync("a.txt", join(app.path, "link"));
  // The name ends in the single byte E9, which is not valid UTF-8. It has to be passed as bytes,
  // since a string "é" would be written as C3 A9.
  writeFileSync(Buffer.concat([Buffer.from(`${app.path}/caf`), Buffer.from([0xe9])]), "");
  // With `--force` even the ignored files are tracked, so a copy that left them out would show
  // them as deleted.
  app.git("add", "--force", "--all");
  app.git("commit", "--quiet", "-m", "Odd files");
  const target = join(app.home, "copy");
  await repeat(app.path, target);
  expect(app.git("-C", target, "status", "--porcelain")).toBe("");
});

test("what running programs talk through is left out", async () => {
  const pipes = ["pipe", ".git/fsmonitor--daemon.ipc"];
  // Opening a pipe to read waits for a writer, and none comes here, so a copy that tried it would
  // hang.
  for (const pipe of pipes) execFileSync("mkfifo", [join(app.path, pipe)]);
  const target = join(app.home, "copy");
  await copyAppTree(app.path, target);
  expect(await listEveryFile(target)).toEqual([".gitignore", "a.txt"]);
  expect(app.git("-C", target, "status", "--porcelain")).toBe("");
});

test("a folder is copied whole, and its links lead to the copy", async () => {
  app.write({
    "build/out.js": "",
    "node_modules/a/a.js": "",
    "b/node_modules/b.js": "",
    "b/b": "",
  });
  symlinkSync("a.txt", join(app.path, "link"));
  execFileSync("mkfifo", [join(app.path, "pipe")]);
  const target = join(app.home, "copy");
  // The pattern matches the end of a path at any depth, and a refused folder is never entered.
  // `build` is copied although git ignores it.
  await copyDirectory(app.path, target, (path) => !/\/(\.git|node_modules)$/.test(path));
  expect(await listEveryFile(target)).toEqual([
    ".gitignore",
    "a.txt",
    "b/b",
    "build/out.js",
    "link",
  ]);
  expect(readlinkSync(join(target, "link"))).toBe("a.txt");
});

test("names stay that are in an old encoding, as an archive from Windows leaves them", async () => {
  const source = join(app.home, "Bücher");
  const folder = Buffer.concat([Buffer.from(`${source}/caf`), Buffer.from([0xe9])]);
  mkdirSync(folder, { recursive: true });
  // 2F is the slash, so this is a file named by the lone byte E9 in a folder whose name ends in
  // it.
  writeFileSync(Buffer.concat([folder, Buffer.from([0x2f, 0xe9])]), "");
  const target = join(app.home, "copy");
  await copyDirectory(source, target);
  // Latin-1 gives each byte a character of its own. Read as UTF-8, different broken names could
  // look equal.
  const list = (cwd: string) => execFileSync("find", { cwd, encoding: "latin1" });
  expect(list(target)).toBe(list(source));
});

test("a folder is not copied into itself", async () => {
  const target = join(app.path, "kept/copy");
  // The refusal comes before the first `mkdir`, so no part of `kept/copy` is left behind.
  await expect(copyDirectory(app.path, target)).rejects.toThrow("into itself");
  expect(app.git("status", "--porcelain")).toBe("");
});
