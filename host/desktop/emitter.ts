import { createLogger } from "#host/base/logging.ts";
import type { EventSource } from "./types.ts";

const logger = createLogger("desktop");

/** Calls the listeners of an event in the order in which they were added. */
export class Emitter<Events extends Record<string, unknown[]>> implements EventSource<Events> {
  readonly #listeners: { [E in keyof Events]?: ((...args: Events[E]) => void)[] } = {};

  on<E extends keyof Events>(event: E, listener: (...args: Events[E]) => void): () => void {
    // An own function for each subscription: the same listener may be there twice.
    const entry = (...args: Events[E]) => listener(...args);
    this.#listeners[event] = [...(this.#listeners[event] ?? []), entry];
    return () => {
      this.#listeners[event] = this.#listeners[event]?.filter((one) => one !== entry);
    };
  }

  /** A listener that throws keeps no other one from its call. */
  emit<E extends keyof Events>(event: E, ...args: Events[E]): void {
    for (const listener of this.#listeners[event] ?? []) {
      try {
        listener(...args);
      } catch (error) {
        logger.error(`A listener of "${String(event)}" failed:`, error);
      }
    }
  }
}
