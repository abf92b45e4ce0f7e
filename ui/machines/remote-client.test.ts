/*
 * Runs a client and its stores against a `CounterHost` in place of a real connection. Tests swap
 * its `travel` to delay or lose answers and its `deliver` to drop, double or delay messages, then
 * check the view, the requests and the dispatched envelopes. The last test mixes these
 * disturbances at random and expects the stores to agree with the host in the end, with no
 * subscription left over.
 */
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { preconditionError } from "#bridge/shared/errors.ts";
import {
  counterWindowMachine as counter,
  trackedCounterWindowMachine as tracked,
} from "#bridge/shared/test-support/counter-machine.ts";
import { SeededRandom } from "#bridge/shared/test-support/seeded-random.ts";
import { RemoteMachineClient } from "./remote-client.ts";
import type { RemoteActorStore } from "./remote-actor-store.ts";
import { counterAddress, CounterHost } from "./test-support/test-machine-host.ts";

const add = { type: "ADD", by: 1 } as const;
const address = counterAddress(1);
/**
 * A timer fires after the queued microtasks, so a release, which `hold` carries out in a
 * microtask, has taken effect by then.
 */
const turn = () => new Promise((resolve) => setTimeout(resolve));

function setUp() {
  const host = new CounterHost();
  const client = new RemoteMachineClient(host);
  client.start();
  const store = client.actor(counter, { id: 1 });
  return { host, client, store };
}

/**
 * Boils a view down to three values, such as [2, "ready", "available"]. A count of 0 beside
 * "unavailable" comes from the machine's unavailable snapshot, not from the host.
 */
const shown = (store: RemoteActorStore) => {
  const { state, connection, snapshot } = store.getView();
  return [(state as { count: number }).count, connection, snapshot.kind];
};

describe("a store", () => {
  test("follows its actor as long as somebody looks", async () => {
    const { host, store } = setUp();
    expect(shown(store)).toEqual([0, "connecting", "unavailable"]);
    host.add(address);
    const listener = vi.fn<() => void>();
    const leave = store.subscribe(listener);
    const lease = store.retain();
    await lease.ready;
    host.add(address);
    expect(shown(store)).toEqual([2, "ready", "available"]);
    // One call for the answer with count 1 and one for the snapshot with count 2. Asking publishes
    // "connecting" as well, but the view already says so and nobody is notified.
    expect(listener).toHaveBeenCalledTimes(2);
    leave();
    await turn();
    expect(host.requests).toEqual(["subscribe 1"]);
    // The release and the new subscription fall in the same turn: the interest goes from 1 to 2
    // and back to 1, never to 0, so the host hears nothing.
    lease.release();
    const next = store.subscribe(listener);
    await turn();
    expect(host.requests).toEqual(["subscribe 1"]);
    next();
    await turn();
    expect(host.requests).toEqual(["subscribe 1", "unsubscribe 1"]);
    expect(shown(store)).toEqual([0, "connecting", "unavailable"]);
  });

  test("puts snapshots in their place that overtook the answer", async () => {
    const { host, store } = setUp();
    host.travel = turn as () => Promise<void>;
    const { ready } = store.retain();
    // Whatever arrives before the answer waits in `#early` and is replayed after it, where known
    // revisions are skipped. The single request at the end shows that no gap was left.
    for (let i = 0; i < 3; i += 1) host.add(address);
    expect(shown(store)).toEqual([0, "connecting", "unavailable"]);
    await ready;
    expect(shown(store)).toEqual([3, "ready", "available"]);
    expect(host.requests).toEqual(["subscribe 1"]);
  });

  test("asks again when a snapshot is missing, and ignores what it knows", async () => {
    const { host, store } = setUp();
    await store.retain().ready;
    host.add(address);
    // Revision 2 gets lost here. The next add brings revision 3 twice: the first copy is beyond
    // the expected 2 and makes the store ask again, the second waits in `#early` and is skipped
    // after the answer. Until then the view stays ready with 1.
    host.deliver = () => {};
    host.add(address);
    host.deliver = (message) => {
      message();
      message();
    };
    host.add(address);
    expect(shown(store)).toEqual([1, "ready", "available"]);
    await turn();
    expect(shown(store)).toEqual([3, "ready", "available"]);
    expect(host.requests).toEqual(["subscribe 1", "subscribe 1"]);
  });

  test("has nothing to show of an actor that is gone, until it finds the next one", async () => {
    const { host, store } = setUp();
    await store.retain().ready;
    host.add(address);
    host.disposeActor(address);
    expect(shown(store)).toEqual([0, "ready", "unavailable"]);
    // The new actor has another instance id than the store last saw, and with nothing observed the
    // store ignores pushed snapshots. It takes `resync` to find the new one.
    host.add(address, 5);
    expect(shown(store)).toEqual([0, "ready", "unavailable"]);
    await store.resync();
    expect(shown(store)).toEqual([5, "ready", "available"]);
    // The answer was on its way when the actor went.
    host.travel = turn as () => Promise<void>;
    // The disposal is noted in `#goneActors` before the answer lands, so the answer cannot bring
    // the old actor back into view. The call still resolves, because the question was answered.
    const late = store.resync();
    host.disposeActor(address);
    await late;
    expect(shown(store)).toEqual([0, "ready", "unavailable"]);
  });

  test("shows that the host refused, and tries again for the next who asks", async () => {
    const { host, store } = setUp();
    // A plain error is no precondition error, so the store sets no retry timer.
    const refuse = vi.spyOn(host, "subscribe").mockRejectedValue(new Error("App not found"));
    const lease = store.retain();
    await expect(lease.ready).rejects.toThrow("App not found");
    expect(shown(store)).toEqual([0, "disconnected", "unavailable"]);
    refuse.mockRestore();
    // The first lease still counts as interest, yet nothing was asked since the refusal; this
    // `retain` finds no observed revision and asks.
    await store.retain().ready;
    expect(shown(store)).toEqual([0, "ready", "available"]);
  });

  test("asks again by itself where the host refused only for now", async () => {
    const { host, store } = setUp();
    // Comes before the subscription, so that the store's retry timer is a fake one too.
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const busy = preconditionError("Chat is temporarily unavailable");
    const refuse = vi.spyOn(host, "subscribe").mockRejectedValue(busy);
    const leave = store.subscribe(() => {});
    // Spans several retries of one second each; all are refused, and each refusal sets the next
    // timer.
    await vi.advanceTimersByTimeAsync(5000);
    expect(shown(store)).toEqual([0, "disconnected", "unavailable"]);
    refuse.mockRestore();
    await vi.advanceTimersByTimeAsync(1000);
    expect(shown(store)).toEqual([0, "ready", "available"]);

    leave();
    await vi.advanceTimersByTimeAsync(5000);
    // The refused calls ended in the spy, so the host lists only the one that got through. No
    // retry subscribes again after the listener has left.
    expect(host.requests).toEqual(["subscribe 1", "unsubscribe 1"]);
  });

  test("waits for its client to start, unless it is let go before", async () => {
    const host = new CounterHost();
    const client = new RemoteMachineClient(host);
    const [kept, left] = [1, 2].map((id) => client.actor(counter, { id }).retain());
    left?.release();
    await expect(left?.ready).rejects.toThrow("Remote subscription lease is stale");
    // Connects both stores, but only the one still held asks. Its `ready` is the promise made
    // before the start, which the connection now fulfils.
    client.start();
    await kept?.ready;
    expect(host.requests).toEqual(["subscribe 1"]);
  });
});

describe("a client", () => {
  test("has one store for equal keys, and none for a wrong key", () => {
    const { client, store } = setUp();
    // The key is a new object with equal content; stores are found by the key's text, not by its
    // reference.
    expect(client.actor(counter, { id: 1 })).toBe(store);
    expect(() => client.actor(counter, { id: -1 })).toThrow("Invalid key for counter");
  });

  test("says what the window had seen", async () => {
    const { host, client, store } = setUp();
    await store.retain().ready;
    host.add(address);
    await store.dispatch(add);
    const actor = { expectedActorInstanceId: host.actorOf(address).actorInstanceId };
    expect(host.dispatched).toMatchObject([{ ...actor, expectedRevision: 1, encodedEvent: add }]);

    const other = client.actor(tracked, { id: 1 });
    // Fails before anything is sent, as this store has no snapshot yet. That is why `slice(1)`
    // below finds just the two later dispatches.
    await expect(other.dispatch(add)).rejects.toMatchObject({ code: "invalid-payload" });
    await other.retain().ready;
    await other.dispatch(add);
    // Read after the add, so it holds revision 1. The add itself went out without a revision,
    // since none was passed in `expected`.
    const observed = other.getObservedRevision() ?? undefined;
    const work = { type: "WORK", operationId: "o" } as const;
    const requestIdentity = { messageId: "m", requestId: "r", idempotencyKey: "i" };
    await other.dispatch(work, { expected: observed, requestIdentity });
    expect(host.dispatched.slice(1)).toMatchObject([
      { expectedRevision: undefined },
      { expectedRevision: 1, messageId: "m", correlationId: "r", causationId: "i" },
    ]);
  });

  test("takes only the receipt of its own message", async () => {
    const { host, store } = setUp();
    await store.retain().ready;
    // Well formed, so only the foreign message id can make the client turn it down.
    const wrong = { kind: "rejected", messageId: "other", reason: "unauthorized" } as const;
    vi.spyOn(host, "dispatch").mockResolvedValue(wrong);
    await expect(store.dispatch(add)).rejects.toThrow("Invalid remote dispatch receipt");
    // The spy still answers wrongly, but the error is about the event: the intent is checked
    // before anything goes to the host.
    const nothing = { type: "NOTHING" } as unknown as typeof add;
    await expect(store.dispatch(nothing)).rejects.toThrow("Invalid event for counter");
  });

  test("ends what waits when the connection goes, and catches up when it is back", async () => {
    const { host, store } = setUp();
    await store.retain().ready;
    host.travel = turn as () => Promise<void>;
    // The expectation is attached before the connection goes, so the rejection finds a handler. It
    // comes from the status change, not from the delayed answer.
    const receipt = expect(store.dispatch(add)).rejects.toMatchObject({ code: "disconnected" });
    host.setStatus("disconnected");
    await receipt;
    expect(shown(store)).toEqual([0, "disconnected", "unavailable"]);
    await expect(store.dispatch(add)).rejects.toMatchObject({ code: "disconnected" });
    host.setStatus("connected");
    // The count is 1 although the dispatch was rejected: a lost receipt does not mean that the
    // host left the change undone.
    await vi.waitFor(() => expect(shown(store)).toEqual([1, "ready", "available"]));
  });

  test("ends with its client", async () => {
    const { host, client, store } = setUp();
    await store.retain().ready;
    client.dispose();
    // Checked without waiting, because `dispose` sends the unsubscribe before it returns.
    expect(host.requests).toEqual(["subscribe 1", "unsubscribe 1"]);
    await expect(store.dispatch(add)).rejects.toThrow("Renderer was destroyed");
  });

  test("is of no use with a host that speaks another protocol", async () => {
    const { host, client, store } = setUp();
    await store.retain().ready;
    const other = client.actor(tracked, { id: 1 });
    const reason = "protocol-version" as const;
    vi.spyOn(host, "dispatch").mockImplementation(async ({ messageId }) => ({
      kind: "rejected",
      messageId,
      reason,
    }));
    // The refusal still reaches the caller as a receipt. It also makes the whole client
    // incompatible, which is why the second store, which dispatched nothing, changes as well.
    expect(await store.dispatch(add)).toMatchObject({ reason });
    expect([store.getStatus(), other.getStatus()]).toEqual(["incompatible", "incompatible"]);
  });

  test("tells once how an operation ended", async () => {
    const { host, client } = setUp();
    const store = client.actor(tracked, { id: 1 });
    const listener = vi.fn<(outcome: unknown) => void>();
    store.subscribeOperationOutcome("r", listener);
    const actor = { actorInstanceId: "a", snapshotRevision: 1, transactionSequence: 1 };
    const end = (outcome: unknown) =>
      host.endOperation({
        ...counterAddress(1, tracked.id),
        requestId: "r",
        invocationRef: { kind: "counter-work", entityKey: 1, operationId: "o" },
        outcome,
        actor,
      });
    // An outcome that the codec refuses leaves the listener in place; the first valid one removes
    // it before calling it, so "cancelled" finds nobody.
    end("broken");
    end({ ended: "done" });
    end({ ended: "cancelled" });
    expect(listener.mock.calls).toEqual([[{ ended: "done" }, actor]]);
  });
});

/**
 * New seeds for every run; the test title names the seed, so a failing one can be put here to
 * repeat its choices.
 */
const seeds = Array.from({ length: 20 }, () => Math.floor(Math.random() * 1_000_000));

test.each(seeds)("lost, doubled and late messages are made good (seed %i)", async (seed) => {
  const random = new SeededRandom(seed);
  const { host, client } = setUp();
  // Waits a few microtasks at most, so that later steps can overtake an answer or a message.
  const late = async () => {
    for (let turns = random.below(6); turns > 0; turns -= 1) {
      await Promise.resolve();
    }
  };
  host.travel = async () => {
    await late();
    if (random.below(30) === 0) throw new Error("The answer was lost");
  };
  host.deliver = (message) => {
    // No copy means a lost message, two a doubled one. Each copy has its own delay, so the order
    // can change too.
    for (let copies = random.below(3); copies > 0; copies -= 1) void late().then(message);
  };
  const ids = [1, 2, 3];
  const stores = ids.map((id) => client.actor(counter, { id }));
  const leaves: (() => void)[] = [];
  const choices: (() => void)[] = [
    () => void leaves.push(random.pick(stores).subscribe(() => {})),
    () => leaves.splice(random.below(leaves.length || 1), 1)[0]?.(),
    () => host.add(counterAddress(random.pick(ids))),
    () => host.add(counterAddress(random.pick(ids))),
    () =>
      void random
        .pick(stores)
        .dispatch(add)
        .catch(() => {}),
    () =>
      void random
        .pick(stores)
        .resync()
        .catch(() => {}),
  ];
  const rareChoices: (() => void)[] = [
    () => host.disposeActor(counterAddress(random.pick(ids))),
    () => host.setStatus("disconnected"),
    () => {
      client.stop();
      client.start();
    },
  ];
  for (let step = 0; step < 1000; step += 1) {
    random.pick(random.below(50) === 0 ? rareChoices : choices)();
    // Brings a lost connection back after a while. If it is still there, the client ignores the
    // unchanged status.
    if (random.below(20) === 0) host.setStatus("connected");
    await late();
  }

  host.setStatus("connected");
  // Lets delayed messages land before travel and delivery become reliable.
  await turn();
  host.travel = async () => {};
  host.deliver = (message) => message();
  // A store that already shows a snapshot is ready at once, even if it missed later ones, so
  // `ready` alone does not prove that it is up to date.
  const leases = stores.map((store) => store.retain());
  await Promise.all(leases.map(({ ready }) => ready));
  // A last change tells those who missed the one before.
  for (const id of ids) host.add(counterAddress(id));
  await turn();
  expect(stores.map(shown)).toEqual(
    ids.map((id) => [host.countOf(counterAddress(id)), "ready", "available"]),
  );

  for (const leave of leaves) leave();
  for (const { release } of leases) release();
  // Interest is counted down in microtasks and the unsubscribe follows from that, so the check has
  // to wait.
  await turn();
  expect(host.countSubscriptions()).toBe(0);
});
