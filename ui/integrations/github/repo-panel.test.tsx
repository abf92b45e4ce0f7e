import "#ui/styles/base.css";
import { beforeEach, expect, test, vi } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { gitContracts } from "#bridge/contracts/git.ts";
import { githubContracts } from "#bridge/contracts/github.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import {
  type GitHubOpsIntent,
  type GitHubOpsSnapshot,
  type GitHubOpsState,
  gitHubOpsWindowMachine,
} from "#bridge/shared/machines/github-ops.ts";
import { versionContracts } from "#bridge/contracts/version.ts";
import { defaultUserSettings } from "#bridge/shared/settings-record.ts";
import { ChatStreamProvider } from "#ui/shared/chat-stream/provider.ts";
import { RemoteMachineProvider } from "#ui/machines/remote-machine-provider.ts";
import { TestMachineHost } from "#ui/machines/test-support/test-machine-host.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { GitHubRepoPanel } from "./repo-panel.tsx";

/**
 * Shared by the tests. The defaults are set again before each one, and a test replaces a default
 * by answering the same contract once more.
 */
const host = new TestHost();
const { id: machineId, remote } = gitHubOpsWindowMachine;
/**
 * The key must name the same app as the one in `openPanel`, or the shown states would not reach
 * the panel.
 */
const address = { protocolVersion: remote.protocolVersion, machineId, encodedKey: { appId: 1 } };
/**
 * Part of every shown state; the panel has to send it back when it aborts an operation.
 */
const activeInvocationRef = { kind: "github-operation", entityKey: 1, operationId: "o" } as const;

beforeEach(() => {
  // The token makes the user count as signed in.
  const settings = { ...defaultUserSettings(""), githubAccessToken: { value: "token" } };
  host.answer(settingsContracts.getUserSettings, () => settings);
  host.answer(versionContracts.getCurrentBranch, () => ({ branch: "main", hasMain: true }));
  host.answer(githubContracts.listLocalBranches, () => ({
    branches: ["main", "old"],
    current: "main",
  }));
  // Remote branches fail to load by default, so the tests work with the local "main" and "old".
  host.answer(githubContracts.listRemoteBranches, () => Promise.reject(new Error("No remote")));
});

async function openPanel({ isLinked = true } = {}) {
  // The panel starts from the snapshot for an unavailable machine, until a test calls `show`.
  const machines = new TestMachineHost<GitHubOpsSnapshot>(() =>
    remote.unavailableSnapshot({ appId: 1 }),
  );
  // Without a repository the app is not linked, and the panel offers to create or join one.
  const app = {
    id: 1,
    githubOrg: "ann",
    githubRepo: isLinked ? "shop" : null,
    githubBranch: "main",
  };
  const { screen } = await renderWithToasts(() => (
    <RemoteMachineProvider connection={machines}>
      <ChatStreamProvider>
        <GitHubRepoPanel app={app} folderName="Washing/My Shop" expanded />
      </ChatStreamProvider>
    </RemoteMachineProvider>
  ));
  const button = (name: string | RegExp) => screen.getByRole("button", { name });
  // Read anew at each call, so it includes what was dispatched since the last one.
  const intents = () =>
    machines.dispatched.map(({ encodedEvent }) => encodedEvent as GitHubOpsIntent);
  return {
    screen,
    machines,
    button,
    intents,
    // Drops intents without an operation. The panel can send reconcile requests by itself, and
    // they would upset the exact comparisons.
    requestedOps: () => intents().flatMap((intent) => ("op" in intent ? [intent.op] : [])),
    show: (state: GitHubOpsState) =>
      machines.change(address, () => ({ state, activeInvocationRef })),
  };
}

/**
 * Without a code the property is left out, not set to undefined.
 */
const failure = (message: string, code?: string) =>
  ({ kind: "error", message, ...(code && { code }) }) as const;

test("a rejected push is forced only after a confirmation, and not without the host", async () => {
  const commits = [{ oid: "b", author: "Bob", message: "Add prices" }];
  // The head "b" must return as `replaces` and the commit "c" as `seen`, which ties the push to
  // what the user was shown.
  const replaced = { head: "b", commits };
  const files = [{ path: "notes.txt", hasSecrets: false, isDeleted: false }];
  const answer = { commit: "c", files, fileServers: [], replaced };
  host.answer(githubContracts.describePush, () => answer);
  const { screen, machines, button, show, requestedOps } = await openPanel();
  show({ type: "idle", banner: failure("Rejected", "NON_FAST_FORWARD") });
  await button("Force Push (Dangerous)").click();
  // The comparison at the end expects a single push, so it also proves that opening and cancelling
  // the dialog request nothing.
  await button("Cancel").click();
  await button("Force Push (Dangerous)").click();
  await expect.element(screen.getByText("Bob: Add prices")).toBeVisible();
  await expect.element(screen.getByText("notes.txt")).toBeVisible();
  // The anchors tell the dialog's button from "Force Push (Dangerous)", which opened it.
  await button(/^Force Push$/).click();
  expect(requestedOps()).toEqual([{ type: "push", mode: "force", replaces: "b", seen: "c" }]);

  // The last state is still idle, but without a connection the capabilities are computed from
  // null, and the button is disabled.
  machines.setStatus("disconnected");
  await expect.element(screen.getByText(/temporarily unavailable/)).toBeVisible();
  await expect.element(button("Sync to GitHub")).toBeDisabled();
});

test("the branches are refreshed from GitHub", async () => {
  const { screen, button, requestedOps } = await openPanel();
  await button("Branch actions").click();
  await screen.getByRole("menuitem", { name: "Refresh branches" }).click();
  expect(requestedOps()).toEqual([{ type: "fetch" }]);
});

test("the list of branches stays open while they are loaded anew", async () => {
  const { screen, show } = await openPanel();
  show({ type: "idle", banner: null });
  await screen.getByRole("combobox").click();
  // A promise that never settles keeps the reload pending for the rest of the test.
  const load = vi.fn(() => new Promise<never>(() => {}));
  host.answer(githubContracts.listLocalBranches, load);
  host.answer(versionContracts.getCurrentBranch, () => ({ branch: "old", hasMain: true }));
  host.invalidate([{ family: "branches", appId: 1 }]);
  // The click below proves something only after the reload has begun.
  await expect.poll(() => load).toHaveBeenCalled();
  // The click is the assertion: it fails if the list has closed or lost its options.
  await screen.getByRole("option", { name: /old/ }).click();
});

test("what the host asks about is shown, and only that is published", async () => {
  // One file with secrets and one deleted file, which is why both notices below count 1. The
  // second name holds U+202E, which reverses the display of what follows: "notes" and "txt.exe"
  // would look like "notesexe.txt".
  const files = [
    { path: "server.pem", hasSecrets: true, isDeleted: false },
    { path: "notes\u202Etxt.exe", hasSecrets: false, isDeleted: true },
  ];
  const replaced = { head: "", commits: [] };
  const answer = { commit: "c", files, fileServers: ["https://files.example/lfs"], replaced };
  host.answer(githubContracts.describePush, () => answer);
  const { screen, button, show, requestedOps } = await openPanel();
  // An info banner, so its code is not taken for an error code although it asks for a decision.
  const banner = { kind: "info", code: "NEEDS_REVIEW", message: "Nothing was pushed yet" } as const;
  show({ type: "idle", banner });
  await expect.element(screen.getByText("1 file may hold passwords or keys")).toBeVisible();
  await expect.element(screen.getByText("server.pem").first()).toBeVisible();
  // The bracket shows that the control character is made visible instead of taking effect.
  await expect.element(screen.getByText(/notes⟨/).first()).toBeVisible();
  await expect.element(screen.getByText("1 deleted document would be published")).toBeVisible();
  await expect.element(screen.getByText("https://files.example/lfs")).toBeVisible();
  await button("Publish").click();
  // The push stays a normal one, and `seen` names the described commit.
  expect(requestedOps()).toEqual([{ type: "push", mode: "normal", seen: "c" }]);
  // The review was longer than the window.
  await expect.element(button("Sync to GitHub")).toHaveFocus();
});

test("a paused rebase can be continued after whatever else has worked", async () => {
  const { button, show, requestedOps } = await openPanel();
  // The banner reports another success, but recovery depends on the type of the state alone.
  show({ type: "rebase-paused", banner: { kind: "success", message: "Sent" } });
  await button("Continue rebase").click();
  expect(requestedOps()).toEqual([{ type: "rebase-continue" }]);
});

test("a successful push says that uncommitted changes were left out", async () => {
  host.answer(gitContracts.getUncommittedFiles, () => [
    { path: "a.ts", status: "added" as const, additions: 1, deletions: 0 },
  ]);
  const { screen, show } = await openPanel();
  // The note about uncommitted files belongs to a completed push, so the banner names that
  // operation.
  show({ type: "idle", banner: { kind: "success", completedOperation: "push", message: "Sent" } });
  await expect.element(screen.getByText(/^Uncommitted changes are not on GitHub/)).toBeVisible();
});

test("a push counts as a success until its branch has newer versions", async () => {
  const version = (oid: string) => ({
    oid,
    message: "",
    timestamp: 0,
    isFavorite: false,
    note: null,
  });
  // Both refs start at version "a", so there is nothing left to push.
  const branches = { main: [version("a")], "origin/main": [version("a")] };
  // Looks the list up at each call, so the change made below is returned by the next load.
  host.answer(versionContracts.listVersions, ({ ref }) => branches[ref as keyof typeof branches]);
  const { screen, show } = await openPanel();
  show({ type: "idle", banner: { kind: "success", completedOperation: "push", message: "Sent" } });
  await expect.element(screen.getByText("Sent")).toBeVisible();
  // "main" now holds "b" and "a" while "origin/main" still holds "a". The machine's state is
  // untouched, so the success must give way because of the versions alone.
  branches.main = [version("b"), ...branches.main];
  host.invalidate([{ family: "versions", appId: 1 }]);
  await expect.element(screen.getByText("Sent")).not.toBeInTheDocument();
  await expect.element(screen.getByText(/^Your newest versions are not on GitHub/)).toBeVisible();
});

test("a branch dialog ignores an earlier success, outlasts a failure, and closes with its own success", async () => {
  const { screen, button, show, requestedOps } = await openPanel();
  // Shown twice: before the dialog opens, and after its second attempt.
  const renamed = {
    kind: "success",
    completedOperation: "rename-branch",
    message: "Renamed",
  } as const;
  // A dialog that took this earlier success for its own would close before the user could type.
  show({ type: "idle", banner: renamed });
  await button(/^Branches/).click();
  await button("Actions for old").click();
  await screen.getByRole("menuitem", { name: "Rename" }).click();
  // The spaces must be gone from the request, which expects "new".
  await screen.getByLabelText("New Name").fill(" new ");
  await button(/^Rename$/).click();
  expect(requestedOps()).toEqual([{ type: "rename-branch", oldBranch: "old", newBranch: "new" }]);

  show({ type: "idle", banner: failure("No such luck") });
  await expect.element(screen.getByText("No such luck")).toBeInTheDocument();
  // This second click works only if the dialog has survived the failure.
  await button(/^Rename$/).click();
  show({ type: "idle", banner: renamed });
  await expect.element(screen.getByRole("dialog")).not.toBeInTheDocument();
});

test("the deletion of a branch names the commits that are lost with it", async () => {
  // Stands for the commits that no other branch holds, and that the dialog therefore has to name.
  host.answer(githubContracts.listCommitsOnlyOn, () => [
    { oid: "a", author: "Ann", message: "Half an idea" },
  ]);
  const { screen, button, show, requestedOps } = await openPanel();
  show({ type: "idle", banner: null });
  await button(/^Branches/).click();
  await button("Actions for old").click();
  await screen.getByRole("menuitem", { name: "Delete" }).click();
  await expect.element(screen.getByText("Ann: Half an idea")).toBeVisible();
  await button("Delete Branch").click();
  expect(requestedOps()).toEqual([{ type: "delete-branch", branch: "old" }]);
});

test("a chat whose claim has expired is deleted again, and a rebase is cancelled by name", async () => {
  // The id 7 must turn up again in the deletion below.
  host.answer(chatContracts.createChat, () => 7);
  host.accept(chatContracts.deleteChat);
  const { screen, machines, button, show, intents } = await openPanel();
  // Refuses the claim on the conflicts as stale and applies other intents, so the chat is created
  // first and turns out useless afterwards.
  machines.answer = ({ encodedEvent }) =>
    (encodedEvent as GitHubOpsIntent).type === "CONFLICT_RESOLUTION_STARTED"
      ? { kind: "ignored", reason: "stale-operation" }
      : { kind: "applied" };
  // The origin decides how to cancel: a rebase is ended with "rebase-abort", other origins with
  // "merge-abort".
  show({ type: "conflicted", files: ["a", "b"], origin: { type: "rebase" }, banner: null });

  await button("Resolve with AI").click();
  await expect
    .element(screen.getByText("Failed to start conflict resolution").first())
    .toBeInTheDocument();
  expect(host.take(chatContracts.deleteChat)).toEqual([7]);
  await button("Cancel sync").click();
  // `toMatchObject` passes over the operation id, which is random.
  expect(intents().at(-1)).toMatchObject({ op: { type: "rebase-abort" }, activeInvocationRef });
});

test("a repository is created under a free name, or joined on its main branch or a typed one", async () => {
  const commit = { sha: "0" };
  host.answer(githubContracts.isRepoAvailable, () => ({ available: false, error: "Taken." }));
  host.answer(githubContracts.listRepos, () => [
    { name: "blog", full_name: "ann/blog", private: true },
  ]);
  // "master" is listed before "main", so it becomes the default although both exist.
  host.answer(githubContracts.getRepoBranches, () =>
    ["develop", "master", "main"].map((name) => ({ name, commit })),
  );
  // "blog" has no branch "mine", so the checked-out branch fills the create form but is not
  // preselected for the existing repository.
  host.answer(versionContracts.getCurrentBranch, () => ({ branch: "mine", hasMain: true }));
  const { screen, button, requestedOps } = await openPanel({ isLinked: false });
  const choose = async (label: string, option: RegExp) => {
    await screen.getByRole("combobox", { name: label }).click();
    await screen.getByRole("option", { name: option }).click();
  };

  // Suggested from the folder "Washing/My Shop". The suggestion is not checked, so the host's
  // refusal does not appear until a name is typed.
  await expect.element(screen.getByLabelText("Repository Name")).toHaveValue("washing-my-shop");
  await expect.element(screen.getByLabelText("Branch", { exact: true })).toHaveValue("mine");
  await screen.getByLabelText("Repository Name").fill("blog");
  await expect.element(screen.getByText("Taken.")).toBeVisible();
  await expect.element(button("Create Repo")).toBeDisabled();

  await screen.getByRole("radio", { name: "Connect to existing repo" }).click();
  await choose("Select Repository", /blog \(private\)/);
  // No running state is shown after this, so the form stays enabled for the second request.
  await button("Connect to Repo").click();
  await choose("Branch", /custom/);
  // The custom entry is chosen but its text is still empty, so there is no operation to submit.
  await expect.element(button("Connect to Repo")).toBeDisabled();
  await screen.getByPlaceholder(/Enter branch name/).fill("mine");
  await button("Connect to Repo").click();
  const joined = { mode: "existing", owner: "ann", repo: "blog" };
  // The lengths must match too, so the refused name has led to no request.
  expect(requestedOps()).toMatchObject([
    { ...joined, branch: "master" },
    { ...joined, branch: "mine" },
  ]);
});
