import { SnapshotStore } from "#bridge/shared/state/snapshot-store.ts";
import { createTransitionTraceObserver } from "#bridge/shared/state/transition-trace.ts";
import { FirstPromptEffectRunner, type FirstPromptPorts } from "./effect-runner.ts";
import type { FirstPromptCommand, FirstPromptEvent, FirstPromptState } from "./records.ts";
import { transitionFirstPrompt } from "./transition.ts";

/** Holds the state of a window's first-prompt flow and runs its commands one after the other. */
export class FirstPromptController {
  readonly #store = new SnapshotStore<FirstPromptState>({ type: "idle" });
  readonly #observer = createTransitionTraceObserver("first_prompt");
  readonly #runner = new FirstPromptEffectRunner(() => {
    // Not translated: a fault of the program.
    if (!this.#ports) throw new Error("First prompt dependencies are not initialised");
    return this.#ports;
  });
  #ports: FirstPromptPorts | undefined;
  readonly #queue: FirstPromptCommand[] = [];
  #isDraining = false;
  #isDisposed = false;

  /** Each command uses the latest ports, which see the current settings. */
  setPorts(ports: FirstPromptPorts): void {
    this.#ports = ports;
  }

  readonly getSnapshot = () => this.#store.getSnapshot();
  readonly subscribe = (listener: () => void) => this.#store.subscribe(listener);

  /** Returns whether the event was accepted. */
  readonly send = (event: FirstPromptEvent): boolean => {
    if (this.#isDisposed) return false;
    const previous = this.getSnapshot();
    const step = transitionFirstPrompt(previous, event);
    if (step.kind === "ignored") {
      this.#observer.onEventIgnored?.({ ...step, event });
      return false;
    }
    this.#observer.onTransitionApplied?.({ ...step, previous, event });
    // The state comes first: going home while it still waits for a provider would end the flow.
    this.#store.setState(step.state, () => this.#queue.push(...step.commands));
    void this.#drain();
    return true;
  };

  dispose(): void {
    this.#isDisposed = true;
    this.#queue.length = 0;
    this.#runner.dispose();
    this.#store.dispose();
  }

  async #drain(): Promise<void> {
    if (this.#isDraining) return;
    this.#isDraining = true;
    for (let command = this.#queue.shift(); command; command = this.#queue.shift()) {
      try {
        await this.#runner.run(command, this.send);
      } catch (error) {
        console.error(`[first-prompt] command "${command.type}" threw`, error);
      }
    }
    this.#isDraining = false;
  }
}
