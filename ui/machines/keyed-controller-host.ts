type Listener = () => void;

export interface Controller {
  subscribe(listener: Listener): () => void;
  dispose(): void;
}

/** Makes one controller for each key when it is needed, and tells who listens to it. */
export class KeyedControllerHost<Key, C extends Controller> {
  readonly #createController: (key: Key) => C;
  readonly #entries = new Map<Key, { controller: C; unsubscribe(): void }>();
  readonly #keyListeners = new Map<Key, Set<Listener>>();
  #disposed = false;

  constructor(createController: (key: Key) => C) {
    this.#createController = createController;
  }

  ensure(key: Key): C {
    const known = this.get(key);
    if (known) return known;
    if (this.#disposed) throw new Error("Cannot create a controller on a disposed host");
    const controller = this.#createController(key);
    const unsubscribe = controller.subscribe(() => this.#notify(key));
    this.#entries.set(key, { controller, unsubscribe });
    return controller;
  }

  get(key: Key): C | undefined {
    return this.#entries.get(key)?.controller;
  }

  /** In the order in which their controllers were made. */
  keys(): Key[] {
    return [...this.#entries.keys()];
  }

  /** Also before the key has a controller. */
  subscribeKey(key: Key, listener: Listener): () => void {
    if (this.#disposed) return () => {};
    const listeners = this.#keyListeners.get(key) ?? new Set();
    this.#keyListeners.set(key, listeners.add(listener));
    return () => {
      listeners.delete(listener);
      if (listeners.size === 0 && this.#keyListeners.get(key) === listeners)
        this.#keyListeners.delete(key);
    };
  }

  /** Tells the key's listeners that it has no controller any more. */
  disposeKey(key: Key): void {
    if (!this.#entries.has(key)) return;
    this.#end(key);
    this.#notify(key);
  }

  dispose(): void {
    this.#disposed = true;
    this.#keyListeners.clear();
    for (const key of this.keys()) this.#end(key);
  }

  #end(key: Key): void {
    const entry = this.#entries.get(key);
    this.#entries.delete(key);
    entry?.unsubscribe();
    entry?.controller.dispose();
  }

  #notify(key: Key): void {
    for (const listener of this.#keyListeners.get(key) ?? []) listener();
  }
}
