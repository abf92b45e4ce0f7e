/*
 * Runs the history pane, the notices and the toggle against a scripted host. A test sets the
 * host's answers, publishes a preview state where it needs one, acts on the page, and then checks
 * the texts shown, the version intents sent or the calls that reached the host. Several tests hold
 * an answer back or make it fail, to fix the order in which things happen.
 */
import { type ReactNode, useState } from "react";
import { expect, onTestFinished, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { gitContracts, type UncommittedFile } from "#bridge/contracts/git.ts";
import { versionContracts } from "#bridge/contracts/version.ts";
import { noBranch, revertMessagePrefix } from "#bridge/shared/git-ref.ts";
import { PreviewProviders } from "#ui/shared/preview/providers.tsx";
import { backFromStagedDiffAtom } from "#ui/shared/versions/commit/dialog-state.ts";
import { queryClient } from "#ui/base/query-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { stagedDiffFileAtom } from "#ui/base/state/panels.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { isPreviewPageLoadingAtom } from "#ui/shared/preview/state.ts";
import { renderChat } from "#ui/transcript/test-support/render-chat.tsx";
import { TestChat } from "#ui/transcript/test-support/test-chat.ts";
import { HistoryToggle } from "./history-toggle.tsx";
import { RepositoryNotices } from "./repository-notices.tsx";
import { VersionHistoryPane } from "./version-history-pane.tsx";

/**
 * 40 characters from a to f look like a full commit hash, which the numbering of restore messages
 * looks for.
 */
const oidOf = (letter: string) => letter.repeat(40);
const refuse = () => {
  throw new Error("The disk is full");
};

/**
 * Mounts the view with default answers for the host. The `files` and `versions` it returns are the
 * same arrays that the answers read, so a test changes later answers by changing them.
 */
async function render(view: (appId: number) => ReactNode, branch = "main") {
  const chat = new TestChat();
  const { host } = chat;
  const files: UncommittedFile[] = [
    { path: "a.ts", status: "added", additions: 2, deletions: 0 },
    { path: "b.ts", status: "added", additions: 1, deletions: 0 },
    { path: "c.ts", status: "deleted", additions: 0, deletions: 3 },
  ];
  const unmarked = { timestamp: 0, isFavorite: false, note: null };
  // Newest first, so c is version 3, b is 2 and a is 1. The message of c names the hash of a,
  // which the page shows as a number.
  const versions = [
    { ...unmarked, oid: oidOf("c"), message: `Undo: ${revertMessagePrefix}${oidOf("a")}` },
    { ...unmarked, oid: oidOf("b"), message: "Add the Shop", note: "kept" },
    { ...unmarked, oid: oidOf("a"), message: "First" },
  ];
  // On no branch and without a ref the newest version is left out, as if b were checked out. The
  // clone keeps later changes to `versions` out of the data that the page already holds.
  host.answer(versionContracts.listVersions, ({ ref }) =>
    structuredClone(branch === noBranch && !ref ? versions.slice(1) : versions),
  );
  host.answer(appContracts.listAppScreenshots, () => ({ screenshots: [] }));
  host.answer(versionContracts.getCurrentBranch, () => ({
    branch,
    hasMain: branch !== "develop" && branch !== "master",
  }));
  host.answer(versionContracts.releasePreviewWindowInterest, () => ({ cleanupStarted: false }));
  // A fresh copy per request, so that changing `files` shows up with the next fetch and not
  // before.
  host.answer(gitContracts.getUncommittedFiles, () => [...files]);
  const { screen } = await renderChat(
    chat,
    <PreviewProviders>
      <div className="flex h-full flex-col">{view(chat.appId)}</div>
    </PreviewProviders>,
  );
  // Exact, because "Commit" would otherwise match "Review & commit" too.
  const button = (name: string) => screen.getByRole("button", { name, exact: true });
  return { chat, host, files, versions, screen, button };
}

/**
 * A session in which the target version is already the one checked out, and no exit is under way.
 */
const sessionOf = (appId: number, checkedOutVersionId: string) => ({
  appId,
  originBranch: "main",
  targetVersionId: checkedOutVersionId,
  checkedOutVersionId,
  exitIntent: { type: "none" as const },
  selectedDiffFile: null,
  isDiffVisible: false as const,
});

const pane = (appId: number) => <VersionHistoryPane appId={appId} />;
const notices = (appId: number) => <RepositoryNotices appId={appId} />;

test("the search finds versions by message, note and number", async () => {
  const { screen, button } = await render(pane);
  // The last character of a row's test id is its version number, which is enough for these three
  // versions.
  const rows = () =>
    screen
      .getByTestId(/^version-row-/)
      .elements()
      .map((row) => row.dataset.testid?.at(-1));
  // "1" also finds version 3, because its message names version 1 once the hash is replaced.
  for (const [text, found] of [
    [" shop ", ["2"]],
    ["KEPT", ["2"]],
    ["1", ["3", "1"]],
  ] as const) {
    await screen.getByRole("searchbox").fill(text);
    await expect.poll(rows).toEqual(found);
  }

  // The search still holds "1" here, so the empty list is blamed on the search. Once that is
  // cleared, the favorites filter is the reason left.
  await button("Show favorite versions only").click();
  await expect.element(screen.getByText("No matching versions")).toBeVisible();
  await button("Clear search").click();
  await expect.element(screen.getByText("No favorite versions")).toBeVisible();
});

test("versions that can't be read are not taken for none", async () => {
  // Mounts the pane on a click, so that the refusing answer is in place before the first request
  // for the list.
  function Later({ children }: { children: ReactNode }) {
    const [isOpen, setOpen] = useState(false);
    return isOpen ? children : <button onClick={() => setOpen(true)}>Open</button>;
  }
  const { host, screen, button } = await render((appId) => <Later>{pane(appId)}</Later>);
  host.answer(versionContracts.listVersions, refuse);
  await button("Open").click();
  await expect.element(screen.getByText("Error loading versions")).toBeVisible();
  // After a retry that succeeds, an empty list gets a different text from a failed one.
  host.answer(versionContracts.listVersions, () => []);
  await button("Retry").click();
  await expect.element(screen.getByText("No versions available")).toBeVisible();
});

test("a saved note keeps the typed text, and a refused edit is taken back", async () => {
  const { host, screen, button } = await render(pane);
  const saved: unknown[] = [];
  // The host trims the note, but the field must keep the trailing space: the user may be about to
  // type the next word.
  host.answer(versionContracts.setVersionNote, ({ versionId, note }) => {
    saved.push(note);
    return { oid: versionId, isFavorite: false, note: note?.trim() ?? null };
  });
  const note = screen.getByLabelText("Note for version 2");
  await note.fill("half a ");
  // Waits for the first save, which makes "half a " the value to fall back to once the host
  // refuses.
  await expect.poll(() => saved).toEqual(["half a "]);

  host.answer(versionContracts.setVersionNote, refuse);
  host.answer(versionContracts.setVersionFavorite, refuse);
  // At once: a busy machine types slower than notes are saved.
  await note.fill("half a sentence");
  await button("Favorite version 1").click();
  // Both edits go back: the note to its last saved text, the favorite to unmarked.
  await expect.element(note).toHaveValue("half a ");
  await expect.element(button("Favorite version 1")).toBeVisible();
});

test("a favorite follows what another window makes of it", async () => {
  const { chat, host, versions, button } = await render(pane);
  host.answer(versionContracts.setVersionFavorite, ({ versionId, isFavorite }) => {
    const version = versions.find(({ oid }) => oid === versionId)!;
    // Changes the shared version as well, so that the next list agrees with this answer.
    return { ...Object.assign(version, { isFavorite }) };
  });
  await button("Favorite version 1").click();
  await expect.element(button("Remove version 1 from favorites")).toBeVisible();
  await expect.poll(() => host.take(versionContracts.setVersionFavorite)).toHaveLength(1);

  // The last version is number 1. Its mark is taken away behind the page's back, and the
  // invalidation makes the page read the list again.
  versions.at(-1)!.isFavorite = false;
  host.invalidate([{ family: "versions", appId: chat.appId }]);
  await expect.element(button("Favorite version 1")).toBeVisible();
});

test.each([
  ["Save them as a version and go back", gitContracts.commitChanges],
  ["Discard them", gitContracts.discardChanges],
] as const)("newer work is no obstacle to an old version: %s", async (choice, contract) => {
  const { chat, host, files, screen, button } = await render(pane);
  // Version 3 is checked out, so choosing version 1 would leave the three uncommitted files
  // behind.
  const session = sessionOf(chat.appId, oidOf("c"));
  chat.publishVersions({ state: { type: "previewing", session } });
  await screen.getByText("First").click();
  await expect.element(screen.getByText("3 changes are in no version yet")).toBeVisible();
  host.accept(gitContracts.commitChanges);
  host.answer(gitContracts.discardChanges, () => ({
    branch: null,
    keptIn: "/kept",
    notDiscarded: [],
    stillIgnored: ["data/"],
    storeNote: null,
  }));
  host.answer(versionContracts.acquirePreviewWindowInterest, () => ({ acquired: true }));
  // From here on the host reports no changes, as it would once they are committed or discarded.
  files.length = 0;
  // A double click must still commit or discard just once.
  await button(choice).dblClick();
  await expect.element(screen.getByRole("dialog")).not.toBeInTheDocument();
  expect(host.take(contract)).toHaveLength(1);
  // The chosen version is selected after the work has been dealt with, without a second click on
  // it.
  await expect
    .poll(() => chat.versionIntents())
    .toMatchObject([{ type: "SELECT_VERSION", versionId: oidOf("a") }]);
});

test("while an answer is written, nobody is asked to give up newer work", async () => {
  const { chat, host, screen } = await render((appId) => (
    <>
      {notices(appId)}
      {pane(appId)}
    </>
  ));
  chat.publishVersions({
    state: { type: "previewing", session: sessionOf(chat.appId, oidOf("c")) },
  });
  host.answer(versionContracts.acquirePreviewWindowInterest, () => ({ acquired: true }));
  // The three uncommitted files are still there, but during a turn they may belong to the
  // unfinished answer. The choice therefore goes through without a dialog.
  chat.startTurn();
  await screen.getByText("First").click();
  await expect.poll(() => chat.versionIntents()).toMatchObject([{ type: "SELECT_VERSION" }]);
  await expect.element(screen.getByRole("dialog")).not.toBeInTheDocument();
});

test("a restore asks first when it costs data, and can leave the database alone", async () => {
  const { chat, host, screen, button } = await render(pane);
  const versionId = oidOf("b");
  chat.publishVersions({
    state: { type: "previewing", session: sessionOf(chat.appId, versionId) },
  });
  // Two lost rows are enough to make the restore ask first.
  const lost = { rows: 2, objects: [] };
  host.answer(versionContracts.describeRestoredData, () => ({
    lost,
    staying: [],
    isMissing: false,
  }));
  await button("Restore to this version").click();
  await expect.element(screen.getByText(/^2 rows of the database/)).toBeVisible();
  // Nothing may be sent while the dialog is still open.
  expect(chat.versionIntents()).toEqual([]);
  await screen.getByRole("checkbox", { name: "Leave the database as it is" }).click();
  await screen.getByRole("dialog").getByRole("button", { name: "Restore" }).click();
  await expect
    .poll(() => chat.versionIntents())
    .toMatchObject([{ type: "RESTORE", versionId, leavesData: true }]);
});

test("a double click restores once", async () => {
  const { chat, host, button } = await render(pane);
  const versionId = oidOf("b");
  chat.publishVersions({
    state: { type: "previewing", session: sessionOf(chat.appId, versionId) },
  });
  // Nothing would be lost, so no dialog stands between the click and the restore, and a second
  // click could start another one.
  const harmless = { lost: null, staying: [], isMissing: false };
  host.answer(versionContracts.describeRestoredData, () => harmless);
  await button("Restore to this version").dblClick();
  await expect.poll(() => chat.versionIntents()).toMatchObject([{ type: "RESTORE", versionId }]);
  // The second click must not even ask again what a restore would cost.
  expect(host.take(versionContracts.describeRestoredData)).toHaveLength(1);
});

test.each([
  ["closing the history", "Close version pane", []],
  ["a restore", "Restore to this version", [{ type: "RESTORE", versionId: oidOf("c") }]],
])("%s also ends a choice that still looks for newer work", async (_, name, intents) => {
  const { chat, host, screen, button } = await render(pane);
  chat.publishVersions({
    state: { type: "previewing", session: sessionOf(chat.appId, oidOf("c")) },
  });
  // The list of uncommitted files stays unanswered, so the choice of "First" hangs in its check
  // for newer work.
  const { promise, resolve } = Promise.withResolvers<UncommittedFile[]>();
  host.answer(gitContracts.getUncommittedFiles, () => promise);
  host.answer(versionContracts.acquirePreviewWindowInterest, () => ({ acquired: true }));
  host.answer(versionContracts.describeRestoredData, () => ({
    lost: null,
    staying: [],
    isMissing: false,
  }));
  await screen.getByText("First").click();
  await button(name).click();
  // The late answer arrives after the other action. If the first choice were still alive, it would
  // now select version 1.
  resolve([]);
  await screen.getByText("Add the Shop").click();
  // The arrays must have the same length, so an extra selection of version 1 would fail the test.
  await expect
    .poll(() => chat.versionIntents())
    .toMatchObject([...intents, { type: "SELECT_VERSION", versionId: oidOf("b") }]);
});

test("the commit message outlasts a changed list, a look at a diff and a failure", async () => {
  const { chat, host, files, screen, button } = await render(notices);
  await button("Review & commit").click();
  const message = screen.getByLabelText("Commit message");
  // Drops the deleted file while the dialog is open. The message still says "remove 1 file",
  // because a changed list must not overwrite the text in the field.
  files.pop();
  host.invalidate([{ family: "uncommitted-files", appId: chat.appId }]);
  await expect.element(screen.getByText("Changed files (2)")).toBeVisible();
  await expect.element(message).toHaveValue("Add 2 files, remove 1 file");

  await message.clear();
  await expect.element(button("Commit")).toBeDisabled();
  await message.fill("Mine");
  // Clicking a file leads to its diff, and setting the atom below leads back to the dialog, where
  // "Mine" must still stand.
  await screen.getByText("b.ts").click();
  expect(chat.store.get(stagedDiffFileAtom)).toBe("b.ts");
  chat.store.set(backFromStagedDiffAtom);

  host.answer(gitContracts.commitChanges, refuse);
  await button("Commit").click();
  await expect.element(screen.getByText("Failed to commit: The disk is full")).toBeVisible();
  await expect.element(message).toHaveValue("Mine");
  // The commit names the two files that are left, without the deleted one.
  expect(host.take(gitContracts.commitChanges)).toMatchObject([{ filesToStage: ["a.ts", "b.ts"] }]);

  // A new turn closes the dialog, as the answer may change the files under it.
  chat.startTurn();
  await expect.element(message).not.toBeInTheDocument();
});

test("what an answer or the user has just committed is not offered once more", async () => {
  const { chat, host, screen, button } = await render(notices);
  await expect.element(button("Review & commit")).toBeVisible();
  /** Holds the next list back: until then, the banner could only show the last one. */
  const holdList = () => {
    // Takes the calls made so far off the record, so that a later check sees just the request made
    // after this point.
    host.take(gitContracts.getUncommittedFiles);
    const list = Promise.withResolvers<UncommittedFile[]>();
    host.answer(gitContracts.getUncommittedFiles, () => list.promise);
    return list;
  };
  chat.startTurn();
  await expect.element(button("Review & commit")).not.toBeInTheDocument();
  const offered = new Set<string>();
  // Collects the banner's text on page changes while no dialog is open. A banner that flashes up
  // briefly would slip past a polling check.
  const observer = new MutationObserver(() => {
    const banner = document.querySelector("[data-testid=uncommitted-files-banner]");
    if (banner && !document.querySelector("[role=dialog]")) offered.add(banner.textContent);
  });
  observer.observe(document.body, { childList: true, subtree: true });
  onTestFinished(() => observer.disconnect());

  const afterTurn = holdList();
  host.invalidate([{ family: "uncommitted-files", appId: chat.appId }]);
  chat.endTurn();
  // Waits until the new list has been asked for and is still held back, which is when a stale
  // banner could appear.
  await expect.poll(() => host.take(gitContracts.getUncommittedFiles)).not.toEqual([]);
  afterTurn.resolve([{ path: "mine.ts", status: "added", additions: 1, deletions: 0 }]);
  await button("Review & commit").click();
  await expect.element(screen.getByRole("dialog")).toBeVisible();
  // The banner went straight to the one new file; the earlier list of three was not shown again.
  expect([...offered]).toEqual([expect.stringContaining("1 uncommitted change")]);
  offered.clear();

  const afterCommit = holdList();
  host.accept(gitContracts.commitChanges);
  await button("Commit").click();
  await expect.poll(() => host.take(gitContracts.commitChanges)).toHaveLength(1);
  await expect.poll(() => host.take(gitContracts.getUncommittedFiles)).not.toEqual([]);
  // The list empties after the commit went through. Until then neither the dialog's closing nor
  // the old list may bring the banner back.
  afterCommit.resolve([]);
  await expect.element(screen.getByRole("dialog")).not.toBeInTheDocument();
  expect([...offered]).toEqual([]);
});

test("what an approved answer is changing is not offered before it is a version", async () => {
  const { button } = await render(notices);
  await expect.element(button("Review & commit")).toBeVisible();
  const approval = Promise.withResolvers<void>();
  const mutationKey = queryKeys.proposals.approval({ chatId: 1 });
  const mutationFn = () => approval.promise;
  // Puts a mutation with the approval key into the shared cache, which stands for an approval in
  // progress without any proposal on the page.
  const mutation = queryClient.getMutationCache().build(queryClient, { mutationKey, mutationFn });
  const approved = mutation.execute(undefined);
  await expect.element(button("Review & commit")).not.toBeInTheDocument();
  // Once the approval settles, the files still listed are offered again.
  approval.resolve();
  await approved;
  await expect.element(button("Review & commit")).toBeVisible();
});

test("another branch offers the way to main, and leaving the app ends its preview", async () => {
  const { chat, host, button } = await render(notices, "feature");
  await button("Switch to main").click();
  await expect
    .poll(() => chat.versionIntents())
    .toMatchObject([{ type: "SWITCH_BRANCH", branch: "main" }]);

  // Selecting another app must release the preview of the first one, and the release names the app
  // that follows.
  chat.store.set(selectedAppIdAtom, 9);
  await expect
    .poll(() => host.take(versionContracts.releasePreviewWindowInterest))
    .toMatchObject([{ appId: chat.appId, exit: { type: "switch-app", nextAppId: 9 } }]);
});

// The second value is the expected number of rename buttons: "master" can be renamed to main,
// "develop" cannot.
test.each([
  ["develop", 0],
  ["master", 1],
])(
  "a project without a main branch offers no way there, but %s may become it",
  async (branch, count) => {
    const { screen, button } = await render(notices, branch);
    await expect.element(screen.getByText(`You are on the branch ${branch}.`)).toBeVisible();
    expect(button("Switch to main").elements()).toEqual([]);
    expect(button("Rename master to main").elements()).toHaveLength(count);
  },
);

test("while an old version is checked out, the chat says which, and leads back", async () => {
  const { chat, host, button, screen } = await render(
    (appId) => (
      <>
        <HistoryToggle appId={appId} />
        {notices(appId)}
      </>
    ),
    noBranch,
  );
  const { appId } = chat;
  const checkedOutVersionId = oidOf("b");
  const session = sessionOf(appId, checkedOutVersionId);
  // Walks through the states in the order a user may see them: restoring, then the page still
  // loading, then the version on view.
  chat.publishVersions({ state: { type: "restoring", session, fallback: "previewing" } });
  await expect.element(screen.getByText("Restoring...")).toBeVisible();
  chat.publishVersions({ state: { type: "previewing", session } });
  // The preview window's claim on the old version is refused here.
  host.answer(versionContracts.restorePreviewWindowInterest, () => ({ acquired: false }));
  chat.store.set(isPreviewPageLoadingAtom, true);
  await expect.element(screen.getByText("Opening Version 2…")).toBeVisible();
  chat.store.set(isPreviewPageLoadingAtom, false);
  await expect.element(screen.getByText("Viewing Version 2")).toBeVisible();
  // Not only those up to the old one.
  await expect.element(screen.getByText("3 versions")).toBeVisible();
  await button("Exit version view").click();
  // Leaving releases the claim once. The default answer has `cleanupStarted: false`, and the page
  // explains that another window is still involved.
  await expect.poll(() => host.take(versionContracts.releasePreviewWindowInterest)).toHaveLength(1);
  await expect.element(screen.getByText(/^Another window is still/)).toBeVisible();
});
