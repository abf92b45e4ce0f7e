/*
 * Helpers for tests that drive the version preview through a test window. `openPreview` subscribes
 * to the remote machine of one app and keeps its latest snapshot in a closure. Starting an intent
 * dispatches an event with that snapshot's revision, and `run` then waits until a snapshot names
 * the operation as settled. Other helpers commit files to a test app, or give a new one the folder
 * and checkpoint of an interrupted app.
 */
import { randomUUID } from "node:crypto";
import { EventEmitter, once } from "node:events";
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, vi } from "vitest";
import {
  distributedMachineContracts,
  distributedMachineEvents,
} from "#bridge/contracts/distributed-machine.ts";
import {
  versionContracts,
  versionPreviewEvents,
  type VersionPreviewResult,
} from "#bridge/contracts/version.ts";
import type { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import {
  type VersionPreviewIntent,
  type VersionPreviewSnapshot,
  versionPreviewWindowMachine,
} from "#bridge/shared/machines/version-preview.ts";
import type { CodeReturn } from "#bridge/shared/preview-page/messages.ts";
import type { RemoteSnapshotEnvelope } from "#bridge/shared/remote-protocol/records.ts";
import { commitAll } from "#testing/repository.ts";
import type { TestApp, TestHost } from "#testing/host.ts";

/**
 * The conditional type applies `Omit` to each intent by itself; on the whole union it would keep
 * just the keys that all intents share. The operation id is left out because `start` makes it.
 */
type Intent<Any = VersionPreviewIntent> = Any extends unknown ? Omit<Any, "operationId"> : never;

const patience = { interval: 10 };

/** Returns the new commit. */
export function commit(app: TestApp, files: Record<string, string>, message = "Change"): string {
  app.write(files);
  return commitAll(app.folder, message);
}

export const checkpointFile = (userData: string, appId: number) =>
  join(userData, "state-machines", `version-preview-${appId}.json`);

/** An app that nobody has opened since the start, with the folder and checkpoint that a kill left. */
export function addInterruptedApp(host: TestHost, folder: string, checkpoint: string): TestApp {
  const app = host.addApp();
  // The new app's own folder goes first, as `cpSync` merges into an existing folder and would
  // leave its files among the copied ones.
  rmSync(app.folder, { recursive: true });
  cpSync(folder, app.folder, { recursive: true });
  if (existsSync(checkpoint)) {
    const file = checkpointFile(host.userData, app.id);
    // The checkpoint carries the id of the app it was written for. If the new app has id 7,
    // `"appId":3` becomes `"appId":7`, in line with the file name. The pattern expects JSON
    // without spaces.
    const text = readFileSync(checkpoint, "utf8").replaceAll(/"appId":\d+/g, `"appId":${app.id}`);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
  }
  return app;
}

/** The version preview of an app as one window of `startTestHost` follows it. */
export async function openPreview(window: TestWindow, appId: number) {
  const { id: machineId, remote } = versionPreviewWindowMachine;
  const address = { protocolVersion: remote.protocolVersion, machineId, encodedKey: { appId } };
  let snapshot = remote.unavailableSnapshot({ appId });
  const changes = new EventEmitter();
  const take = (envelope: RemoteSnapshotEnvelope) => {
    const next = envelope.encodedState as VersionPreviewSnapshot;
    const isOurs = envelope.machineId === machineId && next.appId === appId;
    // The answer to the subscription may come after a later snapshot.
    if (isOurs && next.revision >= snapshot.revision) snapshot = next;
    // Sent for ignored envelopes too, so a waiter must look at the snapshot again, as the loop in
    // `run` does.
    changes.emit("snapshot");
  };
  // Listening begins before the subscription is requested, so that a snapshot sent in the meantime
  // isn't missed.
  window.listen(distributedMachineEvents.snapshot.channel, (sent) =>
    take(sent as RemoteSnapshotEnvelope),
  );
  take(await window.request(distributedMachineContracts.subscribe, address));

  async function start(intent: Intent): Promise<string> {
    // The id goes into the event and back to the caller, which is how `run` recognises the
    // settlement and the result of its own operation.
    const operationId = randomUUID();
    const receipt = await window.request(distributedMachineContracts.dispatch, {
      ...address,
      messageId: randomUUID(),
      expectedRevision: snapshot.revision,
      encodedEvent: { ...intent, operationId },
    });
    expect(receipt).toMatchObject({ kind: "applied" });
    return operationId;
  }

  const results = () =>
    (window.received(versionPreviewEvents.previewResult.channel) as VersionPreviewResult[]).filter(
      (result) => result.appId === appId,
    );

  return {
    get state() {
      return snapshot.state;
    },
    start,
    results,
    /** Waits for the end of the operation, and returns what the window was told. */
    async run(intent: Intent) {
      const operationId = await start(intent);
      // Not `vi.waitUntil`: the host of the kill test runs this outside of a test.
      while (snapshot.lastSettlement?.operationId !== operationId) await once(changes, "snapshot");
      // If several results carry the id, the last one counts; if none does, the spreads add
      // nothing and an empty object is returned. Fields of the notification win over fields of the
      // result with the same name.
      const result = results().findLast((one) => one.operationId === operationId);
      return { ...result, ...result?.notification };
    },
    // Looks every 10 ms for a state of one of the types, so a state that is left again between two
    // looks can be missed.
    reaches: (...types: VersionPreviewSnapshot["state"]["type"][]) =>
      vi.waitFor(() => expect(types).toContain(snapshot.state.type), patience),
    acquire: () => window.request(versionContracts.acquirePreviewWindowInterest, { appId }),
    release: () =>
      window.request(versionContracts.releasePreviewWindowInterest, {
        appId,
        operationId: randomUUID(),
        exit: { type: "close" },
      }),
  };
}

/** What the pages of the app have last heard in this window. */
export const readCodeReturn = (window: TestWindow) =>
  (window.received(versionPreviewEvents.codeReturned.channel) as { codeReturn: CodeReturn }[]).at(
    -1,
  )!.codeReturn;
