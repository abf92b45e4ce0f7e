/** One current state and whoever wants to be notified of the next one. */
export class SnapshotStore<State> {
  #state: State;
  readonly #listeners = new Set<{ notify: () => void }>();
  #disposed = false;

  constructor(initialState: State) {
    this.#state = initialState;
  }

  getSnapshot(): State {
    return this.#state;
  }

  subscribe(listener: () => void): () => void {
    if (this.#disposed) return () => {};
    const subscription = { notify: listener };
    this.#listeners.add(subscription);
    return () => this.#listeners.delete(subscription);
  }

  /** `onCommit` runs after the state is stored and before any listener is notified of it. */
  setState(next: State, onCommit?: () => void): boolean {
    if (this.#disposed || next === this.#state) return false;
    this.#state = next;
    onCommit?.();
    // Listeners that join now are notified of the next state.
    const listeners = [...this.#listeners];
    for (const { notify } of listeners) notify();
    return true;
  }

  dispose(): void {
    this.#disposed = true;
    this.#listeners.clear();
  }
}
