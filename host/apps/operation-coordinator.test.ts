/*
 * Checks in which order the coordinator starts operations that get in each other's way, what it
 * reports as awaited and how a deletion takes over an app. `begin` starts work that lasts until
 * its function in `finish` is called, and `started` records the order in which work began. A test
 * thus ends one operation at a time, lets things settle and compares. What is still open
 * afterwards is ended by the teardown, which then waits for all runs.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  AppDeletionInProgressError,
  AppOperationCoordinator,
  type AppOperationRequest,
  readResourceClaim,
} from "./operation-coordinator.ts";
import { activeRecordingSessions } from "./recording-holds.ts";

let coordinator: AppOperationCoordinator;
let started: string[];
let finish: Record<string, () => void>;
let runs: Promise<unknown>[];
let awaited: string | undefined;
beforeEach(() => {
  // Undefined is reported as well, so this holds the latest report and not the last operation that
  // was named.
  coordinator = new AppOperationCoordinator((_, work) => (awaited = work));
  started = [];
  finish = {};
  runs = [];
});
afterEach(async () => {
  // Operations still in the queue have their function too; calling it early lets them end as soon
  // as they start.
  for (const end of Object.values(finish)) end();
  await Promise.all(runs);
  activeRecordingSessions.clear();
});

/** Begins an operation that lasts until `finish[name]` is called. */
function begin(name: string, ...resources: AppOperationRequest["resources"]): void {
  const { promise, resolve } = Promise.withResolvers<void>();
  finish[name] = resolve;
  const work = () => {
    started.push(name);
    return promise;
  };
  runs.push(coordinator.run({ appId: 1, operation: name, resources }, work));
}
/**
 * A timer fires after the pending promise callbacks, so whatever could start by then has started.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve));
const readPath = readResourceClaim("app-path");

test("readers share, a writer waits for them, and no later reader passes the writer", async () => {
  begin("reader 1", readPath);
  begin("reader 2", readPath);
  // Claims both ways count as one claim for writing.
  begin("writer", readPath, "app-path");
  begin("late reader", readPath);
  begin("media", "media");
  // Work starts in a later microtask even when nothing is in its way, so the caller goes on first.
  expect(started).toEqual([]);
  await settle();
  // The late reader would get along with the running ones, but the writer is in line before it.
  // Media conflicts with nobody.
  expect(started).toEqual(["reader 1", "reader 2", "media"]);
  finish["reader 1"]!();
  await settle();
  expect(started).toHaveLength(3);
  finish["reader 2"]!();
  await settle();
  expect(started.slice(3)).toEqual(["writer"]);
  finish.writer!();
  await settle();
  expect(started.slice(4)).toEqual(["late reader"]);
});

test("says what others wait for, but not to a second start, whose preview shows it", async () => {
  begin("app-runtime:start", "runtime");
  // The second `begin` puts its own function under the same name. Without this one the first start
  // would never end, and the teardown would wait forever.
  const first = finish["app-runtime:start"]!;
  await settle();
  begin("app-runtime:start", "runtime");
  expect(awaited).toBeUndefined();
  begin("delete-packages", "runtime");
  // The report comes within the call to `run`, so there is nothing to wait for.
  expect(awaited).toBe("app-runtime:start");
  first();
});

test("a failure reaches its caller alone", async () => {
  const request: AppOperationRequest = { appId: 1, operation: "commit", resources: ["repository"] };
  const failing = coordinator.run(request, () => Promise.reject(new Error("No space")));
  // Queued behind the failing one, it starts only if a failure gives the claim back.
  const next = coordinator.run(request, () => "done");
  await expect(failing).rejects.toThrow("No space");
  expect(await next).toBe("done");
  expect(coordinator.isBusy(1, ["repository"])).toBe(false);
});

test("an app is busy for those who would have to wait", async () => {
  expect(coordinator.isBusy(1, ["media"])).toBe(false);
  begin("reader", readPath);
  // An operation counts from its admission, before its work begins. Two reads don't conflict, and
  // nobody has media.
  expect(coordinator.isBusy(1, [readPath, "media"])).toBe(false);
  expect(coordinator.isBusy(1, ["app-path"])).toBe(true);
  expect(coordinator.isBusy(2, ["app-path"])).toBe(false);
});

test("a deletion lets admitted work end, refuses new work and has the app for itself", async () => {
  begin("commit", "repository");
  // Already in the queue when the deletion begins, so it still gets its turn.
  begin("waiting", "repository");
  const deletion = coordinator.beginAppDeletion(1);
  expect(() => coordinator.beginAppDeletion(1)).toThrow(AppDeletionInProgressError);
  const read = { appId: 1, operation: "read", resources: [readPath] };
  await expect(coordinator.run(read, () => {})).rejects.toMatchObject({
    message: "App is temporarily unavailable",
    kind: "precondition",
  });
  await expect(deletion.runExclusive(() => {})).rejects.toThrow("must drain admitted operations");

  const drained = deletion.drain().then(() => started.push("drained"));
  finish.commit!();
  await settle();
  // The app isn't drained yet: the end of the first operation has only let the second one start.
  expect(started).toEqual(["commit", "waiting"]);
  finish.waiting!();
  await drained;

  const step = deletion.runExclusive(async () => {
    await expect(deletion.runExclusive(() => {})).rejects.toThrow("already has an exclusive");
    expect(() => deletion.release()).toThrow("cannot be released during an exclusive operation");
    return "deleted";
  });
  expect(await step).toBe("deleted");
  deletion.release();
  // Releasing twice does nothing, while the other methods throw once the right is gone.
  deletion.release();
  await expect(deletion.drain()).rejects.toThrow("ownership is no longer active");

  const second = coordinator.beginAppDeletion(1);
  // An old handle must not end the deletion of its successor; if it did, `drain` below would
  // throw.
  deletion.release();
  await second.drain();
  second.release();
  expect(await coordinator.run(read, () => "free")).toBe("free");
});

test("a part of an operation passes those who wait for the whole, also during a deletion", async () => {
  const { promise: others, resolve: othersWait } = Promise.withResolvers<void>();
  const whole = { appId: 1, operation: "turn", resources: [readPath] };
  const part = { ...whole, resources: [readPath, "files" as const] };
  const running = coordinator.run(whole, async () => {
    await others;
    // The rename waits for the turn, and the turn for this part. If the part also queued behind
    // the rename, none of them would ever end. The deletion lets it in because the turn is still
    // active.
    await coordinator.run(part, () => started.push("part"));
  });
  begin("rename", "app-path");
  const deletion = coordinator.beginAppDeletion(1);
  othersWait();
  await running;
  deletion.release();
  await settle();
  // The rename was admitted before the deletion began, so it wasn't refused.
  expect(started).toEqual(["part", "rename"]);
});

test("a part of an operation also passes the waiting parts of others", async () => {
  const run = (
    operation: string,
    work: () => unknown,
    ...resources: AppOperationRequest["resources"]
  ) => coordinator.run({ appId: 1, operation, resources }, async () => work());
  const changeFiles = (name: string, between: () => Promise<unknown> = settle) =>
    run(
      name,
      async () => {
        await between();
        // Claims the files again inside an operation that has them. The other calls in the queue
        // wait for that operation, so this one has to go in front of them.
        await run(`${name}'s record`, () => started.push(name), "files");
      },
      "files",
    );
  // An agent's turn, of which two calls change files, and the user beside it.
  const turn = run(
    "turn",
    () => Promise.all([changeFiles("first call"), changeFiles("second call")]),
    readPath,
  );
  await Promise.all([turn, run("user", () => changeFiles("user"), readPath)]);
  // Which call comes first doesn't matter, only that all three get to their record.
  expect(started).toHaveLength(3);
});

test("nobody has the files while he waits for something else", async () => {
  begin("command", "repository");
  begin("commit", "repository", "files");
  begin("save", readPath, "files");
  await settle();
  // The commit waits for the repository and claims the files only after that, so the save isn't
  // held up by it.
  expect(started).toEqual(["command", "save"]);

  // Another app, so the operations above don't interfere.
  const files = { appId: 2, operation: "write", resources: ["files" as const] };
  const commit = { ...files, operation: "commit", resources: ["repository" as const] };
  await expect(coordinator.run(files, () => coordinator.run(commit, () => {}))).rejects.toThrow(
    '"commit" must claim "repository" before the files',
  );
  // Claiming again what the outer operation already holds is allowed.
  expect(await coordinator.run(files, () => coordinator.run(files, () => "again"))).toBe("again");
});

test("a recording refuses the operations that say so", async () => {
  const request = { appId: 1, operation: "copy-app", resources: [readPath] };
  const refused = { ...request, refuseWhenRecording: "duplicate this app" };
  // Entered by hand, as no real recording runs; the teardown clears it.
  activeRecordingSessions.set(1, {
    appId: 1,
    stop() {},
    done: Promise.resolve({ envRestored: true }),
  });
  await expect(coordinator.run(refused, () => {})).rejects.toMatchObject({
    message:
      "Stop the recording session before you duplicate this app — it's holding this app while it records.",
    kind: "precondition",
  });
  // Without `refuseWhenRecording` the same request runs despite the recording.
  expect(await coordinator.run(request, () => "copied")).toBe("copied");
});
