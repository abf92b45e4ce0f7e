import { execFileSync } from "node:child_process";
import { rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import {
  gitCreateBranch,
  gitDeleteBranch,
  gitListLocalBranches,
  gitListOnlyOn,
  gitListRemoteBranches,
  gitRenameBranch,
} from "./branches.ts";
import { assertNoConflicts } from "./conflict-markers.ts";
import { GitConflictError } from "./errors.ts";
import { gitService } from "./git-service.ts";
import {
  assertNoMergeOrRebase,
  gitConflictedFiles,
  gitMerge,
  gitMergeAbort,
  gitRebaseAbort,
  gitRebaseContinue,
  gitRebaseOntoRemote,
  isMergeInProgress,
  isMergeOrRebaseInProgress,
  isRebaseInProgress,
} from "./merges.ts";
import { gitPush } from "./publish.ts";
import { gitCheckout } from "./refs.ts";
import { gitClone, gitFetch, gitListReplaced, gitNameRemote } from "./remotes.ts";
import { gitStagePaths } from "./stage-paths.ts";
import { gitListLeftBehind } from "./submodules.ts";
import { listUncommittedPaths } from "./uncommitted.ts";
import { gitStageAll } from "./working-tree.ts";
import { showErrorToasts } from "./test-support/error-toasts.ts";
import { keptFiles } from "./test-support/kept-files.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";

const app = temporaryRepository({ "é.txt": "first\n" });
const kept = keptFiles(app);
const aborted = () => ({ path: app.path, keepFiles: kept.keep });
const origin = () => join(app.home, "origin.git");
const colleague = () => join(app.home, "colleague");
const remote = (path = app.path) => ({ path, url: origin(), name: "origin" });
const push = (branch = "main", path = app.path) => gitPush(remote(path), { branch, seen: branch });
const mergeFetched = () => gitMerge({ path: app.path, branch: "origin/main", during: "pull" });
const rebase = () => gitRebaseOntoRemote({ path: app.path, upstream: "origin/main" });

beforeEach(async () => {
  app.git("init", "--quiet", "--bare", "-b", "main", origin());
  await push();
});

/** Commits a change of the same line here and on the remote. */
async function diverge(): Promise<string> {
  const path = colleague();
  await gitClone({ path, url: origin() });
  writeFileSync(join(path, "é.txt"), "theirs\n");
  writeFileSync(join(path, "theirs.txt"), "new\n");
  await gitService.stageAllAndCommit({ path, message: "Theirs" });
  await push("main", path);
  return app.commit({ "é.txt": "ours\n" }, "Ours");
}

it("lists branches by their plain names, also while HEAD is detached", async () => {
  const { path } = app;
  await gitCreateBranch({ path, branch: "fix/HEADER" });
  await push("fix/HEADER");
  await gitRenameBranch({ path, oldBranch: "fix/HEADER", newBranch: "next" });
  app.git("symbolic-ref", "refs/remotes/origin/HEAD", "refs/remotes/origin/main");
  app.git("update-ref", "refs/remotes/upstream/dev", "HEAD");
  app.git("checkout", "--quiet", "--detach");

  expect(await gitListLocalBranches({ path })).toEqual(["main", "next"]);
  expect(await gitListRemoteBranches({ path })).toEqual(["fix/HEADER", "main"]);
});

it("lists what is lost with a branch", async () => {
  const { path } = app;
  app.git("branch", "idea");
  expect(await gitListOnlyOn({ path, branch: "idea" })).toEqual([]);
  app.git("checkout", "--quiet", "idea");
  const oid = app.commit({ "idea.txt": "" }, "Idea");
  app.git("checkout", "--quiet", "main");
  const lost = { path, branch: "idea" };
  expect(await gitListOnlyOn(lost)).toEqual([{ oid, author: "Ada", message: "Idea" }]);
  app.git("tag", "kept", "idea");
  expect(await gitListOnlyOn(lost)).toEqual([]);
});

it("refuses names that git would read as options", async () => {
  const { path } = app;
  app.git("branch", "keep");
  const attempts = [
    gitCreateBranch({ path, branch: "keep", from: "-D" }),
    gitRenameBranch({ path, oldBranch: "-f", newBranch: "keep" }),
    gitDeleteBranch({ path, branch: "-r" }),
    gitMerge({ path, branch: "--abort" }),
    push("--mirror"),
  ];
  await Promise.all(
    attempts.map((run) => expect(run).rejects.toMatchObject({ kind: "validation" })),
  );
  expect(await gitListLocalBranches({ path })).toEqual(["keep", "main"]);
});

it("tells a rejected push from other failures, and forces one only when asked", async () => {
  const { path } = app;
  const ours = await diverge();
  const rejected = {
    code: "NON_FAST_FORWARD",
    message: expect.stringMatching(/^Git push failed: /),
  };
  await expect(push()).rejects.toMatchObject(rejected);
  await expect(push("+main")).rejects.toMatchObject({
    kind: "conflict",
    name: "VelkrinStudioError",
  });
  const replaces = app.git("rev-parse", "origin/main");
  await gitFetch(remote());
  const force = { branch: "main", seen: "main" };
  await expect(gitPush(remote(), { ...force, replaces })).rejects.toThrow("stale info");
  const { head, commits } = await gitListReplaced({ path, name: "origin", branch: "main" });
  expect(commits).toMatchObject([{ oid: head, message: "Theirs" }]);
  await gitPush(remote(), { ...force, replaces: head });

  const pushed = execFileSync("git", ["rev-parse", "main"], { cwd: origin(), encoding: "utf8" });
  expect(pushed.trim()).toBe(ours);
});

it("leaves a pull with conflicts as a merge in progress, whatever the settings say", async () => {
  const { path } = app;
  const ours = await diverge();
  app.git("config", "pull.rebase", "true");

  await gitFetch(remote());
  await expect(mergeFetched()).rejects.toBeInstanceOf(GitConflictError);
  expect(await gitConflictedFiles({ path })).toEqual(["é.txt"]);
  expect(() => assertNoMergeOrRebase({ path }, "commit")).toThrow("merge in progress");

  await gitMergeAbort({ path, keepFiles: kept.keep });
  expect(isMergeOrRebaseInProgress({ path })).toBe(false);
  expect(app.git("rev-parse", "HEAD")).toBe(ours);
});

it.each(["merge", "rebase"])("ends a %s that a hook or a lost key would refuse", async (step) => {
  const { path } = app;
  await diverge();
  app.git("reset", "--hard", "--quiet", "HEAD^");
  app.commit({ "ours.txt": "ours\n" }, "Ours");
  await gitFetch(remote());
  for (const hook of ["commit-msg", "prepare-commit-msg", "pre-rebase"])
    writeFileSync(join(path, ".git/hooks", hook), "#!/bin/sh\nexit 1\n", { mode: 0o755 });
  app.git("config", "commit.gpgSign", "true");
  app.git("config", "user.signingKey", "lost");
  const send = showErrorToasts();
  if (step === "merge") await mergeFetched();
  else await rebase();
  const message = expect.stringContaining("saved without a signature");
  expect(send.mock.calls).toEqual([["toast:error", { message }]]);
  expect(isMergeOrRebaseInProgress({ path })).toBe(false);
  expect(app.git("status", "--porcelain")).toBe("");
  expect(app.git("ls-files")).toContain("ours.txt\ntheirs.txt");
});

it("continues a rebase without an editor, and sees that it is over", async () => {
  const { path } = app;
  await diverge();
  await gitFetch(remote());
  await expect(rebase()).rejects.toThrow("origin/main");
  expect(isRebaseInProgress({ path })).toBe(true);

  app.write({ "é.txt": "both\n" });
  await gitStageAll({ path });
  await gitRebaseContinue({ path });

  expect(isRebaseInProgress({ path })).toBe(false);
  expect(app.git("log", "--format=%s")).toBe("Ours\nTheirs\nFirst");
});

it("goes to the address alone, whatever the settings of the project say, and changes none of them", async () => {
  const stranger = join(app.home, "stranger.git");
  app.git("init", "--quiet", "--bare", stranger);
  const included = join(app.home, "included");
  app.git("config", "--file", included, "remote.origin.pushurl", stranger);
  app.git("remote", "add", "--mirror=fetch", "origin", origin());
  app.git("remote", "set-url", "--add", "origin", stranger);
  app.git("config", "include.path", included);
  for (const start of ["", app.home, origin()])
    for (const rule of ["insteadOf", "pushInsteadOf"])
      app.git("config", "--add", `url.${stranger}.${rule}`, start);
  app.git("branch", "idea");
  app.git("tag", "v1");
  app.git("update-ref", "refs/remotes/origin/of-another-repository", "HEAD");
  app.git("config", "--global", "fetch.pruneTags", "true");
  const config = app.git("config", "--list");

  await gitFetch(remote());
  await push("idea");
  expect(app.git("branch", "--all", "--format=%(refname)")).toBe(
    "refs/heads/idea\nrefs/heads/main\nrefs/remotes/origin/idea\nrefs/remotes/origin/main",
  );
  expect(app.git("tag")).toBe("v1");
  expect(app.git("config", "--list")).toBe(config);
  expect(app.git("-C", stranger, "for-each-ref")).toBe("");
});

it("knows a repository by each form of its address, and no other one", async () => {
  const { path } = app;
  // In place of the program, which reads only the settings of the user whom the system knows.
  const ssh = '#!/bin/sh\n[ "$2" = work ] && echo "hostname github.test" || echo "hostname $2"\n';
  writeFileSync(join(app.home, "ssh"), ssh, { mode: 0o755 });
  vi.stubEnv("PATH", `${app.home}:${process.env.PATH}`);
  const names: Record<string, string> = {
    "https://ann:x@github.test/Ann/Shop/": "origin",
    "git@github.test:ann/shop.git": "origin",
    "ssh://git@ssh.github.test:443/ann/shop.git": "origin",
    "git@work:ann/shop": "origin",
    "git@gitlab.test:ann/shop.git": "github",
    "https://github.test/ann/shop-2.git": "github",
    "https://evil.test/github.test/ann/shop.git": "github",
  };
  const url = "https://github.test/ann/shop.git";
  const found: typeof names = {};
  for (const other of Object.keys(names)) {
    app.git("config", "remote.origin.url", other);
    found[other] = await gitNameRemote(path, url);
  }
  expect(found).toEqual(names);
});

it("keeps the login of an address out of the clone", async () => {
  app.git("config", "--global", `url.${origin()}.insteadOf`, "https://example.test/shop.git");
  await gitClone({ path: colleague(), url: "https://ann:secret@example.test/shop.git" });

  const url = app.git("-C", colleague(), "config", "remote.origin.url");
  expect(url).toBe("https://example.test/shop.git");
});

it.each([
  ["merge", mergeFetched, () => gitMergeAbort(aborted())],
  ["rebase", rebase, () => gitRebaseAbort(aborted())],
  [
    "cherry-pick",
    async () => app.git("cherry-pick", "origin/main"),
    () => gitMergeAbort(aborted()),
  ],
])("takes back a %s, and nothing that was changed beside it", async (_, start, abort) => {
  app.commit({ "b.txt": "b\n", "gone.txt": "x\n" });
  await push();
  const ours = await diverge();
  await gitFetch(remote());
  await expect(start()).rejects.toThrow();
  expect(await gitConflictedFiles(app)).toEqual(["é.txt"]);

  app.write({ "b.txt": "mine\n", "new.txt": "mine\n", "é.txt": "half\n" });
  app.git("add", "b.txt", "new.txt");
  app.git("rm", "--quiet", "gone.txt");
  await abort();

  expect(app.git("status", "--short", "--branch")).toBe(
    "## main\n M b.txt\n D gone.txt\n?? new.txt",
  );
  expect([app.git("rev-parse", "HEAD"), app.read("é.txt")]).toEqual([ours, "ours\n"]);
  expect(kept.read()).toEqual({ "é.txt": "half\n" });
});

it("takes back a merge in which one side has put a file in the place of a folder", async () => {
  app.commit({ "bin/run": "first\n" });
  app.git("branch", "theirs");
  app.git("rm", "--quiet", "-r", "bin");
  app.commit({ bin: "a file\n" });
  app.git("switch", "--quiet", "theirs");
  app.commit({ "bin/run": "theirs\n" });
  app.git("switch", "--quiet", "main");

  const merging = gitMerge({ path: app.path, branch: "theirs" });
  await expect(merging).rejects.toBeInstanceOf(GitConflictError);
  await gitMergeAbort(aborted());
  expect([app.git("status", "--short"), app.read("bin"), kept.read()]).toEqual([
    "",
    "a file\n",
    {},
  ]);
});

it("sees and takes back a merge in a linked working tree, too", async () => {
  const path = join(app.home, "linked");
  app.git("worktree", "add", "--quiet", "-b", "linked", path);
  writeFileSync(join(path, "é.txt"), "linked\n");
  app.git("-C", path, "commit", "--quiet", "--all", "-m", "Linked");
  app.commit({ "é.txt": "ours\n" });

  await expect(gitMerge({ path, branch: "main" })).rejects.toBeInstanceOf(GitConflictError);
  expect(isMergeInProgress({ path })).toBe(true);
  await gitMergeAbort({ path, keepFiles: kept.keep });
  expect(app.git("-C", path, "status", "--short", "--branch")).toBe("## linked");
});

it("takes the submodules along, also where a merge stops in conflicts", async () => {
  const { path } = app;
  const inner = (...args: string[]) => app.git("-C", "inner", ...args);
  app.git("clone", "--quiet", ".", "inner");
  const former = inner("rev-parse", "HEAD");
  const later = app.commit();
  app.git("switch", "--quiet", "--create", "theirs");
  inner("pull", "--quiet", "origin", "main");
  app.commit({ "é.txt": "theirs\n" });
  await gitCheckout({ path, ref: "main" });
  expect([inner("rev-parse", "HEAD"), app.git("status", "--short")]).toEqual([former, ""]);
  app.commit({ "é.txt": "ours\n" });

  await expect(gitMerge({ path, branch: "theirs" })).rejects.toBeInstanceOf(GitConflictError);
  await gitStageAll({ path });
  expect(app.git("ls-files", "--stage", "inner")).toContain(later);
  await gitMergeAbort({ path, keepFiles: kept.keep });
  expect([inner("rev-parse", "HEAD"), app.git("status", "--short")]).toEqual([former, ""]);

  // One whose new commit is staged belongs to the merge.
  app.git("switch", "--quiet", "--create", "others", "HEAD~1");
  app.commit({ "é.txt": "others\n" });
  app.git("switch", "--quiet", "main");
  inner("checkout", "--quiet", later);
  app.git("add", "inner");
  await expect(gitMerge({ path, branch: "others" })).rejects.toBeInstanceOf(GitConflictError);
  expect(inner("rev-parse", "HEAD")).toBe(later);
});

it("resolves the conflict of a file that both sides have renamed, once no markers are left", async () => {
  const { path } = app;
  const lines = (last: string) => `${"line\n".repeat(9)}${last}\n`;
  app.commit({ "moved.txt": "moved\n", "edited.txt": lines("") });
  app.git("branch", "theirs");
  for (const side of ["theirs", "main"]) {
    app.git("switch", "--quiet", side);
    for (const name of ["moved", "edited"]) app.git("mv", `${name}.txt`, `${name}-${side}.txt`);
    app.commit({ [`edited-${side}.txt`]: lines(side) });
  }
  await expect(gitMerge({ path, branch: "theirs" })).rejects.toBeInstanceOf(GitConflictError);
  const edited = ["edited-main.txt", "edited-theirs.txt"];
  for (const filepath of edited) {
    await expect(assertNoConflicts(path)).rejects.toThrow(`${filepath} still has conflict markers`);
    app.write({ [filepath]: lines("both") });
  }
  await gitStagePaths({ path, filepaths: await assertNoConflicts(path) });
  expect(await gitConflictedFiles({ path })).toEqual([]);
});

it("fetches a project also where the server of a submodule is gone", async () => {
  const allowed = ["-c", "protocol.file.allow=always"];
  app.git(...allowed, "submodule", "--quiet", "add", origin(), "inner");
  app.commit({ "é.txt": "second\n" });
  await push();
  await gitClone({ path: colleague(), url: origin() });
  app.git("-C", colleague(), "update-index", "--cacheinfo", `160000,${"1".repeat(40)},inner`);
  app.git(
    "-C",
    colleague(),
    "-c",
    "user.name=A",
    "-c",
    "user.email=a@b.c",
    "commit",
    "-qm",
    "Theirs",
  );
  await push("main", colleague());
  app.git("-C", "inner", "config", "remote.origin.url", join(app.home, "gone"));
  await gitFetch(remote());
  expect(app.git("log", "-1", "--format=%s", "origin/main")).toBe("Theirs");
});

it("does not take back a submodule's new commit that only the project has pulled", async () => {
  const { path } = app;
  const inner = (...args: string[]) => app.git("-C", "inner", ...args);
  let time = 1_700_000_000;
  const later = () => vi.stubEnv("GIT_COMMITTER_DATE", `${(time += 60)} +0000`);
  const listStaged = async () => {
    await gitStageAll({ path });
    return app.git("diff", "--cached", "--name-only");
  };
  later();
  app.git("clone", "--quiet", ".", "inner");
  app.commit({ "é.txt": "second\n" });
  app.git("switch", "--quiet", "--create", "theirs");
  inner("pull", "--quiet", "origin", "main");
  const bump = app.commit({ "é.txt": "theirs\n" });
  app.git("switch", "--quiet", "main");
  inner("reset", "--quiet", "--hard", "HEAD~1");

  later();
  app.git("merge", "--quiet", "theirs");
  expect([app.git("status", "--short"), await listUncommittedPaths({ path })]).toEqual([
    "M inner",
    [],
  ]);
  expect([await listStaged(), await gitListLeftBehind(path)]).toEqual(["", []]);

  // What is changed there keeps it from following, and outlasts a merge that is aborted.
  app.write({ "inner/é.txt": "mine\n" });
  app.git("reset", "--quiet", "--hard", "HEAD~1");
  app.commit({ "é.txt": "ours\n" });
  later();
  await expect(gitMerge({ path, branch: "theirs" })).rejects.toBeInstanceOf(GitConflictError);
  await listStaged();
  expect(app.git("ls-files", "--stage", "inner")).toContain(app.git("rev-parse", `${bump}:inner`));
  await gitMergeAbort(aborted());
  expect([app.read("inner/é.txt"), kept.read()]).toEqual(["mine\n", {}]);
  inner("checkout", "--quiet", "é.txt");

  // It follows the next step that is taken here.
  app.git("checkout", "--quiet", "theirs");
  later();
  await gitCheckout({ path, ref: bump });
  expect(app.git("status", "--short")).toBe("");
  // Whoever moves it himself, or commits its commit anew, means it.
  inner("checkout", "--quiet", "HEAD~1");
  expect(await listStaged()).toBe("inner");
  inner("checkout", "--quiet", "-");
  later();
  app.git("reset", "--quiet", "HEAD~1");
  expect(await listStaged()).toMatch(/^inner$/m);
});

it("refuses to replace ignored files by those of a colleague", async () => {
  await diverge();
  writeFileSync(join(colleague(), "data.json"), "[1]");
  await gitService.stageAllAndCommit({ path: colleague(), message: "Data" });
  await push("main", colleague());
  app.commit({ ".gitignore": "data.json\n" });
  app.write({ "data.json": "[2]" });
  await gitFetch(remote());
  await expect(mergeFetched()).rejects.toThrow("git ignores here: data.json");
  await expect(rebase()).rejects.toThrow("ignores here: data.json");
  expect(app.read("data.json")).toBe("[2]");
});

it("does not touch any file when a merge would replace uncommitted changes", async () => {
  const { path } = app;
  await diverge();
  app.git("config", "--global", "merge.autoStash", "true");
  await gitFetch(remote());
  for (const file of ["é.txt", "theirs.txt"]) {
    app.write({ [file]: "mine\n" });
    const { mtimeMs, ino } = statSync(join(path, file));
    await expect(mergeFetched()).rejects.toThrow(`changes in ${file} would be overwritten`);
    expect(statSync(join(path, file))).toMatchObject({ mtimeMs, ino });
    rmSync(join(path, file));
    app.git("checkout", "--", ".");
  }
});

it("leaves what is staged in a pull, and refuses one that could not", async () => {
  const { path } = app;
  app.commit({ "b.txt": "b\n", "gone.txt": "x\n" });
  await push();
  await diverge();
  await gitFetch(remote());
  app.write({ "b.txt": "staged\n", "new.txt": "new\n", "later.txt": "later\n" });
  app.git("add", "b.txt", "new.txt");
  app.git("add", "--intent-to-add", "later.txt");
  app.git("rm", "--quiet", "--cached", "gone.txt");
  app.write({ "b.txt": "half done\n" });
  const readState = () => [app.git("status", "--porcelain"), app.git("diff", "--cached")];
  const state = readState();

  await expect(mergeFetched()).rejects.toThrow("only a part of your changes in b.txt");
  expect(readState()).toEqual(state);
  // Without the conflict.
  app.git("update-ref", "refs/heads/main", "HEAD~1");
  app.git("checkout", "HEAD", "--", "é.txt");
  await mergeFetched();
  expect(app.git("rev-parse", "HEAD")).toBe(app.git("rev-parse", "origin/main"));
  expect(readState()).toEqual(state);
  await gitMerge({ path, branch: "origin/main" });
  expect(readState()).toEqual(state);
});
