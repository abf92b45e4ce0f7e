/*
 * Stages, commits, restores and removes files in a real git repository, then mostly asks git
 * itself for the outcome, so that the functions under test are not their own witnesses. The
 * repository is built anew before each test, with a home folder of its own, so global git settings
 * and stubbed variables do not reach the next one. File names with brackets, spaces and umlauts
 * recur because git could read them as patterns or print them escaped.
 */
import { chmodSync, existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { writeSettings } from "#host/core/settings/index.ts";
import {
  gitCommit,
  gitHasStagedChanges,
  gitIsClean,
  gitIsPathClean,
  gitReadIndexEntries,
  gitRemoveFile,
  gitRestoreIndexEntries,
  gitStageAll,
  gitStageFile,
  gitUnstageFile,
} from "./working-tree.ts";
import { gitFileAtCommit } from "./history.ts";
import { gitRestoreVersion } from "./older-version.ts";
import { gitPutBack } from "./put-back.ts";
import { gitStagePaths } from "./stage-paths.ts";
import { listUncommittedFiles } from "./uncommitted.ts";
import { keptFiles } from "./test-support/kept-files.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";

/**
 * As a pattern, "app/[id].tsx" matches app/i.tsx, since the brackets stand for one of the letters
 * i and d. A path that is not taken literally would therefore hit the wrong file.
 */
const app = temporaryRepository({
  ".gitignore": "*.log\n",
  "app/[id].tsx": "page",
  "app/i.tsx": "other page",
  "a.txt": "one\n",
});
const kept = keptFiles(app);
/**
 * Without `core.quotePath=false` git would print "größe" with escapes. Splitting empty output
 * gives one empty string, which the filter drops, so nothing staged is `[]`.
 */
const staged = () =>
  app
    .git("-c", "core.quotePath=false", "diff", "--cached", "--name-only")
    .split("\n")
    .filter(Boolean);

test("one file is staged, unstaged and removed, never those that its name would match", async () => {
  const { path } = app;
  const filepath = "app/[id].tsx";
  app.write({ [filepath]: "new", "app/i.tsx": "new", "debug.log": "x" });
  await gitStageFile({ path, filepath: join("app", "[id].tsx") });
  // An ignored file is passed over without an error, unlike the missing one below.
  await gitStageFile({ path, filepath: "debug.log" });
  expect(staged()).toEqual([filepath]);
  await gitUnstageFile({ path, filepath });
  expect(await gitHasStagedChanges({ path })).toBe(false);
  await gitRemoveFile({ path, filepath });
  expect(staged()).toEqual([filepath]);
  expect(existsSync(join(path, "app/i.tsx"))).toBe(true);
  await expect(gitStageFile({ path, filepath: "missing.ts" })).rejects.toMatchObject({
    message: expect.stringMatching(/^Failed to stage file 'missing.ts'. fatal: /),
    kind: "external",
  });
});

test("a folder takes the place of a file, and a file that of a folder", async () => {
  const { path } = app;
  rmSync(join(path, "a.txt"));
  rmSync(join(path, "app"), { recursive: true });
  // Both exchanges happen at once. The index cannot hold app beside app/i.tsx, so staging the new
  // file has to drop the entries of the old folder.
  app.write({ "a.txt/b.txt": "new", app: "new" });
  await gitStagePaths({ path, filepaths: ["a.txt", "app"] });
  // The last commit still has app as a folder, which is no file to read.
  expect(await gitFileAtCommit({ path, filePath: "app", commitHash: "HEAD" })).toBeNull();
  await gitCommit({ path, message: "Exchanged" });
  expect(app.git("ls-files").split("\n")).toEqual([".gitignore", "a.txt/b.txt", "app"]);
});

test("commits carry the system's name and the user's address", async () => {
  const { path } = app;
  const lastCommit = () => app.git("log", "-1", "--format=%an <%ce> %s");
  vi.stubEnv("MORVINT_COMMIT_EMAIL", "studio@example.com");
  app.write({ "a.txt": "two\n", "b.txt": "new\n" });
  await gitStageAll({ path });
  // The message starts with a dash to show that git does not read it as an option. b.txt is staged
  // as well, but `paths` keeps it out of the commit.
  const hash = await gitCommit({ path, message: "-only a", paths: ["a.txt"] });
  expect(hash).toBe(app.git("rev-parse", "HEAD"));
  expect(lastCommit()).toBe("Velkrin Studio <studio@example.com> -only a");
  expect(staged()).toEqual(["b.txt"]);

  // The variable is still set, so this also shows that the address from the settings goes first.
  // Amending without `paths` then takes in b.txt, which leaves nothing to commit.
  writeSettings({ githubUser: { email: "ada@example.com" } });
  await gitCommit({ path, message: "Both", amend: true });
  expect(lastCommit()).toBe("Velkrin Studio <ada@example.com> Both");
  expect(await gitIsClean({ path })).toBe(true);
  await expect(gitCommit({ path, message: "Nothing" })).rejects.toThrow(
    "Failed to create commit. ",
  );
});

test("a temporary change leaves the index as it was, a conflict included", async () => {
  const { path } = app;
  const filepath = "a.txt";
  app.git("switch", "-c", "other", "-q");
  app.commit({ [filepath]: "theirs\n" });
  app.git("switch", "main", "-q");
  app.commit({ [filepath]: "ours\n" });
  expect(() => app.git("merge", "other")).toThrow("Command failed");

  const entries = await gitReadIndexEntries({ path, filepath });
  // During a conflict the index holds three entries for the file: the common base, ours and
  // theirs. Staging replaces them with a single one, so they have to be read before it to be put
  // back.
  expect(entries.map(({ stage }) => stage)).toEqual([1, 2, 3]);
  await gitStageFile({ path, filepath });
  await gitRestoreIndexEntries({ path, filepath, entries });
  expect(await gitReadIndexEntries({ path, filepath })).toEqual(entries);
  expect(await gitIsPathClean({ path, filepath })).toBe(false);
  expect(await gitIsPathClean({ path, filepath: "app" })).toBe(true);
});

test("the files of a new repository inside of the app are in its versions", async () => {
  const { path } = app;
  const first = app.git("rev-parse", "HEAD");
  // Git by itself does not look into a folder that has its own repository. The one named "nothing"
  // will hold just an ignored log, so it must add no file to the list.
  for (const folder of ["new [1]", "new [1]/inner", "nothing"]) app.git("init", "--quiet", folder);
  const files = { "new [1]/a.txt": "a", "new [1]/inner/b.txt": "b", "a.txt": "two\n" };
  app.write({ ...files, "new [1]/run.log": "x", "nothing/run.log": "x" });
  const names = Object.keys(files).toSorted();
  const listed = async () => (await listUncommittedFiles({ path })).map((file) => file.path);
  expect((await listed()).toSorted()).toEqual(names);
  await gitPutBack({ path, files: names, keepFiles: kept.keep });
  // Putting back removes the new files and resets a.txt, yet leaves the ignored log. The texts
  // that were replaced must have reached `keepFiles`.
  expect([await listed(), app.read("new [1]/run.log"), kept.read()]).toEqual([[], "x", files]);
  app.write(files);
  await gitStageAll({ path });
  expect(staged().toSorted()).toEqual(names);
  const version = await gitCommit({ path, message: "All" });

  // The first version has only a.txt of the three names. Going on to the later one must bring the
  // other two back, so the order of the targets matters.
  for (const [target, count] of [
    [first, 1],
    [version, 3],
  ] as const) {
    await gitRestoreVersion({ path, version: target, message: "Restored", savedMessage: "" });
    expect(names.filter((name) => existsSync(join(path, name))).length).toBe(count);
    expect(await listed()).toEqual([]);
  }
});

// Once the inner repository has commits, git would record it as a single commit id instead of its
// files. The ids of the two formats differ in length, 40 and 64 digits.
test.each(["sha1", "sha256"])(
  "the files of a repository inside of the app that has %s commits are in its versions",
  async (format) => {
    const { path } = app;
    app.git("init", "--quiet", `--object-format=${format}`, "größe [1]");
    app.write({ "a.txt": "two\n", "größe [1]/b.txt": "b", "größe [1]/c/d.txt": "d" });
    const inner = ["-C", "größe [1]", "-c", "user.name=A", "-c", "user.email=a@example.com"];
    app.git(...inner, "add", "--all");
    app.git(...inner, "commit", "-qm", "B");
    const all = ["a.txt", "größe [1]/b.txt", "größe [1]/c/d.txt"];
    expect((await listUncommittedFiles({ path })).map((file) => file.path).toSorted()).toEqual(all);
    await gitStageAll({ path });
    expect(staged()).toEqual(all);
    await gitCommit({ path, message: "Two" });
    expect(await gitIsClean({ path })).toBe(true);
    // The inner repository has not committed these, so the outer one must go by the files on the
    // disk.
    app.write({ "größe [1]/b.txt": "c", "größe [1]/e.txt": "e" });
    await gitStageAll({ path });
    expect(staged()).toEqual(["größe [1]/b.txt", "größe [1]/e.txt"]);
  },
);

test("another worktree inside of the app is no part of its versions", async () => {
  const { path } = app;
  // Unlike the repositories above, this folder belongs to the same repository as the app, so its
  // files must be neither listed nor staged.
  app.git("worktree", "add", "--quiet", "trees/next");
  expect(await gitIsClean({ path })).toBe(true);
  app.write({ "a.txt": "two\n" });
  await gitStageAll({ path });
  expect(staged()).toEqual(["a.txt"]);
});

test("who signs without naming a key has his own found, whoever the author is", async () => {
  const { path } = app;
  const program = join(app.home, "sign");
  // Stands in for gpg: it notes its arguments, reads the commit to its end, reports success on the
  // error output, where git looks for it, and prints the signature.
  const sign =
    '#!/bin/sh\necho "$@" >"$HOME/asked"\ncat >/dev/null\necho "[GNUPG:] SIG_CREATED " >&2\necho signed\n';
  writeFileSync(program, sign, { mode: 0o755 });
  app.git("config", "--global", "gpg.program", program);
  app.git("config", "--global", "commit.gpgSign", "true");
  await gitCommit({ path, message: "Mine", amend: true, byUser: true });
  // No `user.signingKey` is set, so git asks for a key by the name and address of the committer.
  expect(readFileSync(join(app.home, "asked"), "utf8")).toContain("Ada <ada@example.com>");
  expect(app.git("cat-file", "commit", "HEAD")).toContain("gpgsig signed");
});

test("a commit of the user's runs his hooks with their own patterns, and no file monitor", async () => {
  const script = (name: string, text: string) =>
    writeFileSync(join(app.path, ".git", name), `#!/bin/sh\n${text}\n`, { mode: 0o755 });
  // Fails when a .txt file is staged, so a rejected commit proves two things: the hook ran, and
  // its '*.txt' still worked as a pattern. Taken literally it would match nothing and let the
  // commit pass. The hook turns the monitor off for its own call, which could otherwise leave the
  // trace looked for below.
  script(
    "hooks/pre-commit",
    `test -z "$(git -c core.fsmonitor= diff --cached --name-only -- '*.txt')"`,
  );
  script("monitor", "touch .git/monitor-ran");
  app.git("config", "core.fsmonitor", ".git/monitor");
  app.write({ "a.txt": "two\n" });
  await gitStageAll({ path: app.path });
  const commit = { path: app.path, message: "Two", paths: ["a.txt"] };
  await expect(gitCommit({ ...commit, byUser: true })).rejects.toThrow();
  expect(existsSync(join(app.path, ".git", "monitor-ran"))).toBe(false);

  // Not for a version of ours, which no rule and no missing key may prevent.
  app.git("config", "commit.gpgSign", "true");
  // Signing with this key would fail, and the hook would still refuse a.txt, so the commit
  // succeeds only if both are left out.
  app.git("config", "user.signingKey", "lost");
  expect(await gitCommit(commit)).toBe(app.git("rev-parse", "HEAD"));
});

test("the pnpm of a hook fetches no pinned one, and leaves the installed packages", async () => {
  const { path } = app;
  const hook = join(path, ".git", "hooks", "pre-commit");
  app.write({
    ".git/hooks/pre-commit": "#!/bin/sh\nenv | grep ^pnpm_config_ >&2\nexit 1\n",
    "a.txt": "two\n",
  });
  // Git skips a hook that is not executable, and `app.write` does not make it so.
  chmodSync(hook, 0o755);
  await gitStageAll({ path });
  // The hook refuses every commit, because its error output, part of the failure's text, is how
  // the test sees the environment.
  const failure = await gitCommit({ path, message: "Refused", byUser: true }).catch(String);
  expect(failure).toContain("pnpm_config_pm_on_fail=ignore");
  expect(failure).toContain("pnpm_config_verify_deps_before_run=false");
});
