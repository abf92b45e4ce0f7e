/*
 * Holds, for each app, whether its version history or a version's diff is showing in this window.
 * Events enter through `VersionPaneStore.send`, `nextPaneState` computes the next state without
 * side effects, and the app's snapshot store receives it. Stores are created on the first
 * subscription or event, and an app without one reads as closed.
 */
import { SnapshotStore } from "#bridge/shared/state/snapshot-store.ts";
import type { VersionDiffFile, VersionPaneEvent } from "./events.ts";

/** What one window shows of an app's versions; the host never learns of it. */
export type VersionPaneState =
  | { type: "closed" }
  | { type: "browsing" }
  | {
      type: "viewing-diff";
      versionId: string;
      file: VersionDiffFile | null;
      /** The history stays beside a diff that was opened from it. */
      paneVisible: boolean;
    };

/**
 * One shared object, so repeated reads of an app without a store return the same reference.
 */
const closed: VersionPaneState = { type: "closed" };
const browsing: VersionPaneState = { type: "browsing" };

function nextPaneState(state: VersionPaneState, event: VersionPaneEvent): VersionPaneState {
  switch (event.type) {
    case "OPEN":
      return browsing;
    case "SELECT_VERSION":
      // Selected in the history, which therefore stays visible; `VIEW_VERSION_DIFF` below shows a
      // diff without it.
      return { type: "viewing-diff", versionId: event.versionId, file: null, paneVisible: true };
    case "VIEW_VERSION_DIFF": {
      const { versionId, file } = event;
      return { type: "viewing-diff", versionId, file, paneVisible: false };
    }
    case "SELECT_DIFF_FILE":
      return state.type === "viewing-diff" ? { ...state, file: event.file } : state;
    case "CLOSE_VERSION_DIFF":
      if (state.type !== "viewing-diff") return state;
      // The version may be checked out: the history says so, and leads back.
      return state.paneVisible ? browsing : closed;
    case "CLOSE":
    case "APP_CHANGED":
      return closed;
    default:
      // Events such as `RESTORE` or `UNDO` do not alter the pane, and the same state object is
      // returned.
      return state;
  }
}

/** The version panes of a window, by app. */
export class VersionPaneStore {
  readonly #stores = new Map<number, SnapshotStore<VersionPaneState>>();

  getSnapshot(appId: number): VersionPaneState {
    return this.#stores.get(appId)?.getSnapshot() ?? closed;
  }

  isPaneVisible(appId: number): boolean {
    const state = this.getSnapshot(appId);
    return state.type === "viewing-diff" ? state.paneVisible : state.type === "browsing";
  }

  subscribe(appId: number, listener: () => void): () => void {
    // Creates the store if need be, so a listener added before the first event still hears it.
    return this.#ensure(appId).subscribe(listener);
  }

  send(appId: number, event: VersionPaneEvent): void {
    this.#ensure(appId).setState(nextPaneState(this.getSnapshot(appId), event));
  }

  /**
   * An arrow property keeps `this` when the function is handed over as a callback.
   */
  readonly disposeKey = (appId: number): void => {
    this.#stores.get(appId)?.dispose();
    this.#stores.delete(appId);
  };

  dispose(): void {
    // A Map allows the current key to be deleted while its keys are walked.
    for (const appId of this.#stores.keys()) this.disposeKey(appId);
  }

  #ensure(appId: number): SnapshotStore<VersionPaneState> {
    const store = this.#stores.get(appId) ?? new SnapshotStore(closed);
    this.#stores.set(appId, store);
    return store;
  }
}
