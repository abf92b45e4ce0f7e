import { execFileSync } from "node:child_process";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { githubContracts as contracts } from "#bridge/contracts/github.ts";
import { getAppsFolder } from "#host/core/folders.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { GitHubService, gitHubUser } from "#testing/services/github.ts";

const gitHub = new GitHubService();
const server = serveForTests(gitHub);
const { window, addApp } = startTestHost();

beforeEach(() => {
  // Single tests revoke the token or remove it from the settings; without this, the tests after
  // them would run signed out.
  gitHub.isTokenRevoked = false;
  writeSettings({ githubAccessToken: { value: gitHubUser.token } });
  server.reset();
});

const clone = (url: string, appName?: string) =>
  window.request(contracts.cloneRepoFromUrl, { url, appName });

test("lists repositories and their branches, and checks a name in the form that it would get", async () => {
  (await gitHub.addRepo("my-shop", { branch: "master" })).commit({ "a.txt": "a" });
  const check = (repo: string) => window.request(contracts.isRepoAvailable, { org: "", repo });

  expect(await window.request(contracts.listRepos, undefined)).toContainEqual({
    name: "my-shop",
    full_name: "ann/my-shop",
    private: true,
  });
  expect(
    await window.request(contracts.getRepoBranches, { owner: "ann", repo: "my-shop" }),
  ).toEqual([{ name: "master", commit: { sha: expect.any(String) } }]);
  // With "my-shop" there are now at least 101 repositories, more than one page holds.
  for (let at = 0; at < 100; at++) await gitHub.addRepo(`old-${at}`);
  const names = (await window.request(contracts.listRepos, undefined)).map(({ name }) => name);
  expect(names).toEqual(expect.arrayContaining(["my-shop", "old-0", "old-99"]));
  // No repository has this name; it is refused because of its characters.
  expect(await check("공방")).toMatchObject({ available: false });
  const busy = await gitHub.addRepo("busy");
  busy.commit({ "a.txt": "a" });
  // One git process creates all 200 branches, which is much faster than a process for each. Sorted
  // by name, "main" comes after every "fix-" branch, so at 100 a page it would be missing without
  // the third.
  const input = Array.from({ length: 200 }, (_, at) => `create refs/heads/fix-${at} HEAD\n`);
  execFileSync("git", ["update-ref", "--stdin"], { cwd: busy.folder, input: input.join("") });
  const branches = await window.request(contracts.getRepoBranches, { owner: "ann", repo: "busy" });
  expect(branches.map(({ name }) => name)).toContain("main");
  expect(branches).toHaveLength(201);

  // "My Shop" is looked up as "my-shop", the repository added at the start.
  expect(await check("My Shop")).toEqual({ available: false, error: "Repository already exists." });
  expect(await check("My Blog")).toEqual({ available: true });

  gitHub.isTokenRevoked = true;
  // The check resolves with the reason, whereas a list without a token, below, rejects.
  expect(await check("My Blog")).toEqual({
    available: false,
    error: "GitHub API error: Bad credentials",
  });
  writeSettings({ githubAccessToken: undefined });
  await expect(window.request(contracts.listRepos, undefined)).rejects.toMatchObject({
    kind: "auth",
  });
});

test("invites and removes a collaborator", async () => {
  await gitHub.addRepo("team");
  // The link in the app's record is enough for these requests; no clone is needed.
  const appId = addApp(undefined, { githubOrg: "ann", githubRepo: "team" }).id;
  const list = () => window.request(contracts.listCollaborators, { appId });

  // The spaces are trimmed before the name goes into the path, so "bob" is invited.
  await window.request(contracts.inviteCollaborator, { appId, username: " bob " });
  expect((await list()).map(({ login }) => login)).toContain("bob");
  await window.request(contracts.removeCollaborator, { appId, username: "bob" });
  expect((await list()).map(({ login }) => login)).not.toContain("bob");
  // The name is well formed, so the refusal is the service's own and not that of the local check.
  await expect(
    window.request(contracts.inviteCollaborator, { appId, username: "nobody" }),
  ).rejects.toThrow("Not Found");
});

test.each([
  [contracts.inviteCollaborator, " ", "cannot be empty"],
  [contracts.inviteCollaborator, "x".repeat(40), "cannot exceed 39"],
  [contracts.inviteCollaborator, "_", "Single-character"],
  [contracts.inviteCollaborator, "-abc", "cannot start or end with a hyphen"],
  // Two points would address the repository itself.
  [contracts.removeCollaborator, "..", "not a valid id"],
])("refuses the username %# before any request", async (contract, username, message) => {
  const appId = addApp(undefined, { githubOrg: "ann", githubRepo: "team" }).id;
  await expect(window.request(contract, { appId, username })).rejects.toThrow(message);
  // The app is linked and a token is stored, so only the check of the name can have stopped the
  // request.
  expect(server.requests).toEqual([]);
});

test("imports a repository as it is on its own default branch, once for each name", async () => {
  const remote = await gitHub.addRepo("blog", { branch: "master" });
  const config =
    'import react from "@vitejs/plugin-react";\nexport default { plugins: [react()] };';
  remote.commit({ "AI_RULES.md": "Rules", "vite.config.ts": config, "package.json": "{}" });
  // Mode 160000 marks a submodule entry, which records a commit instead of a file. Any commit id
  // will do, so that of the repository itself is used.
  const theme = `160000,${remote.git("rev-parse", "master")},src/theme`;
  // Loads the files of "master" into the index first; otherwise the new tree would hold nothing
  // but the submodule.
  remote.git("read-tree", "master");
  remote.git("update-index", "--add", "--cacheinfo", theme);
  const bob = ["-c", "user.name=Bob", "-c", "user.email=bob@example.com"];
  const tree = remote.git("write-tree");
  // `commit-tree` writes a commit without a checkout but moves no branch, hence the `update-ref`
  // after it.
  const head = remote.git(...bob, "commit-tree", "-p", "master", "-m", "Add the theme", tree);
  remote.git("update-ref", "refs/heads/master", head);
  // Both forms of the address name the same repository. Started together, the two imports can both
  // find the name free at first, and still just one may get it.
  const results = await Promise.all([
    clone("git@github.com:ann/blog.git"),
    clone("https://github.com/ann/blog/"),
  ]);
  expect(results).toContainEqual({ error: 'An app named "blog" already exists.' });
  expect(results.find((result) => "app" in result)).toMatchObject({
    app: { path: "blog", githubOrg: "ann", githubRepo: "blog", githubBranch: "master" },
    hasAiRules: true,
    submodules: ["src/theme"],
  });
  const git = (...args: string[]) =>
    execFileSync("git", args, { cwd: join(getAppsFolder(), "blog"), encoding: "utf8" }).trim();
  // The same commit and an empty status show that the import neither committed nor changed a file.
  expect(git("rev-parse", "HEAD")).toBe(remote.git("rev-parse", "master"));
  expect(git("status", "--porcelain")).toBe("");
});

test("a failed import leaves nothing behind; without a token only public repositories work", async () => {
  await gitHub.addRepo("secret");
  await gitHub.addRepo("open", { isPublic: true });
  // Taken before the failures, to show that no staging folder or half an app stays behind.
  const before = readdirSync(getAppsFolder());
  const failure = (text: string) => ({ error: expect.stringContaining(text) });

  expect(await clone("https://example.com/ann/open")).toEqual(failure("Invalid GitHub URL"));
  expect(await clone("https://github.com/ann/missing")).toEqual(failure("Repository not found"));
  writeSettings({ githubAccessToken: undefined });
  // Without a token there is no lookup beforehand, so the failure comes from git itself.
  expect(await clone("https://github.com/ann/secret")).toEqual(failure("Failed to clone"));
  expect(readdirSync(getAppsFolder())).toEqual(before);
  expect(await clone("https://github.com/ann/open", "Open Source")).toMatchObject({
    app: { name: "Open Source" },
    hasAiRules: false,
  });
});
