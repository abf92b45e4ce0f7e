/*
 * Drives the GitHub operations of one app through the requests and snapshots that a window uses,
 * so that tests can ask for an operation and wait for its outcome. Each matching snapshot replaces
 * the held one, and waiting code is woken to look at it again. Every event sent carries the
 * revision of the snapshot held at that moment.
 */
import { randomUUID } from "node:crypto";
import { EventEmitter, once } from "node:events";
import { expect, vi } from "vitest";
import {
  distributedMachineContracts,
  distributedMachineEvents,
} from "#bridge/contracts/distributed-machine.ts";
import type { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import {
  type GitHubOp,
  type GitHubOpsIntent,
  type GitHubOpsSnapshot,
  gitHubOpsWindowMachine,
} from "#bridge/shared/machines/github-ops.ts";
import type { RemoteSnapshotEnvelope } from "#bridge/shared/remote-protocol/records.ts";

const patience = { interval: 10 };

/** The operations of an app as one window of `startTestHost` follows them. */
export async function openGitHubOps(window: TestWindow, appId: number) {
  const { id: machineId, remote } = gitHubOpsWindowMachine;
  const address = { protocolVersion: remote.protocolVersion, machineId, encodedKey: { appId } };
  let snapshot = remote.unavailableSnapshot({ appId });
  const changes = new EventEmitter();
  const take = (envelope: RemoteSnapshotEnvelope) => {
    const next = envelope.encodedState as GitHubOpsSnapshot;
    // An envelope of another machine or app leaves the snapshot alone but still wakes the waiters,
    // which check the state again.
    if (envelope.machineId === machineId && next.appId === appId) snapshot = next;
    changes.emit("snapshot");
  };
  // Listening starts before the subscription, so a snapshot sent in between is not lost.
  window.listen(distributedMachineEvents.snapshot.channel, (sent) =>
    take(sent as RemoteSnapshotEnvelope),
  );
  take(await window.request(distributedMachineContracts.subscribe, address));

  const send = (encodedEvent: GitHubOpsIntent) =>
    window.request(distributedMachineContracts.dispatch, {
      ...address,
      messageId: randomUUID(),
      expectedRevision: snapshot.revision,
      encodedEvent,
    });
  const request = (op: GitHubOp) =>
    send({
      type: "OP_REQUESTED",
      op,
      operationId: randomUUID(),
      ...(snapshot.activeInvocationRef && { activeInvocationRef: snapshot.activeInvocationRef }),
    });
  // A conflict is busy only while its resolution is being checked; otherwise it counts as settled,
  // although it is still unresolved.
  const isBusy = ({ state }: GitHubOpsSnapshot) =>
    state.type === "conflicted" ? state.resolution === "checking" : state.type === "running";
  async function settled() {
    // The state is checked before the first wait, so this returns at once when nothing is running.
    while (isBusy(snapshot)) await once(changes, "snapshot");
    return snapshot.state;
  }

  return {
    get snapshot() {
      return snapshot;
    },
    send,
    request,
    settled,
    /** Returns the state after the operation and its follow-up. */
    async run(op: GitHubOp) {
      expect(await request(op)).toMatchObject({ kind: "applied" });
      return settled();
    },
    reaches: (state: object) =>
      vi.waitFor(() => expect(snapshot.state).toMatchObject(state), patience),
    /** Hands the conflicts to a chat, lets `turn` stand for its work, and returns the verified state. */
    async resolveInChat(chatId: number, turn: () => unknown) {
      // One claim ties the first two events together; the last one names only the chat.
      const claimId = randomUUID();
      await send({ type: "RESOLVE_WITH_AI_STARTED", claimId });
      await send({ type: "CONFLICT_RESOLUTION_STARTED", claimId, chatId });
      await turn();
      await send({ type: "CONFLICT_RESOLUTION_FINISHED", chatId });
      return settled();
    },
  };
}
