/*
 * Tests the run manager against a host double: how requests end, when a conflict leads to a second
 * try, and when nothing needs to be sent. The last two tests also connect it to the preview
 * frames. In each test `answer` sets the host's reply, `setRun` changes the run, `settle` ends the
 * operation and `intents` lists what was sent.
 */
import { createStore } from "jotai";
import { beforeEach, expect, test } from "vitest";
import { RemoteMachineClient } from "#ui/machines/remote-client.ts";
import { followAppRuns } from "../preview/frame/follow-app-runs.ts";
import { PreviewIframeManager } from "../preview/frame/manager.ts";
import { AppRunRemoteManager } from "./manager.ts";
import { TestRunHost } from "./test-support/test-run-host.ts";

let host: TestRunHost;
let manager: AppRunRemoteManager;

beforeEach(() => {
  host = new TestRunHost();
  const client = new RemoteMachineClient(host);
  client.start();
  manager = new AppRunRemoteManager(client);
  // Vitest runs the returned function after each test, so no client outlives its host.
  return () => client.dispose();
});

const start = () => manager.dispatch(1, { type: "START", startedAt: 5 });
const conflict = { kind: "rejected", reason: "revision-conflict" } as const;

test("a request ends with its operation, and rejects when that failed", async () => {
  // Not awaited here, because the promise stays open until the host settles the operation below.
  const started = start();
  await expect.poll(() => host.intents()).toMatchObject([{ type: "START", expectedRevision: 0 }]);
  host.settle("failed");
  await expect(started).rejects.toThrow("App runtime operation failed");
});

test("a start that lost against another window's is done", async () => {
  host.answer = () => {
    // The other window's start is in place before the refusal, so the manager finds the app
    // already starting and needs no second request.
    host.setRun({ phase: "starting" });
    return conflict;
  };
  await start();
  expect(host.intents()).toHaveLength(1);
});

test("a start that conflicts while the app stays idle is sent once more, and only once", async () => {
  host.answer = () => conflict;
  await expect(start()).rejects.toThrow("App run request rejected: revision-conflict");
  // Two different ids show that the second try is a new operation and not the first one repeated.
  expect(new Set(host.intents().map(({ operationId }) => operationId)).size).toBe(2);
});

test("a restart is sent again when only the pages were updated meanwhile, not when the run is another one", async () => {
  // Changes the run, refuses one request and accepts those after it. The new answer is set before
  // the conflict is returned, so a second try would succeed.
  const refuseOnce = (run: Parameters<TestRunHost["setRun"]>[0]) => {
    host.answer = () => {
      host.setRun(run);
      host.answer = () => ({ kind: "applied" });
      return conflict;
    };
  };
  const restart = () => manager.dispatch(1, { type: "REBUILD", startedAt: 5 });
  refuseOnce({ hotUpdates: 1 });
  const restarted = restart();
  await expect.poll(() => host.intents()).toHaveLength(2);
  host.settle("succeeded");
  await restarted;

  // Another operation now owns the run. The host would accept a second try, so the rejection shows
  // that the manager made none.
  refuseOnce({ invocationRef: { kind: "app-run", entityKey: 1, operationId: "other" } });
  await expect(restart()).rejects.toThrow("App run request rejected: revision-conflict");
});

test("a start leaves an app alone that has its page, which other windows may show", async () => {
  manager.subscribeKey(1, () => {});
  // The run must be changed only after the subscription has reached the host, since the manager
  // learns of the page through it.
  await expect.poll(() => host.countSubscriptions()).toBe(1);
  const [originalUrl, appUrl] = ["http://localhost:1", "http://localhost:2"];
  host.setRun({ phase: "ready", url: { appUrl, originalUrl, mode: "host" } });
  await start();
  expect(host.intents()).toEqual([]);
});

test("a stop sends nothing when nothing runs, and a lost connection is no error", async () => {
  await manager.dispatch(1, { type: "STOP", startedAt: 5 });
  expect(host.intents()).toEqual([]);
  host.answer = () => {
    // Nothing settles the operation in this test, so the lost connection alone has to end the
    // start.
    host.travel = () => new Promise(() => {});
    host.setStatus("disconnected");
    return { kind: "applied" };
  };
  await start();
});

test("the frame is reset once for each restart, and shows the error of a failed one", async () => {
  const frames = new PreviewIframeManager(createStore());
  followAppRuns(manager, frames);
  manager.subscribeKey(1, () => {});
  await expect.poll(() => host.countSubscriptions()).toBe(1);
  const historyAfter = async (operationId: string) => {
    // Puts one entry into the history, so that a reset shows as a length of 0.
    frames.send(1, { type: "NAVIGATE", url: "http://localhost:1/a" });
    const invocationRef = { kind: "app-run", entityKey: 1, operationId } as const;
    host.setRun({ phase: "starting", operation: "restart", invocationRef });
    await expect.poll(() => manager.getSnapshot(1).invocationRef).toEqual(invocationRef);
    return frames.getSnapshot(1).history.length;
  };
  // The first "a" resets the frame. The second is the same operation, so the new entry stays and
  // the length is 1. "b" is another restart and resets it again.
  expect([await historyAfter("a"), await historyAfter("a"), await historyAfter("b")]).toEqual([
    0, 1, 0,
  ]);

  host.setRun({ phase: "errored", operationError: { message: "No Docker" } });
  await expect
    .poll(() => frames.getSnapshot(1).error)
    .toEqual({ message: "No Docker", source: "velkrin-studio-app" });
});

test("an error that the page has found in an update outlasts the word of the server on it", async () => {
  const frames = new PreviewIframeManager(createStore());
  followAppRuns(manager, frames);
  manager.subscribeKey(1, () => {});
  await expect.poll(() => host.countSubscriptions()).toBe(1);
  const run = async (hotUpdates: number) => {
    host.setRun({ phase: "ready", hotUpdates });
    await expect.poll(() => manager.getSnapshot(1).hotUpdates).toBe(hotUpdates);
  };
  await run(1);
  // The order is the point: the page first says that it takes updates, then reports its error, and
  // only then does the host count the second update. That count must not clear the error.
  frames.send(1, { type: "PAGE_TAKES_UPDATES" });
  frames.send(1, { type: "IFRAME_ERROR", source: "preview-app", message: "No such module" });
  await run(2);
  expect(frames.getSnapshot(1).error?.message).toBe("No such module");
});
