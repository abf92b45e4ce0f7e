/*
 * Checks how the actor host creates, finds, fences and disposes actors, using a counter machine
 * whose work ends on demand. Each test builds its own host through `setUp`, changes parts of the
 * machine where needed, and reads the outcome from counts, revisions and refusal codes. Work goes
 * from an actor to a promise that the test holds, and comes back as a `WORK_DONE` event when
 * `finish` resolves it. Time is faked, so delays pass only when a test advances them.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import { defaultClock } from "#bridge/shared/state/clock.ts";
import { ActorHost } from "./actor-host.ts";
import type { ActorTicket } from "./actor-admission.ts";
import type { CapturedSink } from "./captured-sink.ts";
import type { MachineContext, MachineDefinition } from "./definition.ts";
import type { LocalActor } from "./local-actor.ts";
import { type CounterTypes, createCounterMachine } from "./test-support/test-machine.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const key = { id: 1 };
const add = { type: "ADD", by: 1 } as const;
const work = (operationId: string) => ({ type: "WORK", operationId }) as const;

/** A counter whose work ends when the test says so. */
function setUp(change: (machine: MachineDefinition<CounterTypes>) => object = () => ({})) {
  const reports: unknown[] = [];
  const running = new Map<string, () => void>();
  const counter = createCounterMachine(
    (operationId) => new Promise((resolve) => running.set(operationId, resolve)),
  );
  // The change replaces whole fields of the counter, so a test that alters one lifecycle setting
  // must spread the rest of the lifecycle itself.
  const machine: MachineDefinition<CounterTypes> = { ...counter, ...change(counter) };
  const host = new ActorHost({
    placement: "main",
    clock: defaultClock,
    ids: defaultIdSource,
    reportError: ({ failure }) => reports.push(failure),
  });
  host.register(machine);
  const finish = async (operationId: string) => {
    running.get(operationId)?.();
    // Advancing by zero lets pending promise callbacks run, so the result of the work has reached
    // the actor before the test goes on.
    await vi.advanceTimersByTimeAsync(0);
  };
  // The generation is captured right before its use, so a refusal comes from the present state of
  // the key and not from an old capture.
  const watch = (watched: typeof key) =>
    host.localRef(machine, watched, host.captureAdmissionGeneration("counter", watched));
  return { host, machine, watch, finish, reports };
}

/**
 * Gives the code of a refusal, or the kind of the result if the event did not fail.
 */
async function refusalOf(ticket: ActorTicket): Promise<unknown> {
  const result = await ticket.settled;
  return result.kind === "failed" ? (result.error as { code: string }).code : result.kind;
}

const codeOf = (attempt: () => unknown): unknown => {
  try {
    attempt();
    return "allowed";
  } catch (error) {
    // An error without a code gives undefined, which differs from "allowed".
    return (error as { code?: string }).code;
  }
};

describe("an actor", () => {
  test("belongs to its key, however the key was made, and only watchers create it", async () => {
    const { host, machine, watch } = setUp();
    // Without an actor, naming an instance decides the refusal: no name means that dispatch may
    // not create one, while a name means that the instance is gone.
    expect(await refusalOf(host.dispatch(machine, key, add))).toBe("dispatch-does-not-create");
    expect(await refusalOf(host.dispatch(machine, key, add, "counter-actor:gone"))).toBe(
      "stale-actor-instance",
    );
    const actor = watch(key);
    // Another object with equal content finds the same actor, because keys are compared by their
    // text.
    expect(host.ensure(machine, { id: 1 })).toBe(actor);
    expect(host.ensure(machine, { id: 2 })).not.toBe(actor);
    host.dispatch(machine, { id: 1 }, add);
    expect(actor.getSnapshot().count).toBe(1);
  });

  test("counts states and transitions", () => {
    const { host, machine } = setUp();
    const actor = host.ensure(machine, key);
    actor.send(add);
    actor.send({ type: "ADD", by: 0 });
    // Adding 0 is a transition without a new state, so the sequence reaches 2 while the revision
    // stays at 1.
    expect(actor.getMetadata()).toMatchObject({ snapshotRevision: 1, transactionSequence: 2 });
  });

  test.each([
    ["captured", 1],
    ["allow-advance", 2],
  ] as const)("with the policy %s, work that others overtook counts %i", async (policy, count) => {
    const { host, machine, finish } = setUp(() => ({ commandSinkRevisionPolicy: policy }));
    const actor = host.ensure(machine, key);
    actor.send(work("a"));
    // This moves the revision on while the work is running. Under `captured` the result of the
    // work is then refused and the count stays 1; under `allow-advance` it is taken and makes 2.
    actor.send(add);
    await finish("a");
    expect(actor.getSnapshot().count).toBe(count);
  });

  test("takes several events of one piece of work", () => {
    const { host, machine } = setUp();
    const actor = host.ensure(machine, key);
    const sink = actor.captureSink();
    // The sink follows its own events, so the second is not refused for the revision that the
    // first one made.
    sink.send(add);
    sink.send(add);
    expect(actor.getSnapshot().count).toBe(2);
    // An event from elsewhere makes the count 3 and leaves the sink behind; its next event is
    // dropped, and the count is still 3.
    actor.send(add);
    sink.send(add);
    expect(actor.getSnapshot().count).toBe(3);
    expect(() => actor.trackCaptured(sink, async () => {})).toThrow(
      "Captured external work does not target the current actor revision",
    );
  });

  test("processes what its own parts sent while it was being built", () => {
    let early: CapturedSink | undefined;
    const { host, machine } = setUp((counter) => ({
      createCommandRunner(context: MachineContext<CounterTypes>) {
        // The command runner is made while the actor is being built, so these events are sent
        // before the actor can process them.
        early = context.captureSink();
        early.send(add);
        context.send(add);
        early.send(add);
        return counter.createCommandRunner(context);
      },
    }));
    // The last one came after somebody else's event.
    expect(host.ensure(machine, key).getSnapshot().count).toBe(2);
  });

  test("goes when nobody has watched it for a while", async () => {
    const { host, machine } = setUp(({ lifecycle }) => ({
      lifecycle: { ...lifecycle, idleEviction: { kind: "dispose-after", delayMs: 1000 } },
    }));
    const actor = host.ensure(machine, key);
    const leave = actor.subscribe(() => {});
    // Time with a watcher does not count. The delay begins at `leave`, so the actor is still there
    // after 900 ms and gone after 1000.
    await vi.advanceTimersByTimeAsync(5000);
    leave();
    await vi.advanceTimersByTimeAsync(900);
    expect(host.peek("counter", key)).toBe(actor);
    await vi.advanceTimersByTimeAsync(100);
    expect(host.peek("counter", key)).toBeUndefined();
    // No timer may outlive the actor.
    expect(vi.getTimerCount()).toBe(0);
  });

  test("stays while its state is not terminal", async () => {
    const { host, machine } = setUp(({ lifecycle }) => ({
      lifecycle: {
        ...lifecycle,
        isTerminal: ({ count }: CounterTypes["state"]) => count === 1,
        terminalRetention: { kind: "dispose-after", delayMs: 1000 },
      },
    }));
    const actor = host.ensure(machine, key);
    actor.send(add);
    await vi.advanceTimersByTimeAsync(500);
    // Leaving the terminal state at 500 ms, with the count going from 1 to 2, calls off the
    // disposal that was due at 1000.
    actor.send(add);
    await vi.advanceTimersByTimeAsync(5000);
    expect(actor.isDisposing()).toBe(false);
    // The count is 1 again, and the full delay of 1000 ms starts anew.
    actor.send({ type: "ADD", by: -1 });
    await vi.advanceTimersByTimeAsync(1000);
    expect(actor.isDisposing()).toBe(true);
  });
});

describe("a disposal", () => {
  test("runs every step in order, and the key can be used again", async () => {
    const steps: string[] = [];
    const { host, machine } = setUp(({ lifecycle }) => ({
      createCommandRunner({ tasks }: MachineContext<CounterTypes>) {
        // The task registers its own cancellation, which the disposal is expected to run after the
        // waiters are settled.
        tasks.replace("task", () => steps.push("task"));
        return async () => {};
      },
      lifecycle: {
        ...lifecycle,
        settleWaiters: () => {
          steps.push("settleWaiters");
          // A failing step must not keep the later ones from running; the error comes out at the
          // end, when the disposal is rejected.
          throw new Error("no waiter");
        },
        flush: async () => void steps.push("flush"),
        onDisposed: ({ cause }: { cause: string }) => steps.push(`onDisposed: ${cause}`),
      },
    }));
    host.onActorDisposed(({ metadata }) => steps.push(`revision ${metadata.snapshotRevision}`));
    const actor = host.ensure(machine, key);
    actor.send(add);
    const disposal = actor.dispose("entity-deletion");
    // The actor takes no more events once its disposal has begun, which is why the listener sees
    // revision 1 and not 2.
    actor.send(add);
    expect(codeOf(() => host.ensure(machine, key))).toBe("actor-disposing");
    // This joins the running disposal instead of starting another. Its default cause, "explicit",
    // does not replace "entity-deletion" in the steps below.
    await expect(host.disposeKey("counter", key)).rejects.toThrow("Actor counter disposal failed");
    await expect(disposal).rejects.toThrow();
    expect(steps).toEqual([
      "settleWaiters",
      "task",
      "flush",
      "onDisposed: entity-deletion",
      "revision 1",
    ]);
    expect(host.ensure(machine, key).getSnapshot().count).toBe(0);
  });

  test("drops what work of the former actor reports", async () => {
    const { host, machine, finish } = setUp();
    const former = host.ensure(machine, key);
    former.send(work("a"));
    await host.disposeKey("counter", key);
    const actor = host.ensure(machine, key);
    actor.send(work("a"));
    await finish("a");
    expect(actor.getSnapshot().count).toBe(1);
    // The new actor has the same key but another instance id, so an event meant for the former one
    // is refused.
    expect(await refusalOf(host.dispatch(machine, key, add, former.actorInstanceId))).toBe(
      "stale-actor-instance",
    );
  });

  test("of a machine makes older preparations stale, and of the host everything", async () => {
    const flushed: string[] = [];
    const { host, machine } = setUp(({ lifecycle }) => ({
      lifecycle: { ...lifecycle, flush: ({ cause }: { cause: string }) => flushed.push(cause) },
    }));
    const generation = host.captureAdmissionGeneration("counter", key);
    const metadata = host.ensure(machine, key).getMetadata();
    const disposal = host.disposeMachine("counter");
    // A second call during the disposal gets the same promise.
    expect(host.disposeMachine("counter")).toBe(disposal);
    expect(codeOf(() => host.ensure(machine, key))).toBe("machine-disposing");
    await disposal;
    host.ensure(machine, key);
    // The machine takes actors again, but the generation was captured before its disposal and
    // stays stale.
    expect(await refusalOf(host.dispatchCaptured(machine, key, add, generation, metadata))).toBe(
      "stale-admission-generation",
    );
    await host.dispose();
    expect(await refusalOf(host.dispatch(machine, key, add))).toBe("host-disposed");
    // The second actor went with the host, and a shutdown does not flush.
    expect(flushed).toEqual(["machine-disposal"]);
  });

  test("asked for by the code that builds the actor leaves none behind", async () => {
    let disposal: Promise<void> | undefined;
    const { host, machine } = setUp((counter) => ({
      initialState: (counterKey: CounterTypes["key"]) => {
        // The code that builds the actor finds its own key taken, so it cannot start a second
        // construction inside the first.
        expect(codeOf(() => host.ensure(machine, key))).toBe("actor-constructing");
        // Not awaited here, since the construction has to return before the disposal can end.
        disposal ??= host.disposeKey("counter", key);
        return counter.initialState(counterKey);
      },
    }));
    expect(codeOf(() => host.ensure(machine, key))).toBe("actor-disposing");
    await disposal;
    expect(host.peek("counter", key)).toBeUndefined();
  });
});

describe("a fence", () => {
  // Lets running work report its result during a drain and keeps new events out.
  const onlyResults = ({ type }: CounterTypes["event"]) => type === "WORK_DONE";

  test("lets admitted work end, and nothing else in", async () => {
    const { host, machine, watch, finish } = setUp();
    const actor = host.ensure(machine, key);
    actor.send(work("a"));
    const before = host.captureAdmissionGeneration("counter", key);
    const fence = host.beginFence(machine, { key, allowDuringDrain: onlyResults });
    // A key has one fence at a time.
    expect(codeOf(() => host.beginFence(machine, { key, allowDuringDrain: onlyResults }))).toBe(
      "fence-active",
    );
    expect(await refusalOf(host.dispatch(machine, key, add))).toBe("key-fenced");
    // Watching is refused even though the actor exists.
    expect(codeOf(() => watch(key))).toBe("key-fenced");
    expect(() => fence.commit()).toThrow("A fence must finish sealing before it can commit");

    let sealed = false;
    const seal = fence.seal().then(() => (sealed = true));
    // The seal waits for the work itself; time alone does not complete it.
    await vi.advanceTimersByTimeAsync(1000);
    expect(sealed).toBe(false);
    expect(() => fence.abort()).toThrow("A fence cannot abort while sealing is in progress");
    await finish("a");
    await seal;
    // The result came in through the fence, while the event dispatched from outside did not.
    expect(actor.getSnapshot().count).toBe(1);

    // Only the first release has an effect; the second reports false.
    expect([fence.commit(), fence.release(), fence.release()]).toEqual([true, true, false]);
    // The commit ends the era of the key, so what was captured before the fence is stale. The
    // actor itself lives on and takes the next event.
    expect(host.isAdmissionGenerationCurrent("counter", key, before)).toBe(false);
    actor.send(add);
    expect(actor.getSnapshot().count).toBe(2);
  });

  test("with nothing to wait for is sealed at once, and opens again when aborted", () => {
    const { host, machine } = setUp();
    const fence = host.beginFence(machine, { key, allowDuringDrain: () => false });
    // The promise can be dropped because, with no admitted work, the phase changes before the call
    // returns.
    void fence.seal();
    expect(host.inspectAdmission("counter", key).phase).toBe("sealed");
    expect(codeOf(() => host.ensure(machine, key))).toBe("key-fenced");
    expect(fence.abort()).toBe(true);
    host.ensure(machine, key);
  });

  test("does not wait for commands that never start", async () => {
    const { host, machine } = setUp();
    const actor = host.ensure(machine, key);
    // Between the new state and its commands.
    actor.subscribe(() => void actor.dispose("explicit"));
    actor.send(work("never"));
    const fence = host.beginFence(machine, { key, allowDuringDrain: () => false });
    // Would hang if the work that the disposal cut off still counted as admitted.
    await fence.seal();
    expect(fence.commit()).toBe(true);
  });

  test("is refused for a key whose work nobody can wait for", () => {
    // This runner returns no promise, so the host cannot tell when the command ends, and a seal
    // could not know what to wait for.
    const { host, machine } = setUp(() => ({ createCommandRunner: () => () => {} }));
    host.ensure(machine, key).send(work("a"));
    expect(codeOf(() => host.beginFence(machine, { key, allowDuringDrain: () => true }))).toBe(
      "untracked-command-completion",
    );
  });

  test("of a machine closes all keys, also those without an actor", async () => {
    const { host, machine, watch } = setUp();
    host.ensure(machine, key).send(add);
    const fence = host.beginMachineFence(machine, { allowDuringDrain: () => false });
    expect(codeOf(() => host.beginMachineFence(machine, { allowDuringDrain: () => true }))).toBe(
      "machine-disposing",
    );
    // Key 2 has no actor and so no fence of its own; the fence of the machine refuses it.
    expect(codeOf(() => watch({ id: 2 }))).toBe("key-fenced");
    expect(await refusalOf(host.dispatch(machine, key, add))).toBe("key-fenced");
    expect(() => fence.commit()).toThrow("A machine fence must be sealed before commit");
    await fence.seal();
    expect([fence.commit(), fence.release()]).toEqual([true, true]);
    host.ensure(machine, { id: 2 });
  });

  test("that waits when the host goes does not wait for ever", async () => {
    const { host, machine } = setUp();
    host.ensure(machine, key).send(work("a"));
    const fence = host.beginFence(machine, { key, allowDuringDrain: onlyResults });
    // The expectation is attached before the host goes, so the rejection finds a handler when it
    // comes.
    const seal = expect(fence.seal()).rejects.toMatchObject({ code: "gate-disposed" });
    await host.dispose();
    await seal;
  });
});

test("a failing transition is reported and changes nothing", async () => {
  const { host, machine, reports } = setUp(() => ({
    transition: () => {
      throw new Error("broken");
    },
  }));
  const actor: LocalActor<CounterTypes> = host.ensure(machine, key);
  const ticket = actor.enqueue(add);
  expect(await ticket.settled).toMatchObject({ kind: "failed", stage: "transition" });
  // The event did reach the actor, so there is metadata, with the revision still at 0; a refused
  // ticket would have none.
  expect(ticket.getSettledMetadata()).toMatchObject({ snapshotRevision: 0 });
  expect(reports).toMatchObject([{ stage: "transition" }]);
});
