/*
 * Tests the operation registry together with the outcome publisher and admitTrackedOperation,
 * which build on it. Tests make their own registry through createRegistry, whose outcomes differ
 * by the way an operation ends, so an outcome shows what ended it. Reported errors are collected
 * in an array for the tests to count.
 */
import { describe, expect, test } from "vitest";
import {
  OperationCapacityError,
  type OperationIdentity,
  OperationIdentityConflictError,
} from "./operation-records.ts";
import { OperationRegistry } from "./operation-registry.ts";
import { admitTrackedOperation, createOperationOutcomePublisher } from "./tracked-operation.ts";

const actor = { actorInstanceId: "actor", snapshotRevision: 1, transactionSequence: 1 };
const receipt = { actor, acknowledgedAt: 5 };
const owner = {
  hostId: "main",
  machineId: "app_run",
  keyId: "7",
  actorInstanceId: "actor",
  actorRevision: 1,
  windowSessionId: "window",
};

/**
 * The operationId follows the request ID, so `settle` below can rebuild the matching reference
 * from the ID alone.
 */
const identity = (requestId: string, change: Partial<OperationIdentity> = {}) => ({
  requestId,
  fingerprint: "start",
  owner,
  invocationRef: { kind: "app-run", entityKey: 7, operationId: requestId },
  ...change,
});

/**
 * Both limits are higher than the number of operations in a test, so they have an effect only
 * where a test lowers them.
 */
function createRegistry({ maxUnresolved = 9, maxSettledReplay = 9 } = {}) {
  const reports: unknown[] = [];
  const registry = new OperationRegistry<string>({
    maxUnresolved,
    maxSettledReplay,
    now: () => 5,
    // Puts the scope into the outcome, so a test can tell the ways of disposal apart.
    disposalOutcome: (scope) => `gone: ${scope}`,
    supersededOutcome: () => "superseded",
    enqueueFailureOutcome: () => "not enqueued",
    reportError: (error) => reports.push(error),
  });
  const settle = (requestId: string, outcome: string) =>
    registry.settle(requestId, identity(requestId).invocationRef, outcome, receipt);
  return { registry, reports, settle };
}

const outcomeOf = async (admission: ReturnType<OperationRegistry<string>["admit"]>) =>
  (await admission.operation.settled).outcome;

describe("an operation", () => {
  test("is joined by repeated requests, and ends once", async () => {
    const { registry, settle } = createRegistry();
    const first = registry.admit(identity("a"));
    const second = registry.admit(identity("a"));
    expect([first.kind, second.kind]).toEqual(["fresh", "coalesced"]);
    // The first outcome wins. The second call returns false, and "again" reaches none of the three
    // tickets.
    expect([settle("a", "done"), settle("a", "again")]).toEqual([true, false]);
    // Asked for after the end, so it must get the remembered outcome and not a fresh operation.
    const late = registry.admit(identity("a"));
    expect(late.kind).toBe("replayed");
    expect(await Promise.all([first, second, late].map(outcomeOf))).toEqual(Array(3).fill("done"));
  });

  test.each([
    ["content", { fingerprint: "stop" }],
    ["window", { owner: { ...owner, windowSessionId: "other" } }],
    ["actor", { owner: { ...owner, actorRevision: 2 } }],
    ["invocation", { invocationRef: { kind: "app-run", entityKey: 7, operationId: "b" } }],
  ])("does not share its request id with another %s", (_, change) => {
    const { registry } = createRegistry();
    registry.admit(identity("a"));
    // Each case changes one part of the identity and keeps the request ID, so that part alone must
    // cause the conflict.
    expect(() => registry.admit(identity("a", change))).toThrow(OperationIdentityConflictError);
    // The refused request leaves nothing behind: the first operation is still the only one, and it
    // still runs.
    expect(registry.inspect()).toEqual({ unresolved: 1, settled: 0, total: 1 });
  });

  test("ends when its window, its actor or everything is gone", async () => {
    const { registry } = createRegistry();
    // Shares neither actor nor window with "a", and "c" then gets a third window. Each of the
    // following steps therefore ends exactly one operation: the window session ends "a", the key
    // ends "b", and the disposal ends "c".
    const other = { ...owner, actorInstanceId: "other", windowSessionId: "other" };
    const admissions = [
      registry.admit(identity("a")),
      registry.admit(identity("b", { owner: other })),
      registry.admit(identity("c", { owner: { ...other, windowSessionId: "third" } })),
    ];
    expect(registry.settleWindowSession("window")).toBe(1);
    expect(registry.releaseOwned("key", ({ windowSessionId }) => windowSessionId === "other")).toBe(
      1,
    );
    // A released operation is forgotten, not kept for replay, yet its ticket still settles, as the
    // outcomes below show.
    expect(registry.has("b")).toBe(false);
    registry.dispose();
    // Repeated on purpose: a second disposal must neither throw nor change an outcome.
    registry.dispose();
    expect(await Promise.all(admissions.map(outcomeOf))).toEqual([
      "gone: window-session",
      "gone: key",
      "gone: host",
    ]);
  });

  test("counts against a limit until it ends; only the latest ends are remembered", () => {
    const { registry, settle } = createRegistry({ maxUnresolved: 2, maxSettledReplay: 1 });
    registry.admit(identity("a"));
    registry.admit(identity("b"));
    // "a" and "b" take both places, so "c" is refused until "a" has ended.
    expect(() => registry.admit(identity("c"))).toThrow(OperationCapacityError);
    settle("a", "done");
    registry.admit(identity("c"));
    settle("b", "done");
    // There is room for one settled operation. When "b" ends it takes the place of "a", which is
    // forgotten, while "c" still runs and is known for that reason.
    expect(["a", "b", "c"].map((id) => registry.has(id))).toEqual([false, true, true]);
  });

  test("is published when the whole batch is settled, whoever fails to listen", () => {
    const { registry, reports } = createRegistry();
    const seen: unknown[] = [];
    const first = registry.admit(identity("a")).operation;
    registry.admit(identity("b"));
    // Throws before the second listener has its turn, which must be notified all the same.
    first.subscribe(() => {
      throw new Error("deaf");
    });
    // Notes how many operations still run at the moment of the notification. The expected 0 shows
    // that "b" and "c" were settled before anyone heard of "a".
    first.subscribe(() => seen.push(registry.inspect().unresolved));
    const publisher = createOperationOutcomePublisher(registry, ({ requestId }) => {
      if (requestId === "c") throw new Error("no receipt");
      return receipt;
    });
    // Taken before the batch is published, so the test holds the promise that the missing receipt
    // rejects.
    const rejected = registry.admit(identity("c")).operation.settled;
    // "c" comes first, so its failure would keep "a" and "b" from settling if the batch stopped
    // there.
    const outcomes = ["c", "a", "b"].map((id) => ({ ...identity(id), outcome: "done" }));
    expect(() => publisher.publishBatch?.(outcomes)).toThrow("no receipt");
    expect(seen).toEqual([0]);
    // Two things fail, but one report is expected: the missing receipt reaches the caller of
    // publishBatch and whoever awaits "c".
    expect(reports).toHaveLength(1);
    return expect(rejected).rejects.toThrow("no receipt");
  });
});

describe("admission and enqueueing in one step", () => {
  // The reference is split off because admitTrackedOperation takes a request without one and gets
  // it from createInvocationRef.
  const { invocationRef, ...request } = identity("a");
  const steps = {
    createInvocationRef: () => invocationRef,
    receiptOnEnqueueFailure: () => receipt,
  };

  test("enqueues once for all deliveries, also when the actor has moved on", () => {
    const { registry } = createRegistry();
    let enqueued = 0;
    // The deliveries differ only in the actor's revision. The registry's own `admit` calls that a
    // conflict, as tested above, whereas this function has to join them.
    const admit = (actorRevision: number) =>
      admitTrackedOperation({
        ...steps,
        registry,
        identity: { ...request, owner: { ...owner, actorRevision } },
        enqueue: () => ++enqueued,
      });
    // The first call runs `enqueue` and returns its result, 1. The second must not run it, or the
    // count would be 2.
    expect([admit(1), admit(2)]).toMatchObject([
      { kind: "enqueued", enqueueResult: 1 },
      { kind: "coalesced" },
    ]);
    expect(enqueued).toBe(1);
  });

  test.each([
    [
      "fails",
      () => {
        throw new Error("full");
      },
      "full",
    ],
    ["is not done at once", () => Promise.resolve(), "must be synchronous"],
  ])("ends the operation when enqueueing %s", async (_, enqueue, message) => {
    const { registry } = createRegistry();
    const admit = () => admitTrackedOperation({ ...steps, registry, identity: request, enqueue });
    // The error goes to the caller, but the operation has to end as well, or others who hold its
    // ticket would wait on.
    expect(admit).toThrow(message);
    // The predicate accepts any owner. Without a ticket the value would be undefined and the match
    // would fail, so a forgotten operation can't pass unnoticed.
    expect(await registry.ticketFor("a", () => true)?.settled).toMatchObject({
      outcome: "not enqueued",
    });
  });
});
