import { execFileSync } from "node:child_process";
import { lstatSync, readFileSync, readlinkSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryRepository } from "#host/git/test-support/test-repository.ts";
import { copyAppTree, copyProject, linkProject } from "../folders/copy-project.ts";
import { copyDirectory } from "./copy-tree.ts";
import { listEveryFile } from "./list-files.ts";

const app = temporaryRepository({ ".gitignore": "build\n*.pack\nconfig\n", "a.txt": "a" });

test("a project is copied with its history and without what it ignores", async () => {
  app.write({
    "build/out.js": "",
    "src/build/out.js": "",
    "src/new.ts": "new",
    "node_modules/a/a.js": "",
  });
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
  expect(lstatSync(join(target, "src/file-link")).isFile()).toBe(true);
  expect(readFileSync(join(target, "src/file-link"), "utf8")).toBe("a");
  expect(readlinkSync(join(target, "folder-link"))).toBe("src");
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
  writeFileSync(Buffer.concat([Buffer.from(`${app.path}/caf`), Buffer.from([0xe9])]), "");
  app.git("add", "--force", "--all");
  app.git("commit", "--quiet", "-m", "Odd files");
  const target = join(app.home, "copy");
  await repeat(app.path, target);
  expect(app.git("-C", target, "status", "--porcelain")).toBe("");
});

test("what running programs talk through is left out", async () => {
  const pipes = ["pipe", ".git/fsmonitor--daemon.ipc"];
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
  const target = join(app.home, "copy");
  const isWanted = (path: string) => !path.endsWith(".git");
  await copyDirectory(app.path, target, isWanted, { excludeNodeModules: true });
  expect(await listEveryFile(target)).toEqual([
    ".gitignore",
    "a.txt",
    "b/b",
    "build/out.js",
    "link",
  ]);
  expect(readlinkSync(join(target, "link"))).toBe("a.txt");
});
