import { SnapshotStore } from "#bridge/shared/state/snapshot-store.ts";

/** One text for each key; a key that has none has the empty text. */
export class KeyedStringStore<Key = number> {
  readonly #stores = new Map<Key, SnapshotStore<string>>();
  #disposed = false;

  readonly getSnapshot = (key: Key): string => this.#stores.get(key)?.getSnapshot() ?? "";

  /** Is notified of every change of the key's text. */
  readonly subscribeKey = (key: Key, listener: () => void): (() => void) =>
    this.#disposed ? () => {} : this.#ensure(key).subscribe(listener);

  /** Whether the text has changed. */
  set(key: Key, text: string): boolean {
    if (this.#disposed || text === this.getSnapshot(key)) return false;
    return this.#ensure(key).setState(text);
  }

  clear(key: Key): boolean {
    return this.set(key, "");
  }

  /** Forgets the key with all who listen to it. */
  disposeKey(key: Key): void {
    this.#stores.get(key)?.dispose();
    this.#stores.delete(key);
  }

  dispose(): void {
    this.#disposed = true;
    for (const key of this.#stores.keys()) this.disposeKey(key);
  }

  #ensure(key: Key): SnapshotStore<string> {
    const store = this.#stores.get(key) ?? new SnapshotStore("");
    this.#stores.set(key, store);
    return store;
  }
}
