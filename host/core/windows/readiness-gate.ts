import { immediateScheduler, StateMachineDispatcher } from "#bridge/shared/state/dispatcher.ts";
import {
  appliedTransition,
  ignoredTransition,
  type TransitionResult,
} from "#bridge/shared/state/transition.ts";

/** Something that may go on only while the target window's page is loaded. */
export interface ReadinessListener {
  markReady(): void;
  markNotReady(): void;
}

interface ReadinessState {
  /** Keys of windows, not the windows: the state is plain data. */
  target: number | null;
  /** In the order in which their pages became ready. */
  readyWindows: readonly number[];
}

type ReadinessEvent =
  | { type: "TARGET_CHANGED"; target: number | null }
  | { type: "WINDOW_READY"; window: number }
  | { type: "WINDOW_NOT_READY"; window: number };

type ReadinessCommand = "MarkQueueReady" | "MarkQueueNotReady";

function readinessTransition(
  state: ReadinessState,
  event: ReadinessEvent,
): TransitionResult<ReadinessState, ReadinessCommand> {
  const { target, readyWindows } = state;
  if (event.type === "TARGET_CHANGED") {
    if (event.target === target) return ignoredTransition(state, "target-unchanged");
    const ready = event.target !== null && readyWindows.includes(event.target);
    return appliedTransition({ target: event.target, readyWindows }, [
      ready ? "MarkQueueReady" : "MarkQueueNotReady",
    ]);
  }
  const { window } = event;
  const wasReady = readyWindows.includes(window);
  if (event.type === "WINDOW_READY") {
    if (wasReady) return ignoredTransition(state, "window-already-ready");
    return appliedTransition(
      { target, readyWindows: [...readyWindows, window] },
      window === target ? ["MarkQueueReady"] : [],
    );
  }
  if (!wasReady) return ignoredTransition(state, "window-already-not-ready");
  return appliedTransition(
    { target, readyWindows: readyWindows.filter((other) => other !== window) },
    window === target ? ["MarkQueueNotReady"] : [],
  );
}

/** Follows the main window and the pages that have loaded; opens and closes `listener`. */
export class WindowReadinessGate<Window extends object> {
  readonly #machine: StateMachineDispatcher<ReadinessState, ReadinessEvent, ReadinessCommand>;
  // Weak, so that a closed window is forgotten.
  readonly #keys = new WeakMap<Window, number>();
  #lastKey = 0;
  #target: Window | null = null;

  constructor(listener: ReadinessListener) {
    this.#machine = new StateMachineDispatcher({
      initialState: { target: null, readyWindows: [] },
      transition: readinessTransition,
      scheduler: immediateScheduler(),
      runCommand: (command) =>
        command === "MarkQueueReady" ? listener.markReady() : listener.markNotReady(),
    });
  }

  getTarget(): Window | null {
    return this.#target;
  }

  setTarget(window: Window | null): void {
    this.#target = window;
    this.#machine.send({ type: "TARGET_CHANGED", target: window && this.#keyOf(window) });
  }

  markReady(window: Window): void {
    this.#machine.send({ type: "WINDOW_READY", window: this.#keyOf(window) });
  }

  markNotReady(window: Window): void {
    this.#machine.send({ type: "WINDOW_NOT_READY", window: this.#keyOf(window) });
  }

  #keyOf(window: Window): number {
    const key = this.#keys.get(window) ?? ++this.#lastKey;
    this.#keys.set(window, key);
    return key;
  }
}

export interface ReadinessQueue<Item> extends ReadinessListener {
  /** Delivers the item now, or as soon as the queue is ready. */
  handle(item: Item): void;
}

/** Holds items back, in order, while it is not ready; it begins so. */
export function createReadinessQueue<Item>(deliver: (item: Item) => void): ReadinessQueue<Item> {
  let ready = false;
  let buffered: Item[] = [];
  return {
    handle(item) {
      if (ready) deliver(item);
      else buffered.push(item);
    },
    markReady() {
      if (ready) return;
      ready = true;
      const items = buffered;
      buffered = [];
      for (const item of items) deliver(item);
    },
    markNotReady() {
      ready = false;
    },
  };
}
