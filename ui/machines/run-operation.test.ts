/*
 * Checks when `runOperation` resolves, with an in-memory host that sends state, outcome and
 * disposal messages on demand. Each test starts an operation, waits until the host has recorded
 * its dispatch, and only then sends what may end it. That wait is needed because the dispatch
 * happens asynchronously and its envelope supplies the request id.
 */
import { expect, test, vi } from "vitest";
import { trackedCounterWindowMachine as counter } from "#bridge/shared/test-support/counter-machine.ts";
import { RemoteMachineClient } from "./remote-client.ts";
import { runOperation } from "./run-operation.ts";
import { counterAddress, CounterHost } from "./test-support/test-machine-host.ts";

const address = counterAddress(1, counter.id);

async function setUp() {
  const host = new CounterHost();
  const client = new RemoteMachineClient(host);
  client.start();
  const actor = client.actor(counter, { id: 1 });
  await actor.retain().ready;
  const run = () =>
    runOperation(
      actor,
      { type: "WORK", operationId: "o" },
      {
        expected: actor.getObservedRevision() ?? undefined,
        // `WORK` has no `by`, so the host counts 1 for it; a later `add` of 99 makes 100 and
        // yields "shown".
        outcomeIn: ({ count }) => (count === 100 ? "shown" : undefined),
        outcomeWithoutActor: "actor disposed",
      },
    );
  return { host, run };
}

test("an operation ends when the window also shows what it has left", async () => {
  const { host, run } = await setUp();
  const ended = vi.fn<(end: unknown) => void>();
  void run().then(ended);
  await vi.waitFor(() => expect(host.dispatched).toHaveLength(1));
  host.endOperation({
    ...address,
    requestId: host.dispatched[0]?.correlationId ?? "",
    invocationRef: { kind: "counter-work", entityKey: 1, operationId: "o" },
    outcome: { ended: "done" },
    actor: {
      actorInstanceId: host.actorOf(address).actorInstanceId,
      snapshotRevision: 2,
      transactionSequence: 1,
    },
  });
  // The outcome names revision 2, but the dispatch brought the actor only to revision 1. One timer
  // turn gives a premature end the chance to show; the `add` below then supplies revision 2.
  await new Promise((resolve) => setTimeout(resolve));
  expect(ended).not.toHaveBeenCalled();
  host.add(address);
  await vi.waitFor(() => expect(ended).toHaveBeenCalledWith({ outcome: { ended: "done" } }));
});

test("it also ends when the actor's state tells it, or the actor is gone", async () => {
  const { host, run } = await setUp();
  const first = run();
  await vi.waitFor(() => expect(host.dispatched).toHaveLength(1));
  host.add(address, 99);
  expect(await first).toEqual({ outcome: "shown" });

  // Resets the count, since a state still at 100 would end the second run as "shown" before the
  // disposal.
  host.change(address, () => ({ count: 0 }));
  const second = run();
  await vi.waitFor(() => expect(host.dispatched).toHaveLength(2));
  host.disposeActor(address);
  expect(await second).toEqual({ outcome: "actor disposed" });
});
