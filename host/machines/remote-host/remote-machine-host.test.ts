/*
 * Checks what windows get from a remote machine host: snapshots, receipts, refusals and operation
 * outcomes. The tests call the host directly, without the contract handlers, and pass the window
 * as the sender themselves. `setUp` builds a fresh actor host and remote host with optional
 * machine rules and limits. Usually a test first lets a window watch an actor, since a dispatch to
 * an unwatched one is rejected, then sends intents and looks at receipts, pushed counts and
 * remaining subscriptions. Where timing matters, authorization or work hangs on a promise that the
 * test settles itself.
 */
import { describe, expect, test, vi } from "vitest";
import { distributedMachineEvents as events } from "#bridge/contracts/distributed-machine.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import { defaultClock } from "#bridge/shared/state/clock.ts";
import { ActorHost } from "../actor-host.ts";
import type { MachineDefinition } from "../definition.ts";
import { createRemoteMachineManifest } from "../manifest.ts";
import {
  type CounterTypes,
  createCounterMachine,
  createTrackedCounterMachine,
} from "../test-support/test-machine.ts";
import { RemoteMachineHost, type RemoteMachineHostOptions } from "./remote-machine-host.ts";

type Remote = MachineDefinition<CounterTypes>["remote"];

/**
 * Serves both as the key of the actor and, unless a test overrides it, as the encoded key in
 * addresses.
 */
const key = { id: 1 };
const add = { type: "ADD", by: 1 };
const work = { type: "WORK", operationId: "a" };

/** A plain and a tracked counter, whose work ends when the test says so. */
function setUp(rules: Partial<Remote> = {}, limits: RemoteMachineHostOptions["limits"] = {}) {
  // Every start of work replaces this function, so a test can end only the work that was started
  // last.
  let finish = () => {};
  const startWork = () =>
    new Promise<void>((resolve) => {
      finish = resolve;
    });
  const tracked = createTrackedCounterMachine(startWork);
  const machines = [createCounterMachine(startWork), tracked.machine].map((machine) => ({
    ...machine,
    remote: { ...machine.remote, ...rules },
  }));
  const actors = new ActorHost({ placement: "main", clock: defaultClock, ids: defaultIdSource });
  const reports: unknown[] = [];
  const remote = new RemoteMachineHost({
    host: actors,
    manifest: createRemoteMachineManifest(machines),
    windows: windowRegistry,
    clock: defaultClock,
    limits,
    reportError: (error) => reports.push(error),
  });

  const addressOf = (machineId = "counter", encodedKey: unknown = key) => ({
    protocolVersion: 1,
    machineId,
    encodedKey,
  });
  let messages = 0;
  // Each call gets a message id of its own, so two calls are two messages unless a test sets
  // `messageId`. The envelope is spread last and can replace any field, or blank one with
  // undefined. By default no expected actor or revision is named.
  const dispatch = (window: TestWindow, encodedEvent: unknown, envelope: object = {}) =>
    remote.dispatch(window, {
      ...addressOf(),
      messageId: `message ${++messages}`,
      encodedEvent,
      ...envelope,
    });
  // The default window is made anew for each call, so two plain calls give two windows on the same
  // actor.
  const watch = async (window = new TestWindow(), machineId = "counter") => {
    const snapshot = await remote.subscribe(window, addressOf(machineId));
    return { window, snapshot };
  };
  return {
    actors,
    remote,
    operations: tracked.operations,
    reports,
    addressOf,
    dispatch,
    watch,
    // Looks the variable up when called. Returning `finish` itself would hand out the initial
    // empty function, even after work had started.
    finish: () => finish(),
  };
}

/**
 * Reads the pushed snapshots only. The one that answers a subscription is not among them, so a
 * first add shows up as [1] and not [0, 1].
 */
const counts = (window: TestWindow) =>
  window
    .received(events.snapshot.channel)
    .map((envelope) => (envelope as { encodedState: { count: number } }).encodedState.count);

/** Lets a test decide how long an authorization takes. */
function slowAuthorization() {
  const waiting: (() => void)[] = [];
  return {
    authorize: () => new Promise<void>((resolve) => waiting.push(resolve)),
    asked: () => waiting.length,
    allow: () => {
      // Empties the list while letting everyone through. An authorization asked for later waits
      // for the next `allow`.
      for (const resolve of waiting.splice(0)) resolve();
    },
  };
}

describe("a window that watches an actor", () => {
  test("gets the present snapshot, then every later one, then the end", async () => {
    const { actors, watch, dispatch } = setUp();
    const { window, snapshot } = await watch();
    expect(snapshot).toMatchObject({ revision: 0, encodedState: { count: 0 } });
    // The second window joins the same actor, so both adds reach both windows, whoever sent them.
    const other = await watch();
    await dispatch(window, add);
    await dispatch(other.window, add);
    expect([counts(window), counts(other.window)]).toEqual([
      [1, 2],
      [1, 2],
    ]);
    await actors.disposeKey("counter", key);
    expect(window.received(events.disposed.channel)).toMatchObject([
      { actorInstanceId: snapshot.actorInstanceId, finalRevision: 2 },
    ]);
    // The key is free again after the disposal, and the new subscription gets a new actor
    // instance.
    const next = await watch(window);
    expect(next.snapshot.actorInstanceId).not.toBe(snapshot.actorInstanceId);
  });

  test("is authorized once for subscriptions that come together", async () => {
    const authorizeSubscribe = vi.fn<Remote["authorizeSubscribe"]>();
    const { remote, addressOf } = setUp({ authorizeSubscribe });
    const window = new TestWindow();
    // Both requests start before either is awaited, so the second one finds the first still under
    // way.
    const answers = [1, 2].map(() => remote.subscribe(window, addressOf()));
    const [first, second] = await Promise.all(answers);
    expect(first).toEqual(second);
    expect(authorizeSubscribe).toHaveBeenCalledTimes(1);
    await remote.subscribe(window, addressOf());
    // Subscriptions are not counted: a single call ends what three requests asked for.
    await remote.unsubscribe(window, addressOf());
    expect(remote.inspectSubscriptions()).toEqual([]);
  });

  // Each row gives an event that happens while the authorization is still open and the message
  // with which the subscription must then fail.
  test.each<[string, (set: ReturnType<typeof setUp>, window: TestWindow) => unknown, string]>([
    [
      "unsubscribes",
      ({ remote, addressOf }, window) => remote.unsubscribe(window, addressOf()),
      "Remote machine subscription was cancelled",
    ],
    ["closes", (_, window) => window.destroy(), "Remote machine subscription was cancelled"],
    [
      "loses its machine",
      ({ actors }) => actors.disposeMachine("counter"),
      "Remote machine lifecycle changed during subscription authorization",
    ],
  ])("leaves nothing behind when it %s while it is authorized", async (_, end, message) => {
    const { authorize, allow } = slowAuthorization();
    const set = setUp({ authorizeSubscribe: authorize });
    const window = new TestWindow();
    // The expectation is attached before the event, because the request may reject before `allow`
    // is called and would otherwise have no handler yet.
    const refusal = expect(set.remote.subscribe(window, set.addressOf())).rejects.toThrow(message);
    await end(set, window);
    // The authorization succeeds only now, and this late success must not bring the subscription
    // back.
    allow();
    await refusal;
    expect(set.remote.inspectSubscriptions()).toEqual([]);
    expect(set.remote.inspectPendingSubscriptions()).toEqual([]);
  });

  test.each(["crash", "reload"] as const)("no longer does so after a %s", async (end) => {
    const { remote, watch } = setUp();
    const { window } = await watch();
    window[end]();
    expect(remote.inspectSubscriptions()).toEqual([]);
    // The same window object with the same id can subscribe again, so a crash or reload ends its
    // subscriptions but does not shut it out.
    await watch(window);
    expect(remote.inspectSubscriptions()).toMatchObject([{ windows: [window.id] }]);
  });

  test("has a limit that counts actors, not subscriptions", async () => {
    const { remote, addressOf } = setUp({}, { subscriptionsPerWindow: 2 });
    const window = new TestWindow();
    const subscribe = (id: number) => remote.subscribe(window, addressOf("counter", { id }));
    await subscribe(1);
    // Not awaited on purpose. Actor 1 is watched and actor 2 is still pending, and together they
    // fill the limit of 2, so the third is refused.
    const second = subscribe(2);
    await expect(subscribe(3)).rejects.toThrow("Remote machine subscription limit exceeded");
    await second;
    // Actor 1 already has its place, so asking for it again succeeds even at the limit.
    await subscribe(1);
  });

  test.each<[string, object, string, Partial<Remote>?]>([
    ["an unknown machine", { machineId: "toaster" }, "Unknown remote machine: toaster"],
    ["a wrong key", { encodedKey: { id: 1, more: 1 } }, "Invalid remote machine key"],
    ["a huge key", { encodedKey: "x".repeat(70_000) }, "address exceeds the transport limit"],
    ["another protocol", { protocolVersion: 2 }, "protocol mismatch; reload the renderer"],
    [
      "a huge snapshot",
      {},
      "exceeds the transport limit for counter",
      { maxSnapshotEnvelopeBytes: 9 },
    ],
  ])("is refused %s", async (_, change, message, rules) => {
    const { remote, addressOf } = setUp(rules);
    const window = new TestWindow();
    // The change is laid over a valid address, so each row differs from a good request in one
    // respect only.
    await expect(remote.subscribe(window, { ...addressOf(), ...change })).rejects.toThrow(message);
    expect(remote.inspectSubscriptions()).toEqual([]);
    // A protocol mismatch is also announced to the window as an event, besides the failed request.
    if ("protocolVersion" in change)
      expect(window.received(events.protocolMismatch.channel)).toEqual([
        { machineId: "counter", expectedProtocolVersion: 1, receivedProtocolVersion: 2 },
      ]);
  });
});

describe("a dispatch", () => {
  test("is done once, however often its message comes", async () => {
    const { authorize, allow } = slowAuthorization();
    const { dispatch, watch } = setUp({ authorizeDispatch: authorize });
    const { window } = await watch();
    const first = dispatch(window, add, { messageId: "m" });
    const second = dispatch(window, add, { messageId: "m" });
    // The same message id with another content. It is awaited before `allow`, so the conflict must
    // be noticed without waiting for the authorization of the first.
    const forged = dispatch(window, { type: "ADD", by: 1000 }, { messageId: "m" });
    expect(await forged).toMatchObject({ kind: "rejected", reason: "invalid-event" });
    allow();
    expect(await first).toMatchObject({ kind: "applied", revision: 1, messageId: "m" });
    expect(await second).toEqual(await first);
    // The message has been completed by now, and a repetition still gets the receipt of the first.
    expect(await dispatch(window, add, { messageId: "m" })).toEqual(await first);
    // A single pushed count proves that the add ran once for all these deliveries.
    expect(counts(window)).toEqual([1]);
  });

  test.each([
    ["an unknown machine", { machineId: "toaster" }, "unknown-machine"],
    ["a wrong key", { encodedKey: 1 }, "invalid-key"],
    ["an unknown intent", { encodedEvent: { type: "WORK_DONE" } }, "invalid-event"],
    ["a huge intent", { causationId: "x".repeat(300_000) }, "invalid-event"],
    ["an actor that it does not watch", { encodedKey: { id: 2 } }, "stale-actor"],
    ["a former actor", { expectedActorInstanceId: "gone" }, "stale-actor"],
    ["another protocol", { protocolVersion: 0 }, "protocol-version"],
  ])("to %s is rejected", async (_, envelope, reason) => {
    const { dispatch, watch } = setUp();
    const { window } = await watch();
    // Each row spoils one field of a dispatch that would otherwise be applied. These refusals come
    // as receipts and do not reject the promise.
    expect(await dispatch(window, add, envelope)).toMatchObject({ kind: "rejected", reason });
  });

  test("that was refused may come again", async () => {
    const { dispatch, watch } = setUp();
    const window = new TestWindow();
    // The message id stays the same. A stale-actor rejection must not be remembered as the final
    // answer, or the second sending would fail although the window watches by then.
    const send = () => dispatch(window, add, { messageId: "m" });
    expect(await send()).toMatchObject({ reason: "stale-actor" });
    await watch(window);
    expect(await send()).toMatchObject({ kind: "applied" });
  });

  test.each([
    [ErrorKind.Auth, { kind: "rejected", reason: "unauthorized" }],
    [ErrorKind.Precondition, "not now"],
  ])("that fails its authorization with %s", async (kind, answer) => {
    const { dispatch, watch } = setUp({
      authorizeDispatch: () => {
        // Only an error of the Auth kind turns into a rejected receipt. The Precondition error
        // reaches the caller as a rejection with its own message.
        throw new VelkrinStudioError("not now", kind);
      },
    });
    const { window } = await watch();
    const receipt = dispatch(window, add);
    if (typeof answer === "string") await expect(receipt).rejects.toThrow(answer);
    else expect(await receipt).toMatchObject(answer);
  });

  test("is authorized for one state: again when it moves, but not for ever", async () => {
    // The first two authorizations each add 1 and so move the actor to revisions 1 and 2. The
    // third leaves it alone, and the intent itself then makes revision 3.
    let moves = 2;
    const { actors, dispatch, watch } = setUp({
      authorizeDispatch: () => {
        if (moves-- > 0) actors.peek("counter", key)?.send(add);
      },
    });
    const { window } = await watch();
    expect(await dispatch(window, add)).toMatchObject({ kind: "applied", revision: 3 });
    // Now the state would move during nine authorizations in a row, and the host must give up
    // before they run out.
    moves = 9;
    expect(await dispatch(window, add)).toMatchObject({ reason: "revision-conflict" });
  });

  test.each(["counter", "tracked_counter"])(
    "of a %s counts with others that come in the same moment",
    async (machineId) => {
      const { dispatch, watch } = setUp();
      const { window } = await watch(undefined, machineId);
      // All five are sent before any is awaited. Each applied add moves the revision, yet none of
      // the others may be refused for that.
      const together = Array.from({ length: 5 }, () => dispatch(window, add, { machineId }));
      const receipts = await Promise.all(together);
      expect(receipts.map(({ kind }) => kind)).toEqual(Array(5).fill("applied"));
    },
  );

  test("that must not be stale names the present revision", async () => {
    const { dispatch, watch } = setUp({ revisionPolicy: () => "reject-stale" });
    const { window } = await watch();
    // Under this policy a missing revision is refused just like an old one.
    expect(await dispatch(window, add)).toMatchObject({ reason: "revision-conflict" });
    expect(await dispatch(window, add, { expectedRevision: 0 })).toMatchObject({ kind: "applied" });
    // The add before this has moved the actor to revision 1, so 0 is stale now.
    const late = await dispatch(window, add, { expectedRevision: 0 });
    expect(late).toMatchObject({ reason: "revision-conflict" });
  });

  test("whose actor goes meanwhile is rejected", async () => {
    const { authorize, allow } = slowAuthorization();
    const { actors, dispatch, watch } = setUp({ authorizeDispatch: authorize });
    const { window } = await watch();
    const receipt = dispatch(window, add);
    // The disposal completes while the authorization is still open. When that succeeds afterwards,
    // the intent has no actor left to go to.
    await actors.disposeKey("counter", key);
    allow();
    expect(await receipt).toMatchObject({ reason: "stale-actor" });
  });

  test("too many are refused, repeated ones are not", async () => {
    const { authorize, allow } = slowAuthorization();
    const { remote, dispatch, watch } = setUp(
      { authorizeDispatch: authorize },
      { dispatchesInFlight: 1 },
    );
    const { window } = await watch();
    const first = dispatch(window, add, { messageId: "m" });
    // The first message takes the only place. A different message rejects its promise, while the
    // repetition below shares the place of the first.
    await expect(dispatch(window, add)).rejects.toThrow("in-flight dispatch limit exceeded");
    const second = dispatch(window, add, { messageId: "m" });
    // Both deliveries must be answered by the disposal itself, since the authorization is let go
    // only after their receipts have been checked.
    remote.dispose();
    expect([await first, await second]).toMatchObject([
      { reason: "host-disposing" },
      { reason: "host-disposing" },
    ]);
    allow();
  });
});

describe("a tracked intent", () => {
  const tracked = async (set = setUp()) => {
    const { window, snapshot } = await set.watch(undefined, "tracked_counter");
    // A tracked intent must name both the actor instance and the revision that the window saw, so
    // the request takes them from the fresh subscription. The correlation id comes back as the
    // `requestId` of the outcome.
    const request = {
      machineId: "tracked_counter",
      correlationId: "request",
      expectedActorInstanceId: snapshot.actorInstanceId,
      expectedRevision: 0,
    };
    return { ...set, window, request };
  };
  const outcomes = (window: TestWindow) => window.received(events.operationOutcome.channel);

  test("tells its window, and no other, how the operation ended", async () => {
    const { dispatch, finish, operations, request, watch, window } = await tracked();
    const other = await watch(undefined, "tracked_counter");
    expect(await dispatch(window, work, request)).toMatchObject({ kind: "applied", revision: 1 });
    // The receipt arrives while the work is still running; its end is told later in a separate
    // event.
    expect(operations.inspect().unresolved).toBe(1);
    finish();
    await vi.waitFor(() => expect(outcomes(window)).toHaveLength(1));
    // Starting the work made revision 1 and its end made revision 2, so the outcome names the
    // state after the end.
    expect(outcomes(window)).toMatchObject([
      { requestId: "request", outcome: { ended: "done" }, actor: { snapshotRevision: 2 } },
    ]);
    expect(outcomes(other.window)).toEqual([]);
  });

  test.each([
    ["revision", { expectedRevision: undefined }],
    ["actor", { expectedActorInstanceId: undefined }],
  ])("must name the %s that the window saw", async (_, missing) => {
    const { dispatch, operations, request, window } = await tracked();
    const receipt = await dispatch(window, work, { ...request, ...missing });
    expect(receipt).toMatchObject({ reason: "revision-conflict" });
    // The refusal comes before an operation is left on record.
    expect(operations.inspect().total).toBe(0);
  });

  test("leaves no operation when the machine ignores it", async () => {
    const { dispatch, operations, request, window } = await tracked();
    await dispatch(window, work, request);
    // Revision 1 is what the first intent left behind. With 0 the second would be refused as stale
    // and never reach the machine, which is what has to ignore it.
    const again = { ...request, correlationId: "another request", expectedRevision: 1 };
    expect(await dispatch(window, work, again)).toMatchObject({
      kind: "ignored",
      reason: "already-working",
    });
    expect(operations.inspect().total).toBe(1);
  });

  test("ends with its window or its actor", async () => {
    const { actors, dispatch, operations, request, window } = await tracked();
    await dispatch(window, work, request);
    window.destroy();
    // Read right after the window closes, without waiting, so the operation must be gone at once.
    expect(operations.inspect().total).toBe(0);
    // Builds a second set of hosts with its own window, since the first window is closed.
    const next = await tracked();
    await next.dispatch(next.window, work, next.request);
    await next.actors.disposeKey("tracked_counter", key);
    // Here the window outlives the actor, so it must still be told that its operation was
    // cancelled.
    await vi.waitFor(() => expect(outcomes(next.window)).toHaveLength(1));
    expect(outcomes(next.window)).toMatchObject([{ outcome: { ended: "cancelled" } }]);
    await actors.dispose();
  });
});
