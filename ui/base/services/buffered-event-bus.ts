/** Hands events to its listeners; those that come before the first listener wait for it. */
export class BufferedEventBus<Event> {
  readonly #listeners = new Set<(event: Event) => void>();
  #pending: Event[] = [];

  emit(event: Event): void {
    if (this.#listeners.size === 0) this.#pending.push(event);
    else for (const listener of this.#listeners) listener(event);
  }

  /** The returned function ends the subscription. */
  subscribe(listener: (event: Event) => void): () => void {
    this.#listeners.add(listener);
    const waiting = this.#pending;
    this.#pending = [];
    for (const event of waiting) listener(event);
    return () => void this.#listeners.delete(listener);
  }
}
