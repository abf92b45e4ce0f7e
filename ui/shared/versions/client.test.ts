/*
 * Runs VersionPreviewClient against two test hosts: one answers the lease requests, the other
 * holds the machine's snapshot and records dispatched events. Each test connects anew, sends pane
 * events and publishes the states a host would reach. It then checks the merged state, the
 * visibility of the pane and what was asked of the hosts. Several sends are deliberately not
 * awaited at once, because they finish only after a later publish or event.
 */
import { expect, test } from "vitest";
import { versionContracts } from "#bridge/contracts/version.ts";
import {
  type VersionPreviewIntent,
  type VersionPreviewSession,
  type VersionPreviewSnapshot,
  versionPreviewWindowMachine,
} from "#bridge/shared/machines/version-preview.ts";
import { RemoteMachineClient } from "#ui/machines/remote-client.ts";
import { TestMachineHost } from "#ui/machines/test-support/test-machine-host.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { VersionPreviewClient } from "./client.ts";
import { PreviewWatch } from "./preview-watch.ts";
import { selectDiffFile, selectDiffTargetVersionId, selectViewedVersionId } from "./state.ts";

const appId = 3;
const { acquirePreviewWindowInterest: acquire, releasePreviewWindowInterest: release } =
  versionContracts;
/**
 * Version "aaaa" is both the target and checked out, so tests use "bbbb" for a version that
 * differs from the previewed one.
 */
const session: VersionPreviewSession = {
  appId,
  originBranch: "main",
  targetVersionId: "aaaa",
  checkedOutVersionId: "aaaa",
  exitIntent: { type: "none" },
  selectedDiffFile: null,
  isDiffVisible: false,
};
const previewing = { type: "previewing", session } as const;
const error = { message: "Broken" };

/**
 * Both lease requests succeed by default; how the machine host answers a dispatch is left to each
 * test.
 */
async function connect() {
  const host = new TestHost();
  host.answer(acquire, () => ({ acquired: true }));
  host.answer(release, () => ({ cleanupStarted: true }));
  // The machine starts as unavailable, so a test that needs a preview has to publish one first.
  const machines = new TestMachineHost(() =>
    versionPreviewWindowMachine.remote.unavailableSnapshot({ appId }),
  );
  const remote = new RemoteMachineClient(machines);
  remote.start();
  const client = new VersionPreviewClient(remote);
  // Waiting for `ready` lets the actor connect before a test publishes or dispatches.
  await client.actor(appId).retain().ready;
  const publish = (change: Partial<VersionPreviewSnapshot>) =>
    machines.change(client.actor(appId).address, () => change);
  return { host, machines, client, publish };
}

test("a diff opens without the host, and only the previewed version's shows during a preview", async () => {
  const { host, machines, client, publish } = await connect();
  await client.send(appId, { type: "VIEW_VERSION_DIFF", appId, versionId: "bbbb", file: null });
  expect(selectDiffTargetVersionId(client.getState(appId))).toBe("bbbb");
  // Opening a diff is a matter of the pane store: no history pane, no lease and no dispatched
  // event.
  expect([client.panes.isPaneVisible(appId), host.requests, machines.dispatched]).toEqual([
    false,
    [],
    [],
  ]);
  // The preview is of "aaaa" and the open diff is of "bbbb", so the diff must disappear.
  publish({ state: previewing });
  expect(selectDiffTargetVersionId(client.getState(appId))).toBeNull();
});

// Each row holds the words for the title, the snapshot that ends the operation, and the expected
// result: "done" or the error's message.
test.each<[string, (operationId: string) => Partial<VersionPreviewSnapshot>, string]>([
  [
    "its settlement",
    (operationId) => ({ lastSettlement: { operationId, outcome: "succeeded" } }),
    "done",
  ],
  [
    "its failure",
    (operationId) => ({ lastSettlement: { operationId, outcome: "failed", error } }),
    "Broken",
  ],
  [
    "a state that needs the user",
    () => ({ state: { type: "recovery-required", session, error } }),
    "Broken",
  ],
])("the wait for a restore ends with %s", async (_, end, outcome) => {
  const { machines, client, publish } = await connect();
  const started = Promise.withResolvers<string>();
  machines.answer = ({ encodedEvent }) => {
    const { operationId } = encodedEvent as VersionPreviewIntent;
    // The operation is published as active before the receipt is returned, as with a host that
    // starts work at once.
    publish({
      activeInvocationRef: { kind: "version-preview-operation", entityKey: appId, operationId },
    });
    // The timer lets pending promise callbacks run first. A wait that ended too early would then
    // win the race below with "done".
    setTimeout(() => started.resolve(operationId));
    return { kind: "applied" };
  };
  // Both outcomes become strings, so a rejection can be compared like a success and is handled
  // from the start.
  const waiting = client
    .send(appId, { type: "RESTORE", appId, versionId: "aaaa" }, { wait: true })
    .then(
      () => "done",
      (failure: Error) => failure.message,
    );
  expect(await Promise.race([waiting, started.promise.then(() => "running")])).toBe("running");
  publish(end(await started.promise));
  expect(await waiting).toBe(outcome);
});

test("the history closes when the host ends the preview for an answer", async () => {
  const { client, publish } = await connect();
  // The watch has to exist before the preview does, so that it sees the change from previewing to
  // closed.
  const watch = new PreviewWatch(client, appId);
  // Goes straight to the pane store, which shows the version without a lease or a dispatch.
  client.panes.send(appId, { type: "SELECT_VERSION", versionId: "aaaa" });
  publish({ state: previewing });
  expect(client.panes.isPaneVisible(appId)).toBe(true);
  publish({ state: { type: "closed" } });
  expect(selectViewedVersionId(client.getState(appId))).toBeNull();
  expect(client.panes.isPaneVisible(appId)).toBe(false);
  watch.stop();
});

test("closing gives up the lease, drops a waiting selection and ends with the preview", async () => {
  const { host, machines, client, publish } = await connect();
  publish({ state: previewing });
  // Neither send is awaited here: the selection is still waiting in its queue when the close
  // overtakes it.
  const selecting = client.send(appId, { type: "SELECT_VERSION", versionId: "bbbb" });
  const closing = client.send(appId, { type: "CLOSE" }, { wait: true });
  await selecting;
  publish({ state: { type: "closed" } });
  await closing;
  // The overtaken selection asked for no lease and dispatched nothing; the single release belongs
  // to the close.
  expect([host.take(acquire), host.take(release).length, machines.dispatched]).toEqual([[], 1, []]);
});

test("a version that is chosen during the checkout of another follows it", async () => {
  const { machines, client, publish } = await connect();
  machines.answer = () => ({ kind: "applied" });
  await client.send(appId, { type: "SELECT_VERSION", versionId: "aaaa" });
  // From here the second selection has to wait, since endOfCheckout resolves only in another
  // state.
  publish({ state: { type: "checking-out", session } });
  const selecting = client.send(appId, { type: "SELECT_VERSION", versionId: "bbbb" });
  // Gives the second selection time to go wrong; without this pause, the count of one would prove
  // little.
  await new Promise((resolve) => setTimeout(resolve));
  expect(machines.dispatched).toHaveLength(1);
  publish({ state: previewing });
  await selecting;
  expect(machines.dispatched[1]).toMatchObject({ encodedEvent: { versionId: "bbbb" } });
});

test("a restore drops a selection that still waits", async () => {
  const { machines, client, publish } = await connect();
  publish({ state: previewing });
  machines.answer = () => ({ kind: "applied" });
  const selecting = client.send(appId, { type: "SELECT_VERSION", versionId: "bbbb" });
  // The restore outdates the selection before its first await, so the selection finds itself
  // unwanted when it resumes.
  await client.send(appId, { type: "RESTORE", appId, versionId: "aaaa" });
  await selecting;
  expect(machines.dispatched).toMatchObject([{ encodedEvent: { type: "RESTORE" } }]);
});

test("a version whose checkout fails is no longer shown as viewed, and the history stays", async () => {
  const { machines, client, publish } = await connect();
  machines.answer = () => ({ kind: "applied" });
  await client.send(appId, { type: "SELECT_VERSION", versionId: "aaaa" });
  // Nothing is checked out yet, as during a first checkout that starts from the branch.
  const onBranch = { ...session, checkedOutVersionId: null };
  publish({ state: { type: "checking-out", session: onBranch } });
  expect(selectDiffTargetVersionId(client.getState(appId))).toBe("aaaa");

  // Back to browsing without a target: this is how the failed checkout reaches the window.
  publish({ state: { type: "browsing", session: { ...onBranch, targetVersionId: null } } });
  expect(selectDiffTargetVersionId(client.getState(appId))).toBeNull();
  expect(client.panes.isPaneVisible(appId)).toBe(true);

  // The failed selection must not keep another version's diff from opening.
  await client.send(appId, { type: "VIEW_VERSION_DIFF", appId, versionId: "bbbb", file: null });
  expect(selectDiffTargetVersionId(client.getState(appId))).toBe("bbbb");
});

test("when a second version's checkout fails, the first is shown again and its files can be chosen", async () => {
  const { machines, client, publish } = await connect();
  machines.answer = () => ({ kind: "applied" });
  publish({ state: previewing });
  await client.send(appId, { type: "SELECT_VERSION", versionId: "bbbb" });
  publish({ state: { type: "checking-out", session: { ...session, targetVersionId: "bbbb" } } });
  await client.send(appId, { type: "SELECT_DIFF_FILE", file: { versionId: "bbbb", path: "b.ts" } });

  // The host returns to "aaaa" although the pane last selected "bbbb"; the host's state has to
  // win.
  publish({ state: previewing });
  expect(selectDiffTargetVersionId(client.getState(appId))).toBe("aaaa");
  // The chosen file belonged to "bbbb", so it must not be carried over to "aaaa".
  expect(selectDiffFile(client.getState(appId))).toBeNull();
  const file = { versionId: "aaaa", path: "a.ts" };
  await client.send(appId, { type: "SELECT_DIFF_FILE", file });
  expect(selectDiffFile(client.getState(appId))).toEqual(file);
});

test("a refused selection gives its lease back, unless that version is the previewed one", async () => {
  const { host, machines, client, publish } = await connect();
  publish({ state: previewing });
  // Both selections get this same receipt; only the comparison with the host's target tells them
  // apart.
  machines.answer = () => ({ kind: "ignored", reason: "no-change" });
  await expect(client.send(appId, { type: "SELECT_VERSION", versionId: "bbbb" })).rejects.toThrow(
    "not accepted",
  );
  // The lease was acquired before the dispatch and is released once. The pane stays hidden because
  // it is updated after acceptance.
  expect([host.take(release).length, client.panes.isPaneVisible(appId)]).toEqual([1, false]);

  // "aaaa" is the target already, so the ignored event counts as success, the lease is kept and
  // `wait` has nothing to wait for.
  await client.send(appId, { type: "SELECT_VERSION", versionId: "aaaa" }, { wait: true });
  expect([host.take(release).length, client.panes.isPaneVisible(appId)]).toEqual([0, true]);
});

test("closing the diff of a version that is checked out leaves the history open", async () => {
  const { machines, client, publish } = await connect();
  machines.answer = () => ({ kind: "applied" });
  await client.send(appId, { type: "SELECT_VERSION", versionId: "aaaa" });
  publish({ state: previewing });
  await client.send(appId, { type: "CLOSE_VERSION_DIFF" });
  // The diff and the viewed version are separate: closing the first must leave the second in
  // place.
  expect(selectDiffTargetVersionId(client.getState(appId))).toBeNull();
  expect(selectViewedVersionId(client.getState(appId))).toBe("aaaa");
  expect(client.panes.isPaneVisible(appId)).toBe(true);
});
