/*
 * Keeps a separate list of console entries for each app. Appending merges the batch into the
 * current list within the limits and publishes the result as the new snapshot. Reading an app
 * without a console creates none.
 */
import { SnapshotStore } from "#bridge/shared/state/snapshot-store.ts";
import { KeyedControllerHost } from "#ui/machines/keyed-controller-host.ts";
import { type ConsoleEntry, mergeConsoleEntriesWithinLimits } from "./console-entries.ts";

/**
 * One shared array, so that an empty console gives the same reference at each read and does not
 * look changed.
 */
const noEntries: readonly ConsoleEntry[] = [];

/** The console of each app: server output, the page's logs and requests. In memory only. */
export class PreviewConsoleStore {
  readonly #buffers = new KeyedControllerHost((_appId: number) => new SnapshotStore(noEntries));

  getSnapshot(appId: number): readonly ConsoleEntry[] {
    return this.#buffers.get(appId)?.getSnapshot() ?? noEntries;
  }

  subscribeKey(appId: number, listener: () => void): () => void {
    return this.#buffers.subscribeKey(appId, listener);
  }

  append(appId: number, entries: readonly ConsoleEntry[]): void {
    if (entries.length === 0) return;
    const buffer = this.#buffers.ensure(appId);
    buffer.setState(mergeConsoleEntriesWithinLimits(appId, buffer.getSnapshot(), entries));
  }

  clear(appId: number): void {
    this.#buffers.disposeKey(appId);
  }

  dispose(): void {
    this.#buffers.dispose();
  }
}
