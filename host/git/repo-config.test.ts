/*
 * Checks by their effect the rules that decide what a version holds: line endings, photos,
 * packages, secrets and data, and which folders git may work in. The tests write files, stage them
 * with `gitStageAll` and then ask git itself what its index or status says, so they don't depend
 * on how the rules are stored. Settings meant for the whole user go to a home folder of the test's
 * own.
 */
import { mkdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { getAppsFolder, resetAppsFolderCache } from "#host/core/folders.ts";
import { startRepository } from "#testing/repository.ts";
import { ensureRepoConfig, gitAddSafeDirectory } from "./repo-config.ts";
import { gitFileAtCommit } from "./history.ts";
import { gitExclude } from "./local-excludes.ts";
import { runGit } from "./run.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";
import { gitCommit, gitIsClean, gitStageAll } from "./working-tree.ts";

const app = temporaryRepository();

test("a new repository gets line endings that are alike everywhere, and another one keeps its own", async () => {
  const { path } = app;
  // There is no `.git` yet, so this returns before it writes anything.
  await ensureRepoConfig({ path, isNew: true });
  expect(() => app.read(".gitattributes")).toThrow("ENOENT");
  app.git("init", "--quiet");
  app.git("config", "core.autocrlf", "true");
  app.write({ "a.txt": "one\r\ntwo\r\n" });
  await gitStageAll({ path });
  await gitCommit({ path, message: "First" });
  // Taken after the first commit, to show that staging again leaves the settings of a project that
  // isn't new as they are.
  const config = app.git("config", "--list");
  app.write({ "a.txt": "one\r\nTWO\r\n" });
  await gitStageAll({ path });
  // Only the second line was edited. Had one version kept its CRs and the other not, both lines
  // would differ, and the counts would be 2 and 2.
  expect(app.git("diff", "--cached", "--numstat")).toBe("1\t1\ta.txt");
  expect(app.git("config", "--list")).toBe(config);

  await ensureRepoConfig({ path, isNew: true });
  expect(app.read(".gitattributes")).toMatch(/^# Normalize .*\n\* text=auto eol=lf\n$/);
  // The `true` from above is replaced, since the repository now counts as new. On Windows the
  // value would be `input`.
  expect(app.git("config", "core.autocrlf")).toBe("false");
});

test("a commit has no line endings of a checkout on Windows, but those that a file has itself", async () => {
  const { path } = app;
  app.git("init", "--quiet");
  app.write({ "a.txt": "one\ntwo\n", "windows.bat": "one\r\ntwo\r\n" });
  await gitStageAll({ path });
  const commitHash = await gitCommit({ path, message: "First" });
  expect(await gitFileAtCommit({ path, commitHash, filePath: "windows.bat" })).toContain("\r\n");

  // As it is there.
  app.git("config", "core.autocrlf", "input");
  // `a.txt` was committed with LF and now has CRLF, as after a checkout on Windows; `windows.bat`
  // had CRLF from the start.
  app.write({ "a.txt": "one\r\nTWO\r\n", "windows.bat": "one\r\nTWO\r\n" });
  await gitStageAll({ path });
  // For `a.txt`, git drops the CRs and finds one changed line. For `windows.bat` it must keep them
  // although `input` is set, because the committed file has them; without them both lines would
  // count as changed.
  expect(app.git("diff", "--cached", "--numstat")).toBe("1\t1\ta.txt\n1\t1\twindows.bat");
});

test("a project whose commits lack the line endings of its files has no changes for that", async () => {
  const { path } = app;
  app.git("init", "--quiet");
  app.git("config", "core.autocrlf", "input");
  app.write({ "a.txt": "one\r\ntwo\r\n" });
  await gitStageAll({ path });
  await gitCommit({ path, message: "First" });
  // The new time no longer fits what the index noted, so git has to read the file again. It then
  // compares CRLF on the disk with LF in the commit, and must still find no change.
  utimesSync(join(path, "a.txt"), 1000, 1000);
  expect(await gitIsClean({ path })).toBe(true);
});

test("a version holds photos as they are, also in a project that takes all files for texts", async () => {
  const { path } = app;
  app.git("init", "--quiet");
  const bytes = "\x89PNG\r\n\x1a\n\0";
  // The project's rule has no `auto`, so it would turn the CRLF within these bytes into LF,
  // despite the NUL. The name in capitals shows that the rule for photos doesn't depend on the
  // case of the extension.
  app.write({ ".gitattributes": "* text eol=lf", "a.txt": "one\r\n", "IMG_1.PNG": bytes });
  await gitStageAll({ path });
  expect(app.git("ls-files", "--eol")).toMatch(/^i\/-text .*IMG_1\.PNG\ni\/lf .*a\.txt$/m);
  await gitCommit({ path, message: "First" });
  // Deleted first, so that the checkout has to write the photo from the index. A CR lost on
  // staging would not come back, as `eol=lf` adds none.
  rmSync(join(path, "IMG_1.PNG"));
  app.git("checkout", "--", "IMG_1.PNG");
  expect(app.read("IMG_1.PNG")).toBe(bytes);
});

test("packages, secrets and our own data stay out of every commit, whatever the project's rules", async () => {
  const { path } = app;
  app.git("init", "--quiet");
  app.write({ "a.txt": "a", "node_modules/b.js": "b", "web/node_modules/c.js": "c" });
  // Of these three, only `.env.production` belongs in a commit.
  app.write({ ".env.local": "OLD=1", "web/.env": "KEY=1", ".env.production": "MODE=live" });
  app.write({ ".data/customers.json": "[]" });
  app.write({ ".morvint/missions/m/consensus.md": "# Mission", "Dockerfile.velkrinStudio": "" });
  // The user has rules for all his projects.
  app.git("config", "--global", "core.excludesFile", "~/rules");
  // `~` is the home folder of the test. `a.bak` must be missing both from the index and from the
  // untracked files below, which shows that our rules leave the user's in force.
  writeFileSync(join(app.home, "rules"), "*.bak\n");
  app.write({ "a.bak": "" });
  // A file in the index is tracked whatever the ignore rules say, so a rule alone would not be
  // enough to keep this one out.
  app.git("add", "--force", ".env.local");
  await gitExclude(path, ".env.local");
  await gitStageAll({ path });
  expect(app.git("ls-files")).toBe(".env.production\na.txt");
  // It has left the index, but not the disk.
  expect(app.read(".env.local")).toBe("OLD=1");
  // His own git would replace what it ignores.
  expect(app.git("ls-files", "--others", "--exclude-standard")).toBe("web/.env");
});

test("the same holds in a linked working tree", async () => {
  app.git("init", "--quiet");
  app.write({ "a.txt": "a" });
  await gitStageAll({ path: app.path });
  await gitCommit({ path: app.path, message: "First" });
  const path = join(app.home, "linked");
  app.git("worktree", "add", "--quiet", path);
  // In a linked tree `.git` is a file, and git reads `info/exclude` from the main repository's
  // folder. With that file gone, the rules must be written there anew, starting from the linked
  // path.
  rmSync(join(app.path, ".git/info/exclude"));
  writeFileSync(join(path, ".env.local"), "KEY=1");
  await gitExclude(path, ".env.local");
  await gitStageAll({ path });
  expect(app.git("-C", path, "status", "--porcelain")).toBe("");
});

test("no version holds what servers build while they run, in a project without rules for that", async () => {
  app.git("init", "--quiet");
  // The second folder lies deeper, so a rule for the top of the project alone would miss it.
  app.write({ "page.js": "", ".next/cache/0.pack": "", "sites/shop/.nuxt/nuxt.d.ts": "" });
  await gitStageAll({ path: app.path });
  expect(app.git("ls-files")).toBe("page.js");
});

test("data that the project has committed stays part of it", async () => {
  const { path } = app;
  app.git("init", "--quiet");
  app.write({ ".data/towns.json": "[]" });
  // Git itself stages this before `gitStageAll` runs for the first time. Being in the index is
  // enough to count as the project's own data; no commit follows here.
  app.git("add", ".");
  await gitStageAll({ path });
  app.write({ ".data/rivers.json": "[]" });
  await gitStageAll({ path });
  expect(app.git("ls-files")).toBe(".data/rivers.json\n.data/towns.json");
  // Else each look at the project's state would start git to find that out.
  expect(app.read(".git/info/exclude")).toContain("# .data/\n");
});

test("the apps folder is marked as safe once, however its path is written", async () => {
  // The first two are one folder in two spellings, so the file must end up with two entries for
  // three calls.
  for (const pattern of ["C:\\Apps/*", "C:/Apps/*", "/apps/*"]) await gitAddSafeDirectory(pattern);
  const config = readFileSync(join(app.home, ".gitconfig"), "utf8");
  expect(config).toBe("[safe]\n\tdirectory = C:/Apps/*\n\tdirectory = /apps/*\n");
});

/** Before 2.38, git reads only from files which folders it may use. */
const olderGit = `#!/bin/bash
for ((i = 0; i < \${GIT_CONFIG_COUNT:-0}; i++)); do
  key=GIT_CONFIG_KEY_$i
  [ "\${!key}" = safe.directory ] && export $key=not.known
done
exec /usr/bin/git "$@"`;

test.each([
  ["the present git", null],
  ["an older one", olderGit],
])(
  "apps of another owner, as on a network drive, keep their versions with %s, and other folders are refused",
  async (_, script) => {
    if (script) {
      mkdirSync(join(app.home, "older/bin"), { recursive: true });
      // This script stands in front of the real git and renames each `safe.directory` key that
      // comes by the environment. The apps can then be read only if the setting also reaches git
      // through a file.
      writeFileSync(join(app.home, "older/bin/git"), script, { mode: 0o755 });
      vi.stubEnv("LOCAL_GIT_DIRECTORY", join(app.home, "older"));
    }
    resetAppsFolderCache();
    // Twelve names for eleven folders: the first comes twice, and has a quote and a space in it.
    const names = ["Ana's shop", "Ana's shop", ..."b c d e f g h i j k".split(" ")];
    const shops = names.map((name) => join(getAppsFolder(), name));
    const list = async (folders: string[]) => {
      for (const folder of folders) {
        mkdirSync(folder, { recursive: true });
        startRepository(folder);
      }
      const env = { GIT_TEST_ASSUME_DIFFERENT_OWNER: "1" };
      // All runs start before the first is awaited, so they also meet each other while the folders
      // are being allowed.
      const runs = folders.map((folder) => runGit(["ls-files"], folder, { env }));
      return (await Promise.all(runs)).map(({ exitCode }) => exitCode);
    };
    expect(await list(shops)).toEqual(names.map(() => 0));
    // This repository lies outside the apps folder, so git must still refuse it, with its exit
    // code 128 for fatal errors.
    expect(await list([app.path])).toEqual([128]);
    resetAppsFolderCache();
  },
);
