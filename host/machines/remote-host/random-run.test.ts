/*
 * Drives a host with two counter machines, three keys and three windows through thousands of
 * random steps, then checks that nothing is left over and that no intent was lost or counted
 * twice. Requests are started without waiting for them, so subscriptions, dispatches, disposals,
 * fences and window closings overlap. Every request goes through `follow`, which keeps it in
 * `pending` until it ends and accepts only the known failures. After the steps the run must drain
 * completely before the final checks mean anything. Those compare the receipts that windows got
 * with the final counts that actors had when they were disposed.
 */
import { expect, test } from "vitest";
import {
  distributedMachineContracts as contracts,
  distributedMachineEvents as events,
} from "#bridge/contracts/distributed-machine.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import { SeededRandom } from "#bridge/shared/test-support/seeded-random.ts";
import type {
  RemoteDispatchReceipt,
  RemoteSnapshotEnvelope,
} from "#bridge/shared/remote-protocol/records.ts";
import { ActorHost } from "../actor-host.ts";
import type { KeyFence } from "../admission-gate.ts";
import { createRemoteMachineManifest } from "../manifest.ts";
import { CountingClock } from "../test-support/test-clock.ts";
import { createCounterMachine, createTrackedCounterMachine } from "../test-support/test-machine.ts";
import { registerDistributedMachineHandlers } from "./handlers.ts";
import { RemoteMachineHost } from "./remote-machine-host.ts";

/**
 * Without RANDOM_SEED the seed comes from the current time. The test name shows it, so that the
 * same choices can be drawn again after a failure.
 */
const seed = Number(process.env.RANDOM_SEED ?? Date.now() % 1_000_000);
const steps = 5000;
/** An intent adds this much and finished work 1, so that the sum tells both. */
const big = 1_000_000;

/**
 * These are the ways in which a request may fail because another step got in between. Any other
 * message fails the test.
 */
const expectedFailures =
  /cancelled|lifecycle changed|actor changed|was refused|disposing|reused with conflicting/;

const name = `a run of ${steps} random steps leaves nothing behind (RANDOM_SEED=${seed})`;

test(name, async () => {
  const random = new SeededRandom(seed);
  // Each entry ends one piece of work that a machine has started. The random steps call them in
  // any order, and the drain loop calls the rest.
  const running: (() => void)[] = [];
  const work = () => new Promise<void>((resolve) => running.push(resolve));
  const counter = createCounterMachine(work);
  // With a delay of 1 ms, idle actors of this machine may be disposed during the run, not only by
  // the explicit disposals below.
  const plain = {
    ...counter,
    lifecycle: {
      ...counter.lifecycle,
      idleEviction: { kind: "dispose-after", delayMs: 1 } as const,
    },
  };
  const { machine: tracked, operations } = createTrackedCounterMachine(work);
  const machines = [plain, tracked];
  const keys = [{ id: 1 }, { id: 2 }, { id: 3 }];
  const clock = new CountingClock();
  const actors = new ActorHost({ placement: "main", clock, ids: defaultIdSource });
  const remote = new RemoteMachineHost({
    host: actors,
    manifest: createRemoteMachineManifest(machines),
    windows: windowRegistry,
    clock,
    // Throws, so an error that the host merely reports also counts as a failure.
    reportError: (error) => expect.unreachable(errorMessage(error)),
  });
  registerDistributedMachineHandlers(remote);

  const sums = new Map<string, number>();
  // Sums are kept by actor instance and not by key, because a key gets a new actor with a new
  // count after each disposal.
  actors.onActorDisposed(({ metadata, snapshot }) => {
    sums.set(metadata.actorInstanceId, (snapshot as { count: number }).count);
  });
  const windows = [new TestWindow(), new TestWindow(), new TestWindow()];
  const receipts = new Map<string, Promise<RemoteDispatchReceipt | null>[]>();
  const pending = new Set<Promise<unknown>>();
  const follow = <T>(request: Promise<T>): Promise<T | null> => {
    // A known failure becomes null. For an unknown one the matcher throws inside this handler, so
    // `ended` rejects as well instead of hiding it.
    const ended = request.catch((error: unknown) => {
      expect(errorMessage(error)).toMatch(expectedFailures);
      return null;
    });
    pending.add(ended);
    void ended.finally(() => pending.delete(ended));
    return ended;
  };

  const addressOf = () => {
    const machineId = random.pick(machines).id;
    return { protocolVersion: 1, machineId, encodedKey: random.pick(keys) };
  };
  // The snapshot that answers a subscription is a reply and not a pushed event, so it is kept here
  // to be counted together with the pushes later.
  const answers = new Map<TestWindow, RemoteSnapshotEnvelope[]>();
  const subscribe = async () => {
    const window = random.pick(windows);
    const answer = await follow(window.request(contracts.subscribe, addressOf()));
    if (answer) answers.set(window, [...(answers.get(window) ?? []), answer]);
  };
  const dispatch = (intent: object, messageId: string) => {
    const window = random.pick(windows);
    const address = addressOf();
    // The metadata is read from the host, not from what the window has seen, so the chosen window
    // may well not watch this actor at all.
    const actor = actors.peek(address.machineId, address.encodedKey)?.getMetadata();
    // At revision 5 the envelope names 5 or 4. Without an actor it names revision 0 and no
    // instance.
    const envelope = {
      ...address,
      messageId,
      expectedActorInstanceId: actor?.actorInstanceId,
      // Sometimes the window is late.
      expectedRevision: Math.max(0, (actor?.snapshotRevision ?? 0) - random.below(2)),
      encodedEvent: intent,
    };
    // The same message is sent once or twice from the same window. Both deliveries must end alike,
    // which the last part of the test checks.
    const deliveries = Array.from({ length: 1 + random.below(2) }, () =>
      follow(window.request(contracts.dispatch, envelope)),
    );
    receipts.set(messageId, deliveries);
  };
  // Sealing must finish before the fence is ended either way. About half of the fences are
  // aborted; the others are released only if their commit succeeds.
  const endFence = async (fence: KeyFence) => {
    await fence.seal();
    if (random.below(2) === 0) fence.abort();
    else if (fence.commit()) fence.release();
  };

  // A choice listed twice is drawn twice as often: 2 in 9 for subscribing, adding, starting work
  // and finishing work, 1 in 9 for unsubscribing. When no work is running, the `|| 1` keeps the
  // bound above zero and the optional call does nothing.
  const choices: ((step: number) => void)[] = [
    () => void subscribe(),
    () => void subscribe(),
    () => void follow(random.pick(windows).request(contracts.unsubscribe, addressOf())),
    (step) => dispatch({ type: "ADD", by: big }, `add ${step}`),
    (step) => dispatch({ type: "ADD", by: big }, `add ${step}`),
    (step) => dispatch({ type: "WORK", operationId: `work ${step}` }, `work ${step}`),
    (step) => dispatch({ type: "WORK", operationId: `work ${step}` }, `work ${step}`),
    () => running.splice(random.below(running.length || 1), 1)[0]?.(),
    () => running.splice(random.below(running.length || 1), 1)[0]?.(),
  ];
  // Drawn in about one step of 40, so some 125 times in 5000 steps. That leaves actors time to
  // gather state in between.
  const rareChoices: (() => void)[] = [
    () => {
      const { machineId, encodedKey } = addressOf();
      void follow(actors.disposeKey(machineId, encodedKey));
    },
    () => void follow(actors.disposeMachine(random.pick(machines).id)),
    () => {
      const index = random.below(windows.length);
      windows[index]?.destroy();
      // A new window takes the place of the closed one, so three windows stay in play.
      windows[index] = new TestWindow();
    },
    () => {
      const machine = random.pick(machines);
      const key = random.pick(keys);
      // A fence is begun only on a key whose admission is open, not on top of another one.
      if (actors.inspectAdmission(machine.id, key).phase !== "open") return;
      // Work that began before the fence can still report its end while the key drains.
      const allowDuringDrain = ({ type }: { type: string }) => type === "WORK_DONE";
      void follow(endFence(actors.beginFence(machine, { key, allowDuringDrain })));
    },
  ];

  for (let step = 0; step < steps; step += 1) {
    if (random.below(40) === 0) {
      try {
        random.pick(rareChoices)();
      } catch (error) {
        // Catches what a rare choice throws at once; failures of its promises are handled by
        // `follow`.
        expect(errorMessage(error)).toMatch(expectedFailures);
      }
    } else random.pick(choices)(step);
    // Lets zero to three microtask turns pass, so the next step meets the open requests at varying
    // stages.
    for (let turns = random.below(4); turns > 0; turns -= 1) await Promise.resolve();
  }
  // Finished work can let other requests go on, and these can start new work, so one pass is not
  // enough. The timeout also gives the event loop a full turn.
  while (pending.size > 0 || running.length > 0) {
    for (const finish of running.splice(0)) finish();
    await new Promise((resolve) => setTimeout(resolve));
  }

  // Every window has the last state of whatever it watches.
  for (const { machineId, key, windows: watching } of remote.inspectSubscriptions()) {
    const actor = actors.peek(machineId, key)?.getMetadata();
    for (const window of windows.filter(({ id }) => watching.includes(id))) {
      const pushed = window.received(events.snapshot.channel) as RemoteSnapshotEnvelope[];
      const revisions = [...pushed, ...(answers.get(window) ?? [])]
        .filter(({ actorInstanceId }) => actorInstanceId === actor?.actorInstanceId)
        .map(({ revision }) => revision);
      // The maximum of no revisions is -Infinity, so this also fails for a window that is listed
      // as watching but never got a snapshot of this actor instance.
      expect(Math.max(...revisions)).toBe(actor?.snapshotRevision);
    }
  }

  // The actor host is still alive here: closing the windows alone must clear subscriptions,
  // pending subscriptions and tracked operations.
  for (const window of windows) window.destroy();
  expect(remote.inspectSubscriptions()).toEqual([]);
  expect(remote.inspectPendingSubscriptions()).toEqual([]);
  expect(operations.inspect().total).toBe(0);
  for (const { id } of machines)
    for (const key of keys)
      expect(actors.inspectAdmission(id, key)).toMatchObject({
        phase: "open",
        trackedContinuations: 0,
      });
  // Disposing the host also reports the actors that were still alive, which completes `sums` for
  // the comparison below.
  await actors.dispose();
  expect(machines.flatMap(({ id }) => keys.filter((key) => actors.peek(id, key)))).toEqual([]);
  expect(clock.timers.size).toBe(0);

  // Every intent has one receipt, and counts exactly once if that says so.
  const applied = new Map<string, number>();
  for (const [messageId, deliveries] of receipts) {
    const [receipt, ...others] = await Promise.all(deliveries);
    // A delivery that failed counts as null, so its repetition must have failed too.
    for (const other of others) expect(other, messageId).toEqual(receipt);
    // Work messages are left out, since they do not add `big`.
    if (receipt?.kind !== "applied" || !messageId.startsWith("add")) continue;
    const { actorInstanceId } = receipt;
    applied.set(actorInstanceId, (applied.get(actorInstanceId) ?? 0) + 1);
  }
  // Guards against a run in which hardly anything was applied and the comparison below would prove
  // little.
  expect(applied.size).toBeGreaterThan(10);
  // A sum of 3000004 means three adds and four finished pieces of work. There are at most 5000
  // steps, so finished work can never add up to another `big`.
  for (const [actorInstanceId, sum] of sums)
    expect(Math.floor(sum / big), actorInstanceId).toBe(applied.get(actorInstanceId) ?? 0);
});
