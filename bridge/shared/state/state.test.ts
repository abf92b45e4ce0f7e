/*
 * Tests the state helpers together: the dispatcher through a small counter machine, the checks on
 * transition results, structural equality, the task scope and the keyed timers. The dispatcher
 * tests record what happens in arrays and compare the order, since order is most of what the
 * dispatcher promises. The timer test drives a hand-made clock, so no real time passes.
 */
import { describe, expect, test } from "vitest";
import type { Clock } from "./clock.ts";
import {
  type DispatcherFailureReport,
  type DispatcherOptions,
  immediateScheduler,
  StateMachineDispatcher,
} from "./dispatcher.ts";
import { KeyedTimerSet } from "./keyed-timer-set.ts";
import { TaskScope } from "./task-scope.ts";
import {
  appliedTransition,
  deepEqual,
  ignoredTransition,
  validateTransitionResult,
} from "./transition.ts";

type Options = DispatcherOptions<number, string, string, string>;

/** A counter: "add" adds one, "say" announces, "run:x" runs the command x. */
function counter(overrides: Partial<Options> = {}) {
  // Projections, outcomes and listener calls share one list, so a test can compare their order
  // across kinds.
  const seen: string[] = [];
  const reports: DispatcherFailureReport<string>[] = [];
  const machine = new StateMachineDispatcher<number, string, string, string>({
    initialState: 0,
    transition: (state, event) => {
      if (event === "add") return appliedTransition(state + 1, [], [`now ${state + 1}`]);
      if (event === "say") return appliedTransition(state, [], ["hello"]);
      // "run:add" moves the state by one and yields the command "add".
      if (event.startsWith("run:")) return appliedTransition(state + 1, [event.slice(4)]);
      if (event === "break") throw new Error("broken");
      return ignoredTransition(state, "unknown-event");
    },
    scheduler: immediateScheduler(),
    // By default a command sends itself back as an event, so "run:add" goes from 0 to 1 and its
    // command then goes on to 2.
    runCommand: (command, send) => send(command),
    project: (state) => void seen.push(`project ${state}`),
    publishOutcome: (outcome) => void seen.push(`outcome ${outcome}`),
    reportError: (report) => void reports.push(report),
    ...overrides,
  });
  // Subscribed after construction, so the initial state leaves no entry in the list.
  machine.subscribe(() => void seen.push(`listener ${machine.getSnapshot()}`));
  return { machine, seen, reports };
}

describe("a dispatcher", () => {
  test("projects, publishes, then tells listeners; only a new state reaches listeners", () => {
    const { machine, seen } = counter();
    machine.send("add");
    machine.send("say");
    // "say" keeps the state at 1, so it is projected and published again but adds no second
    // listener entry.
    expect(seen).toEqual([
      "project 1",
      "outcome now 1",
      "listener 1",
      "project 1",
      "outcome hello",
    ]);
  });

  test("settles an event before the events that it caused", async () => {
    const order: string[] = [];
    const { machine } = counter();
    // The callback sees 1 because the "add" sent by the command is still queued. Both events are
    // done when enqueue returns, so the snapshot below is already 2.
    const ticket = machine.enqueue("run:add", () => order.push(`run ${machine.getSnapshot()}`));
    expect(machine.getSnapshot()).toBe(2);
    expect(order).toEqual(["run 1"]);
    expect(await ticket.settled).toEqual({ kind: "applied", state: 1 });
  });

  test("answers every way an event can end", async () => {
    const { machine, reports } = counter();
    expect(await machine.enqueue("what").settled).toMatchObject({ reason: "unknown-event" });
    expect(await machine.enqueue("break").settled).toMatchObject({ stage: "transition" });
    // Only the thrown error is reported; an ignored event is a normal ending.
    expect(reports.map(({ stage }) => stage)).toEqual(["transition"]);
    machine.dispose();
    expect(await machine.enqueue("add").settled).toEqual({ kind: "disposed" });
  });

  test("commits nothing when admission stops before the commit", async () => {
    // The hook may name machine before it is assigned, because it first runs when an event is
    // sent.
    const { machine, seen } = counter({ beforeCommit: () => machine.stopAdmission() });
    expect(await machine.enqueue("add").settled).toEqual({ kind: "disposed" });
    expect([machine.getSnapshot(), seen]).toEqual([0, []]);
  });

  test("settles the current event and drops the rest when a listener stops admission", async () => {
    const commands: string[] = [];
    const { machine } = counter({ runCommand: (command) => void commands.push(command) });
    let queued: Promise<unknown> = Promise.resolve();
    machine.subscribe(() => {
      // The listener runs during processing, so this event can only queue. Stopping admission
      // right after it leaves it to the drain loop, which settles it as disposed.
      queued = machine.enqueue("add").settled;
      machine.stopAdmission();
    });
    expect(await machine.enqueue("run:never").settled).toEqual({ kind: "applied", state: 1 });
    expect(await queued).toEqual({ kind: "disposed" });
    // The state had already moved to 1 when admission stopped, but scheduling comes after the
    // listeners, so the command does not start.
    expect(commands).toEqual([]);
  });

  test("turns a failed command into an event", async () => {
    const { machine, reports } = counter({
      runCommand: () => Promise.reject(new Error("no disk")),
      mapUnexpectedCommandError: () => "add",
    });
    machine.send("run:x");
    // The rejection is handled only after send has returned, hence the polling: "run:x" gives 1,
    // and the mapped "add" gives 2.
    await expect.poll(() => machine.getSnapshot()).toBe(2);
    expect(reports).toMatchObject([{ stage: "command", command: "x" }]);
  });

  test("refuses an asynchronous publisher, also one that hides it", () => {
    const message = "Transition outcome publisher must be synchronous and non-thenable";
    // Typed as unknown so that the cast below can pass an async function off as a synchronous one.
    // The constructor detects it before any event is sent.
    const publishLater: unknown = async () => {};
    expect(() => counter({ publishOutcome: publishLater as () => void })).toThrow(message);
    // A plain arrow function passes the constructor, and the promise that it returns is refused at
    // the first outcome. The promise resolves, so one report is all there is.
    const { machine, reports } = counter({ publishOutcome: () => Promise.resolve() as never });
    machine.send("say");
    expect(reports).toMatchObject([{ stage: "outcome", error: { message } }]);
  });
});

test.each([
  ["no record", null, "Transition did not return a valid result"],
  ["no state", { kind: "applied" }, "Transition result must include a state"],
  [
    "a copy in an ignored result",
    { kind: "ignored", state: { n: 1 }, reason: "x" },
    "Ignored transitions must retain the exact state reference",
  ],
  [
    "an equal copy in an applied result",
    { kind: "applied", state: { n: 1 }, commands: [] },
    "Applied value-equal states must reuse the previous reference",
  ],
  [
    "outcomes that are no list",
    { kind: "applied", state: { n: 2 }, commands: [], outcomes: {} },
    "Transition outcomes must be an array",
  ],
])("a transition may not return %s", (_, result, message) => {
  // The previous state is { n: 1 }, so rows with that value return an equal copy, while { n: 2 }
  // is a real change and gets as far as the check on outcomes.
  expect(() => validateTransitionResult({ n: 1 }, "event", result)).toThrow(message);
});

test("equality is structural and exact", () => {
  expect(deepEqual({ a: [1, Number.NaN], b: null }, { b: null, a: [1, Number.NaN] })).toBe(true);
  expect(deepEqual(["x"], { 0: "x" })).toBe(false);
  // Both objects have one key and read as undefined under either name, so comparing key counts and
  // values alone would call them equal.
  expect(deepEqual({ a: undefined }, { b: undefined })).toBe(false);
  expect(deepEqual(0, -0)).toBe(false);
});

test("a scope cleans up everything, the latest name first, and reports every failure", () => {
  const scope = new TaskScope();
  const order: string[] = [];
  scope.replace("first", () => order.push("replaced"));
  scope.replace("second", () => {
    throw new Error("second failed");
  });
  // Replacing runs the old clean-up at once but keeps the name's place in the map. "second"
  // therefore still counts as the latest name: it fails first on disposal, and "first" runs all
  // the same.
  scope.replace("first", () => order.push("first"));
  expect(order).toEqual(["replaced"]);
  expect(() => scope.dispose()).toThrow("TaskScope disposal failed");
  expect(order).toEqual(["replaced", "first"]);
  // A disposed scope stores nothing more and runs a late clean-up immediately.
  scope.replace("late", () => order.push("late"));
  expect(order.at(-1)).toBe("late");
});

test("only the latest timer of a name fires, and none after disposal", () => {
  const due: (() => void)[] = [];
  // Callbacks are collected to be called by hand, and the new length of the list serves as the
  // handle. Since cancel does nothing, replaced timers can still be called, which puts the timer
  // set's own check to the test.
  const clock: Clock = { now: () => 0, schedule: (callback) => due.push(callback), cancel() {} };
  const timers = new KeyedTimerSet<string, number>(clock);
  const fired: string[] = [];
  const start = (name: string, token: number) =>
    timers.replace(
      name,
      token,
      10,
      (value) => `${name} ${value}`,
      (event) => fired.push(event),
    );
  start("a", 1);
  // The same name and token again, so only the identity of the lease can tell the two timers
  // apart.
  start("a", 1);
  start("b", 2);
  expect([timers.has("a", 1), timers.has("a", 2), timers.has("c")]).toEqual([true, false, false]);
  // The first callback belongs to the replaced timer and emits nothing; the second one emits "a
  // 1".
  due[0]?.();
  due[1]?.();
  expect(fired).toEqual(["a 1"]);
  expect(timers.has("a")).toBe(false);
  timers.dispose();
  // The timer "b" was still pending at disposal, so its callback finds no lease and emits nothing.
  due[2]?.();
  expect(fired).toEqual(["a 1"]);
});
