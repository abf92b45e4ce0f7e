import { randomUUID } from "node:crypto";
import { appendFileSync, cpSync, existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeAll, describe, expect, onTestFinished, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { githubContracts } from "#bridge/contracts/github.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { versionContracts } from "#bridge/contracts/version.ts";
import { distributedMachineEvents } from "#bridge/contracts/distributed-machine.ts";
import type { GitHubOp } from "#bridge/shared/machines/github-ops.ts";
import { loadApp } from "#host/apps/app-records.ts";
import { appOperationCoordinator, claimsOfUnknownWork } from "#host/apps/operation-coordinator.ts";
import { beginStream } from "#host/chat/turns/running-streams.ts";
import { ownAuthor } from "#host/git/commit-author.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { addRunnableApp } from "#host/runner/test-support/test-run.ts";
import { commit, openPreview } from "#host/versions/test-support/test-preview.ts";
import { startTestHost, type TestApp } from "#testing/host.ts";
import { CloudSandboxService } from "#testing/services/cloud-sandbox.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { GitHubService, gitHubUser } from "#testing/services/github.ts";
import { hang } from "#testing/services/server.ts";
import { openGitHubOps } from "../test-support/test-ops.ts";

const gitHub = new GitHubService();
serveForTests(new CloudSandboxService());
const server = serveForTests(gitHub);
const host = startTestHost();

beforeAll(() => writeSettings({ githubAccessToken: { value: gitHubUser.token } }));
afterEach(() => {
  gitHub.isTokenRevoked = false;
  server.reset();
  vi.unstubAllEnvs();
  vi.useRealTimers();
});

const sync: GitHubOp = { type: "push", mode: "normal" };
const pushed = { type: "idle", banner: { kind: "success", completedOperation: "push" } };
const failed = (text: string) => ({
  type: "idle",
  banner: { kind: "error", message: expect.stringContaining(text) },
});
const asked = { type: "idle", banner: { kind: "info", code: "NEEDS_REVIEW" } };
const describePush = ({ id: appId }: TestApp) =>
  host.window.request(githubContracts.describePush, { appId });
const create = (repo: string, branch?: string): GitHubOp => ({
  type: "connect-repo",
  mode: "create",
  org: "",
  repo,
  ...(branch && { branch }),
  thenAutoPush: true,
});

/** One that the application has made, as whose author each commit counts. */
function addOwnApp(...options: Parameters<typeof host.addApp>) {
  const app = host.addApp(...options);
  appendFileSync(join(app.folder, ".git/config"), `[user]\n\tname = ${ownAuthor}\n`);
  app.git("commit", "--quiet", "--amend", "--reset-author", "--no-edit");
  return app;
}

/** As linking leaves it, without the dozens of git processes that linking takes. */
async function linkedApp() {
  const link = { githubOrg: gitHubUser.login, githubRepo: randomUUID(), githubBranch: "main" };
  const app = addOwnApp({ "a.txt": "base\n" }, link);
  const remote = gitHub.repo(link.githubRepo);
  cpSync(join(app.folder, ".git"), remote.folder, { recursive: true });
  appendFileSync(join(remote.folder, "config"), "[core]\nbare = true\n[receive]\nautogc = false\n");
  return { app, remote, ops: await openGitHubOps(host.window, app.id) };
}

/** Both sides have changed the same line. */
async function divergedApp(ours: Record<string, string> = {}, theirs: Record<string, string> = {}) {
  const { app, ops, remote } = await linkedApp();
  remote.commit({ "a.txt": "theirs\n", ...theirs });
  const head = commit(app, { "a.txt": "ours\n", ...ours });
  const resolveWith = (files: Record<string, string>) =>
    ops.resolveInChat(host.addChat(app.id), () => app.write(files));
  return { app, ops, remote, head, resolveWith };
}

describe("linking", () => {
  test("a new repository is private and gets the uncommitted work, and no file holds the token", async () => {
    const app = addOwnApp();
    // Left by a repository that the app was linked to before.
    app.git("update-ref", "refs/remotes/origin/trunk", "HEAD");
    app.write({ "draft.txt": "draft" });
    const ops = await openGitHubOps(host.window, app.id);

    expect(await ops.run(create("My Cool App", "trunk"))).toMatchObject(pushed);
    expect(loadApp(app.id)).toMatchObject({
      githubOrg: "ann",
      githubRepo: "my-cool-app",
      githubBranch: "trunk",
    });
    expect(gitHub.repo("my-cool-app").git("show", "trunk:draft.txt")).toBe("draft");
    expect(server.requests.find(({ method }) => method === "POST")?.body).toContain(
      '"private":true',
    );
    expect(readFileSync(join(app.folder, ".git/config"), "utf8")).not.toMatch(/gho_|Authorization/);

    expect(await ops.run({ type: "disconnect" })).toEqual({ type: "idle", banner: null });
    expect(await ops.run(sync)).toMatchObject(failed("App is not linked to a GitHub repo."));
  });

  test("a repository of the user's own publishes only what he was shown, and stays as it is", async () => {
    const app = host.addApp({ "a.txt": "a\n", "server.key": "secret" });
    app.git("remote", "add", "origin", "git@gitlab.test:ann/shop.git");
    app.git("config", "log.showSignature", "true");
    app.write({ "a.txt": "half\n", "notes.txt": "private" });
    app.git("add", "a.txt");
    app.write({ "a.txt": "half done\n" });
    const readState = () => [
      app.git("config", "--list", "--local"),
      app.git("status", "--porcelain"),
      app.git("diff", "--cached"),
    ];
    const state = readState();
    const ops = await openGitHubOps(host.window, app.id);

    expect(await ops.run(create("shop"))).toMatchObject({
      ...asked,
      banner: {
        message: expect.stringContaining("goes to git@gitlab.test:ann/shop.git, your remote"),
      },
    });
    const remote = gitHub.repo("shop");
    expect(remote.git("for-each-ref")).toBe("");
    const { commit: seen, files } = await describePush(app);
    expect(files).toEqual([
      { path: "server.key", hasSecrets: true, isDeleted: false },
      { path: "a.txt", hasSecrets: false, isDeleted: false },
    ]);
    expect(await ops.run({ ...sync, seen })).toMatchObject(pushed);
    expect(remote.git("show", "main:a.txt")).toBe("a");
    expect(readState()).toEqual(state);

    const appId = app.id;
    const versions = { appId, ref: "origin/main" };
    expect(await host.window.request(versionContracts.listVersions, versions)).toHaveLength(1);
    expect(await host.window.request(githubContracts.listRemoteBranches, { appId })).toEqual([
      "main",
    ]);
    app.git("commit", "--quiet", "--message", "Half", "a.txt");
    expect(await ops.run({ ...sync, seen })).toMatchObject(asked);
  });

  test("an existing repository is joined on its branch, unless the histories are unrelated", async () => {
    const remote = await gitHub.addRepo("existing", { branch: "master" });
    remote.commit({ "theirs.txt": "theirs" });
    const app = addOwnApp();
    app.git("branch", "master");
    const ops = await openGitHubOps(host.window, app.id);
    const connect = (repo: string) =>
      ops.run({
        type: "connect-repo",
        mode: "existing",
        owner: "ann",
        repo,
        branch: "master",
        thenAutoPush: true,
      });

    expect(await connect("missing")).toMatchObject(failed("Repository not found or access denied"));
    expect(await connect("existing")).toMatchObject(
      failed(
        "successfully. The follow-up operation failed: This app and the branch on GitHub have no history in common",
      ),
    );
    await ops.run({ type: "switch", branch: "main" });
    await ops.run({ type: "delete-branch", branch: "master" });
    expect(await connect("existing")).toMatchObject({
      banner: { ...pushed.banner, message: expect.stringContaining('are on the branch "main"') },
    });
    expect(existsSync(join(app.folder, "theirs.txt"))).toBe(true);
  });

  test("a refusal leaves the app unlinked", async () => {
    const app = host.addApp();
    const ops = await openGitHubOps(host.window, app.id);
    expect(await ops.run(create("dashed", "-D"))).toMatchObject(failed("Invalid git reference"));
    expect(server.requests).toEqual([]);

    const errors = ["E1", { message: "E2" }, { field: "name", code: "invalid" }, { code: "x" }];
    server.script(/POST .*repos/, () => Response.json({ message: "M", errors }, { status: 422 }));
    expect(await ops.run(create("refused"))).toMatchObject(
      failed("M: E1, E2, name: invalid, field: x"),
    );
    expect(loadApp(app.id).githubRepo).toBeNull();
  });

  test("an app without commits is linked, and told that there is nothing to push", async () => {
    const app = host.addApp({});
    app.git("update-ref", "-d", "HEAD");
    app.git("symbolic-ref", "HEAD", "refs/heads/master");
    const ops = await openGitHubOps(host.window, app.id);
    expect(await ops.run(create("empty"))).toMatchObject(failed("the branch has no commits"));

    // By the next sync, somebody has begun there. None of his files may count as deleted.
    gitHub.repo("empty").commit({ "README.md": "theirs" });
    app.write({ "README.md": "ours" });
    expect(await ops.run(sync)).toMatchObject(failed("changes in README.md would be overwritten"));
    rmSync(join(app.folder, "README.md"));
    expect(await ops.run(sync)).toMatchObject(pushed);
    expect([app.git("status", "--porcelain"), app.git("ls-files")]).toEqual(["", "README.md"]);
  });

  test("an app without commits begins with those of the repository that it joins", async () => {
    const repo = randomUUID();
    (await gitHub.addRepo(repo)).commit({ "README.md": "theirs" });
    const app = host.addApp({});
    app.git("update-ref", "-d", "HEAD");
    app.write({ "notes.txt": "ours" });
    const connect = { type: "connect-repo", mode: "existing", repo, branch: "main" } as const;
    const ops = await openGitHubOps(host.window, app.id);
    await ops.run({ ...connect, owner: gitHubUser.login, thenAutoPush: false });
    expect([app.git("status", "--porcelain"), app.git("ls-files")]).toEqual([
      "?? notes.txt",
      "README.md",
    ]);
  });
});

test("a file for secrets is published only by a user who knows of it", async () => {
  const { app, remote, ops } = await linkedApp();
  commit(app, { "web/.env": "KEY=1" });
  rmSync(join(app.folder, "web/.env"));
  commit(app, { "a.txt": "ours" });
  expect(await ops.run(sync)).toMatchObject(asked);
  expect(remote.git("log", "--format=%s", "main")).not.toContain("\n");
  const { commit: seen, files } = await describePush(app);
  expect(files).toEqual([
    { path: "web/.env", hasSecrets: true, isDeleted: false },
    { path: "a.txt", hasSecrets: false, isDeleted: false },
  ]);
  expect(await ops.run({ ...sync, seen })).toMatchObject(pushed);
  commit(app, { "web/.env": "KEY=2" });
  expect(await ops.run(sync)).toMatchObject(pushed);
  commit(app, { "a.txt": "-----BEGIN PRIVATE KEY-----" });
  expect(await ops.run(sync)).toMatchObject(asked);
  const { commit: known } = await describePush(app);
  expect(await ops.run({ ...sync, seen: known })).toMatchObject(pushed);
  const publicKey = "pk_live_51H8xAbCdEfGhIjKlMnOp";
  const noKeys = [
    "task-or-project-selector",
    "sk-proj-your-openai-key-here",
    `sk_live_${"x".repeat(24)}`,
  ];
  commit(app, { "b.ts": [publicKey, ...noKeys].join("\n") });
  expect(await ops.run(sync)).toMatchObject(pushed);
  commit(app, { "b.ts": `const stripe = "${["sk", "live", "51H8xAbCdEfGhIjKlMnOp"].join("_")}";` });
  expect(await ops.run(sync)).toMatchObject(asked);
});

test("a deleted document is published only by a user who knows of it", async () => {
  const { app, ops } = await linkedApp();
  commit(app, { "public/team.csv": "Ann", "public/customers.csv": "Bob", "old.tsx": "" });
  commit(app, { "prices.csv": "Oak, 80" });
  app.git("mv", "prices.csv", "costs.csv");
  app.git("rm", "--quiet", "public/customers.csv", "old.tsx");
  app.git("mv", "public/team.csv", "team.csv");
  commit(app, { "a.txt": "ours" });
  expect(await ops.run(sync)).toMatchObject(asked);
  const { commit: seen, files } = await describePush(app);
  expect(files.filter(({ isDeleted }) => isDeleted).map(({ path }) => path)).toEqual([
    "public/customers.csv",
  ]);
  expect(await ops.run({ ...sync, seen })).toMatchObject(pushed);
  commit(app, { "a.txt": "more" });
  expect(await ops.run(sync)).toMatchObject(pushed);
});

test("large files go to another server than GitHub only when the user has seen which", async () => {
  const { app, ops } = await linkedApp();
  const own = `${server.url}/github/git/ann/${String(loadApp(app.id).githubRepo)}.git`;
  commit(app, { ".lfsconfig": `[lfs]\n\turl = ${own}/info/lfs\n` });
  expect(await ops.run(sync)).toMatchObject(pushed);

  const other = "https://files.example/lfs";
  commit(app, { ".lfsconfig": `[lfs]\n\turl = ${other}\n` });
  expect(await ops.run(sync)).toMatchObject(asked);
  const { commit: seen, fileServers } = await describePush(app);
  expect(fileServers).toEqual([other]);
  expect(await ops.run({ ...sync, seen })).toMatchObject(pushed);

  app.write({ ".lfsconfig": "" });
  app.git("add", ".lfsconfig");
  app.git("config", "lfs.pushurl", other);
  commit(app, { "a.txt": "more" });
  expect(await ops.run(sync)).toMatchObject(asked);
});

test("a push tells which submodules hold changes that it can't send", async () => {
  const { app, ops } = await linkedApp();
  app.git("clone", "--quiet", ".", "theme");
  const head = app.git("rev-parse", "HEAD");
  for (const folder of ["theme", "icons"])
    app.git("update-index", "--add", "--cacheinfo", `160000,${head},${folder}`);
  app.git("commit", "--quiet", "--message", "Add submodules");
  expect(await ops.run(sync)).toMatchObject({
    banner: { message: "Successfully pushed to GitHub!" },
  });

  // "icons" was never fetched, so git takes it for unchanged.
  app.write({ "theme/new.css": "new", "icons/new.svg": "<svg/>" });
  const notes = ["icons", "theme"].map(
    (folder) => `The changes in ${folder} are not there: it is a git repository of its own.`,
  );
  expect(await ops.run(sync)).toMatchObject({
    banner: { message: `Successfully pushed to GitHub! ${notes.join(" ")}` },
  });

  // What is committed there is on this machine alone until it is pushed from there.
  const inTheme = ["-C", "theme", "-c", "user.name=Ada", "-c", "user.email=ada@example.com"];
  app.git(...inTheme, "add", "new.css");
  app.git(...inTheme, "commit", "--quiet", "--message", "Blue");
  app.git("commit", "--quiet", "--message", "Take the new theme", "theme");
  expect(await ops.run(sync)).toMatchObject({
    banner: { message: `Successfully pushed to GitHub! ${notes.join(" ")}` },
  });
});

test("what was amended by hand, or built on a clone, is published only when it was seen", async () => {
  const { app, ops } = await linkedApp();
  commit(app, { "a.txt": "ours" });
  app.write({ "notes.txt": "private" });
  app.git("add", "notes.txt");
  app.git("-c", "user.name=Ann", "commit", "--quiet", "--amend", "--no-edit");
  expect(await ops.run(sync)).toMatchObject(asked);
  const { commit: seen } = await describePush(app);
  expect(await ops.run({ ...sync, seen })).toMatchObject(pushed);

  commit(app, { "a.txt": "more" });
  expect(await ops.run(sync)).toMatchObject(pushed);
  app.git("symbolic-ref", "refs/remotes/origin/HEAD", "refs/remotes/origin/main");
  commit(app, { "a.txt": "most" });
  expect(await ops.run(sync)).toMatchObject(asked);
});

describe("a conflict", () => {
  test("is resolved in a chat once no marker is left, and the sync goes on", async () => {
    const heading = "License\n=======\n";
    const { ops, remote, resolveWith } = await divergedApp(
      { "b.md": `${heading}ours\n` },
      { "b.md": `${heading}theirs\n` },
    );
    expect(await ops.run(sync)).toMatchObject({ files: ["a.txt", "b.md"], origin: sync });

    const halfDone = await resolveWith({
      "a.txt": "ours\n=======\ntheirs\n",
      "b.md": `${heading}both\n`,
    });
    expect(halfDone).toEqual({ type: "conflicted", files: ["a.txt"], origin: sync, banner: null });
    expect(await resolveWith({ "a.txt": "both\n" })).toMatchObject({ resolution: "ready-to-sync" });
    expect(await ops.request({ type: "push", mode: "force" })).toMatchObject({
      reason: "blocked-by-conflicts",
    });
    expect(await ops.run(sync)).toMatchObject(pushed);
    expect(remote.git("show", "main:a.txt")).toBe("both");
  });

  test("in a binary file is never taken for resolved, and can be cancelled", async () => {
    const { app, ops, head, resolveWith } = await divergedApp(
      { "logo.png": "\0ours" },
      { "logo.png": "\0theirs" },
    );
    await ops.run(sync);
    expect(await resolveWith({ "a.txt": "both\n" })).toMatchObject({ files: ["logo.png"] });
    expect(await ops.run({ type: "merge-abort" })).toMatchObject({
      banner: { message: expect.stringMatching(/^Sync cancelled\. Changes in a.txt/) },
    });
    expect([app.git("rev-parse", "HEAD"), app.git("status", "--porcelain")]).toEqual([head, ""]);
  });

  test.each([["changed\n"], [null]])(
    "over a file that one side has deleted is resolved with %j",
    async (content) => {
      const { app, remote, ops } = await linkedApp();
      remote.commit({ "a.txt": "theirs\n" });
      const file = join(app.folder, "a.txt");
      rmSync(file);
      commit(app, { "b.txt": "ours" });
      await ops.run(sync);
      const resolve = (turn: () => void) => ops.resolveInChat(host.addChat(app.id), turn);
      expect(await resolve(() => {})).toMatchObject({ files: ["a.txt"] });
      await resolve(() => (content === null ? rmSync(file) : writeFileSync(file, content)));
      expect(await ops.run(sync)).toMatchObject(pushed);
      expect(remote.git("ls-tree", "--name-only", "main").includes("a.txt")).toBe(content !== null);
    },
  );

  test("is none where only names have changed on both sides", async () => {
    const { app, remote, ops } = await linkedApp();
    app.git("mv", "a.txt", "theirs.txt");
    app.git("commit", "--quiet", "--message=Theirs");
    app.git("push", "--quiet", remote.folder, "HEAD:main");
    app.git("reset", "--quiet", "--hard", "HEAD^");
    app.git("mv", "a.txt", "ours.txt");
    app.git("commit", "--quiet", "--message=Ours");
    expect(await ops.run(sync)).toMatchObject(pushed);
    expect(remote.git("ls-tree", "--name-only", "main")).toBe("ours.txt\ntheirs.txt");
  });

  test("of a rebase is continued and pushed as a straight history", async () => {
    const { ops, remote, resolveWith } = await divergedApp({ "b.txt": "b\n" });
    await ops.run({ type: "rebase" });
    await ops.reaches({ type: "conflicted", origin: { type: "rebase" } });
    await resolveWith({ "a.txt": "both\n", "b.txt": "adapted\n" });
    expect(await ops.run({ type: "rebase-continue" })).toMatchObject(pushed);
    expect(remote.git("rev-list", "--merges", "main")).toBe("");
    expect(remote.git("show", "main:b.txt")).toBe("adapted");
  });

  test("of a rebase that was finished in a terminal can't be cancelled any more", async () => {
    const { app, ops } = await divergedApp();
    await ops.run({ type: "rebase" });
    await ops.reaches({ type: "conflicted" });
    app.write({ "a.txt": "both\n" });
    app.git("add", ".");
    app.git("-c", "core.editor=true", "rebase", "--continue");
    app.write({ "a.txt": "newer\n" });
    app.git("add", ".");
    expect(await ops.run({ type: "rebase-abort" })).toMatchObject(failed("The rebase is over"));
    expect(app.git("diff", "--cached")).toContain("+newer");
  });

  test.each(["our", "another"])(
    "that was resolved in %s editor is concluded by the next sync, but not halfway",
    async (editor) => {
      const { app, ops, remote } = await divergedApp();
      const input = { appId: app.id, filePath: "a.txt" };
      const save = async (content: string) => {
        if (editor === "another") app.write({ "a.txt": content });
        else await host.window.request(appContracts.editAppFile, { ...input, content });
        await ops.send({ type: "RECONCILE_REQUESTED" });
      };
      await ops.run(sync);
      await save("ours\n=======\ntheirs\n");
      expect(app.git("status", "--porcelain")).toBe("UU a.txt");
      expect(await ops.request(sync)).toMatchObject({ reason: "blocked-by-conflicts" });
      await save("by hand\n");
      await ops.reaches({ resolution: "ready-to-sync" });
      expect(await ops.run(sync)).toMatchObject(pushed);
      expect(remote.git("show", "main:a.txt")).toBe("by hand");
    },
  );

  test("blocks a switch until the user confirms the abort; a forced push then replaces the remote", async () => {
    const { app, ops, remote, head } = await divergedApp();
    app.git("branch", "other");
    await ops.run({ type: "pull" });
    const switchAway = () => ops.run({ type: "switch", branch: "other" });
    expect(await switchAway()).toMatchObject({ type: "switch-blocked", blockingOp: "merge" });
    await ops.send({ type: "BLOCKED_DISMISSED" });
    await ops.reaches({ type: "conflicted", files: ["a.txt"], origin: { type: "pull" } });

    await switchAway();
    await ops.send({ type: "ABORT_AND_SWITCH_CONFIRMED", operationId: "abort" });
    await ops.reaches({ type: "idle", banner: { message: "Switched to branch 'other'" } });
    await ops.run({ type: "switch", branch: "main" });

    const { replaced } = await describePush(app);
    remote.commit({ "b.txt": "pushed since" });
    const force: GitHubOp = { type: "push", mode: "force", replaces: replaced.head };
    expect(await ops.run(force)).toMatchObject(failed("has commits that this app does not have"));
    const { replaced: seen } = await describePush(app);
    expect(seen.commits).toHaveLength(2);
    expect(await ops.run({ ...force, replaces: seen.head })).toMatchObject({
      banner: { message: expect.stringContaining("to GitHub! What was on GitHub is kept on") },
    });
    expect(remote.git("rev-parse", "main")).toBe(head);
    expect(app.git("rev-parse", `preview-${seen.head.slice(0, 7)}`)).toBe(seen.head);
  });

  test("is not left locked by a lost claim, a deleted chat or a failed check", async () => {
    const { app, ops } = await divergedApp();
    await ops.run({ type: "pull" });
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    await ops.send({ type: "RESOLVE_WITH_AI_STARTED", claimId: "lost" });
    expect(await ops.send({ type: "RESOLVE_WITH_AI_STARTED", claimId: "second" })).toMatchObject({
      kind: "ignored",
    });
    await vi.advanceTimersByTimeAsync(30_000);
    vi.useRealTimers();
    expect(ops.snapshot.conflictResolutionClaimed).toBe(false);

    const chatId = host.addChat(app.id);
    await ops.send({ type: "RESOLVE_WITH_AI_STARTED", claimId: "c" });
    await ops.send({ type: "CONFLICT_RESOLUTION_STARTED", claimId: "c", chatId });
    app.write({ "a.txt": "both\n", ".git/index.lock": "" });
    await host.window.request(chatContracts.deleteChat, chatId);
    await ops.reaches({
      resolution: "verification-failed",
      verificationError: expect.stringContaining("Another git process"),
    });
    rmSync(join(app.folder, ".git/index.lock"));
    await ops.send({ type: "RETRY_CONFLICT_VERIFICATION" });
    await ops.reaches({ type: "idle", banner: { message: "Merge conflicts resolved." } });
    expect(app.git("log", "-1", "--format=%an: %B")).toMatch(
      /^Velkrin Studio: Merge remote-tracking branch[^#]*$/,
    );
  });
});

test("a rebase that stops at each commit is continued with what was changed there", async () => {
  const { app, ops } = await linkedApp();
  for (const name of ["b", "c"]) commit(app, { [`${name}.txt`]: "old" });
  app.git("-c", "sequence.editor=sed -i.bak s/^pick/edit/", "rebase", "--interactive", "HEAD~2");
  const proceed = () => ops.run({ type: "rebase-continue" });
  await ops.send({ type: "RECONCILE_REQUESTED" });
  await ops.reaches({ type: "rebase-paused" });

  app.write({ "b.txt": "new" });
  expect(await proceed()).toMatchObject({
    type: "rebase-paused",
    banner: { message: expect.stringContaining("has stopped again") },
  });
  expect(app.git("show", "HEAD:b.txt")).toBe("new");
  const { head: replaces } = (await describePush(app)).replaced;
  expect(await ops.run({ type: "push", mode: "lease", replaces })).toMatchObject({
    type: "rebase-paused",
    banner: { kind: "success" },
  });
  expect(await proceed()).toMatchObject({ type: "idle", banner: { kind: "success" } });
  expect(app.git("status", "--short", "--branch")).toMatch(/^## main[^\n]*$/);
});

test("a sync is of the branch that is checked out, and never of a previewed version", async () => {
  const { app, ops, remote } = await linkedApp();
  const first = app.git("rev-parse", "HEAD");
  remote.commit({ "theirs.txt": "theirs" });
  app.git("checkout", "--quiet", "--detach");
  for (const op of [sync, { type: "pull" }, { type: "merge", branch: "main" }] as const)
    expect(await ops.run(op)).toMatchObject(failed("not on a branch"));

  app.git("checkout", "--quiet", "-b", "other");
  expect(await ops.run(sync)).toMatchObject(pushed);
  expect([app.git("rev-parse", "HEAD"), remote.git("rev-parse", "other")]).toEqual([first, first]);
  expect(loadApp(app.id).githubBranch).toBe("other");
});

test("a merged branch has what a colleague has pushed by now, or the user learns what is missing", async () => {
  const { app, ops, remote } = await linkedApp();
  remote.git("branch", "offer");
  await ops.run({ type: "fetch" });
  const push = (file: string) => {
    remote.git("symbolic-ref", "HEAD", "refs/heads/offer");
    remote.commit({ [file]: "" });
  };
  const merge = async () => (await ops.run({ type: "merge", branch: "offer" })).banner?.message;
  const files = () => app.git("ls-tree", "--name-only", "HEAD");

  push("first.txt");
  expect([await merge(), files()]).toEqual(["Merged 'offer'", "a.txt\nfirst.txt"]);
  // A copy that is behind, and then one with a commit of its own.
  app.git("branch", "offer", "HEAD~1");
  push("second.txt");
  expect([await merge(), files()]).toEqual(["Merged 'offer'", "a.txt\nfirst.txt\nsecond.txt"]);
  app.git("checkout", "--quiet", "offer");
  commit(app, { "ours.txt": "" });
  app.git("checkout", "--quiet", "main");
  expect(await merge()).toBe("Merged 'offer'");
  push("third.txt");
  expect(await merge()).toContain("GitHub has other commits on that branch");

  gitHub.isTokenRevoked = true;
  expect(await merge()).toContain("GitHub could not be reached");
  gitHub.isTokenRevoked = false;
  app.git("branch", "--delete", "--force", "offer");
  remote.git("symbolic-ref", "HEAD", "refs/heads/main");
  remote.git("branch", "--delete", "--force", "offer");
  expect(await merge()).toContain("is gone");
});

test("a tag is not taken for the branch whose name it has", async () => {
  const { app, ops, remote } = await linkedApp();
  const first = app.git("rev-parse", "HEAD");
  remote.commit({ "merged.txt": "" });
  const merged = remote.git("rev-parse", "main");
  const tree = remote.git("rev-parse", "main^{tree}");
  const author = ["-c", "user.name=Bob", "-c", "user.email=bob@example.com"];
  const proposal = remote.git(...author, "commit-tree", "-p", first, "-m", "Proposal", tree);
  remote.git("branch", "proposal", proposal);
  remote.git("tag", "origin/main", proposal);
  app.git("tag", "proposal", first);

  expect(await ops.run(sync)).toMatchObject(pushed);
  expect([app.git("rev-parse", "HEAD"), remote.git("rev-parse", "main")]).toEqual([merged, merged]);
  await ops.run({ type: "merge", branch: "proposal" });
  expect(app.git("log", "--format=%s", "HEAD")).toContain("Proposal");
});

test("each failure of a sync is explained, and leaves both repositories as they were", async () => {
  const { app, ops, remote } = await linkedApp();
  const remoteHead = remote.git("rev-parse", "main");
  const head = commit(app, { "a.txt": "ours\n" });

  gitHub.isTokenRevoked = true;
  expect(await ops.run(sync)).toMatchObject(failed("no longer accepts your sign-in"));
  gitHub.isTokenRevoked = false;

  const hook = join(app.folder, ".git/hooks/pre-push");
  const words = `#!/bin/sh\nseq 500\nenv | grep Basic\necho "$PWD/a.txt: 2 tests fail, see https://ci.test/1"\nexit 1\n`;
  writeFileSync(hook, words, { mode: 0o755 });
  const refused = await ops.run(sync);
  expect(refused).toMatchObject(failed("\na.txt: 2 tests fail, see https://ci.test/1"));
  expect(refused.banner?.message).toMatch(
    /^The pre-push hook of this project has refused the push/,
  );
  expect(refused.banner?.message).toContain("Authorization: Basic [redacted]");
  rmSync(hook);

  writeFileSync(join(remote.folder, "hooks/pre-receive"), "#!/bin/sh\nexit 1\n", { mode: 0o755 });
  expect(await ops.run(sync)).toMatchObject(failed("GitHub rejected the push"));

  vi.stubEnv("GIT_HTTP_LOW_SPEED_TIME", "1");
  server.script(/info\/refs/, hang);
  expect(await ops.run(sync)).toMatchObject(failed("did not respond in time"));

  expect([app.git("rev-parse", "HEAD"), remote.git("rev-parse", "main")]).toEqual([
    head,
    remoteHead,
  ]);
});

test("of two windows the first one acts and is told of the failure; a deletion waits for it", async () => {
  const { app, ops } = await linkedApp();
  const asking = host.openWindow();
  const first = await openGitHubOps(asking, app.id);
  const reply = Promise.withResolvers<Response>();
  server.script(/info\/refs/, () => reply.promise);
  const toastsBefore = host.window.received("toast:error").length;

  await first.request(sync);
  expect(await ops.request({ type: "pull" })).toMatchObject({ reason: "op-in-flight" });
  await vi.waitUntil(() => server.requests.at(-1)?.path.includes("info/refs"));
  const deletion = host.window.request(appContracts.deleteApp, { appId: app.id });
  await vi.waitFor(() => expect(ops.request(sync)).rejects.toThrow("The app is being deleted"));
  expect(existsSync(app.folder)).toBe(true);
  reply.resolve(new Response(null, { status: 404 }));
  await deletion;

  expect(asking.received("toast:error")).toEqual([
    { message: expect.stringContaining("was not found") },
  ]);
  expect(host.window.received("toast:error")).toHaveLength(toastsBefore);
  expect(asking.received(distributedMachineEvents.disposed.channel)).toHaveLength(1);
});

test("a switch is refused at once while an answer runs a command", async () => {
  const { app, ops } = await linkedApp();
  const answer = beginStream(host.addChat(app.id));
  answer.startedInAppId = app.id;
  const { promise: command, resolve: endCommand } = Promise.withResolvers<void>();
  const claims = { appId: app.id, operation: "command", resources: claimsOfUnknownWork };
  const running = appOperationCoordinator.run(claims, () => command);
  expect(await ops.run({ type: "switch", branch: "main" })).toMatchObject(
    failed("Stop it or wait"),
  );
  answer.finish();
  endCommand();
  await running;
});

test("a switch of the branch reaches the app's cloud sandbox", async () => {
  writeSettings({ runtimeMode2: "cloud", providerSettings: { auto: { apiKey: { value: "k" } } } });
  onTestFinished(() => writeSettings({ runtimeMode2: "host" }));
  const app = addRunnableApp(host, { "index.html": "Old" }, {});
  app.git("branch", "old");
  commit(app, { "index.html": "New" });
  await app.start();
  const ops = await openGitHubOps(host.window, app.appId);

  await ops.run({ type: "switch", branch: "old" });
  await expect.poll(() => app.get("/index.html")).toContain("Old");
  await app.stop();
});

test("an operation on the branches ends a look at an earlier version", async () => {
  const app = addOwnApp();
  const versionId = app.git("rev-parse", "HEAD");
  commit(app, { "a.txt": "new" });
  const ops = await openGitHubOps(host.window, app.id);
  const preview = await openPreview(host.window, app.id);
  await preview.run({ type: "SELECT_VERSION", versionId });
  const deletion = await ops.run({ type: "delete-branch", branch: "main" });
  expect(deletion).toMatchObject(failed("Switch to another one first"));

  await preview.run({ type: "SELECT_VERSION", versionId });
  await ops.run({ type: "rename-branch", oldBranch: "main", newBranch: "trunk" });
  expect([app.git("branch", "--show-current"), preview.state.type]).toEqual(["trunk", "closed"]);

  await preview.run({ type: "SELECT_VERSION", versionId });
  await ops.run(create("looked-at", "published"));
  expect(app.git("rev-parse", "published")).toBe(app.git("rev-parse", "trunk"));
});
