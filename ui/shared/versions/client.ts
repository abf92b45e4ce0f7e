/*
 * Turns events of the version pane into changes of the local pane store, lease requests and
 * intents for the host's preview machine. `send` is the way in: it builds an intent, delivers it
 * and can wait for the operation to end. Selections for one app run one after the other, and an
 * epoch from the interest queue tells a waiting selection whether it is still wanted. What the
 * window shows is merged from the host's state and the pane's.
 */
import {
  type VersionPreviewIntent,
  versionPreviewKey,
  versionPreviewWindowMachine,
} from "#bridge/shared/machines/version-preview.ts";
import type { RemoteMachineClient } from "#ui/machines/remote-client.ts";
import {
  newVersionPreviewOperationId,
  toVersionPreviewIntent,
  type VersionPaneEvent,
} from "./events.ts";
import { PreviewWindowInterestQueue } from "./interest-queue.ts";
import { VersionPaneStore } from "./pane-store.ts";
import { type Acceptance, type VersionPreviewActor, watchOperation } from "./settlement.ts";
import { mergeVersionPaneState, type VersionPreviewState } from "./state.ts";

/** Tries a request three times, and throws its last failure. */
export function attempt<Result>(request: () => Promise<Result>): Promise<Result> {
  // Each catch runs the request again at once, without a pause. If two calls fail and the third
  // succeeds, the caller sees just the result, so the request must bear repeating.
  return request().catch(request).catch(request);
}

/** The host takes no other version meanwhile. */
async function endOfCheckout(actor: VersionPreviewActor): Promise<void> {
  const end = Promise.withResolvers<void>();
  const check = () => {
    if (actor.getSnapshot().state.type !== "checking-out") end.resolve();
  };
  const stop = actor.subscribe(check);
  // Checked after subscribing, so an end that came before is not missed; resolving twice does no
  // harm.
  check();
  await end.promise;
  stop();
}

/** The window's side of the version previews: it never changes a repository, it asks the host. */
export class VersionPreviewClient {
  readonly panes = new VersionPaneStore();
  readonly interest = new PreviewWindowInterestQueue();
  readonly #machines: RemoteMachineClient;
  /**
   * The latest selection per app, on which the next one is chained.
   */
  readonly #lastSelections = new Map<number, Promise<unknown>>();

  constructor(machines: RemoteMachineClient) {
    this.#machines = machines;
  }

  actor(appId: number): VersionPreviewActor {
    return this.#machines.actor(versionPreviewWindowMachine, versionPreviewKey(appId));
  }

  getState(appId: number): VersionPreviewState {
    const host = this.actor(appId).getSnapshot().state;
    return mergeVersionPaneState(appId, host, this.panes.getSnapshot(appId));
  }

  /** Resolves once the host has taken the event; with `wait`, once its operation has ended. */
  async send(appId: number, event: VersionPaneEvent, { wait = false } = {}): Promise<void> {
    if (event.type === "OPEN") await this.interest.acquire(appId);
    // These two change the pane later: a selection once the host has accepted it, a close once the
    // lease is released. If the host refuses, the pane stays as it was.
    if (event.type !== "SELECT_VERSION" && event.type !== "CLOSE") this.panes.send(appId, event);
    const intent = toVersionPreviewIntent(event, newVersionPreviewOperationId());
    if (!intent) return;

    // Watching begins before delivery, as the operation may end before its receipt has been
    // handled.
    const operation = watchOperation(this.actor(appId), intent.operationId);
    try {
      const acceptance = await this.#deliver(appId, intent);
      if (wait && acceptance) await operation.waitForEnd(acceptance);
    } finally {
      operation.stop();
    }
  }

  async giveBackLease(appId: number): Promise<void> {
    // Made outside the retried function, so that all tries carry the same id.
    const operationId = newVersionPreviewOperationId();
    await attempt(() => this.interest.release(appId, operationId, { type: "close" }));
  }

  dispose(): void {
    this.panes.dispose();
  }

  /** Returns null when there is nothing to wait for. */
  #deliver(appId: number, intent: VersionPreviewIntent): Promise<Acceptance | null> {
    if (intent.type === "CLOSE") return this.#close(appId, intent.operationId);
    if (intent.type !== "SELECT_VERSION") {
      // Or the version would be checked out after a restore.
      this.interest.dropSelections(appId);
      return this.#dispatch(appId, intent);
    }

    // Taken when the event is sent, not when its turn comes, so a restore or close in between
    // makes it outdated.
    const epoch = this.interest.selectionEpoch(appId);
    const select = () => this.#select(appId, intent, epoch);
    // `select` serves as both handlers, so a failed selection does not block the one behind it.
    const selection = (this.#lastSelections.get(appId) ?? Promise.resolve()).then(select, select);
    this.#lastSelections.set(appId, selection);
    return selection;
  }

  /** The host closes the preview itself when the last window gives up the lease. */
  async #close(appId: number, operationId: string): Promise<Acceptance | null> {
    const { cleanupStarted } = await this.interest.release(appId, operationId, { type: "close" });
    this.panes.send(appId, { type: "CLOSE" });
    return cleanupStarted ? "closing" : null;
  }

  async #select(
    appId: number,
    intent: Extract<VersionPreviewIntent, { type: "SELECT_VERSION" }>,
    epoch: number,
  ): Promise<Acceptance | null> {
    const isWanted = () => this.interest.isSelectionEpochCurrent(appId, epoch);
    // The selection before this one has moved the actor's revision.
    await this.actor(appId).resync();
    await endOfCheckout(this.actor(appId));
    // Checked before the lease is requested and again after, because each await leaves room for a
    // close or a restore.
    if (!isWanted()) return null;

    const { acquired } = await this.interest.acquire(appId);
    let isShown = false;
    try {
      if (!isWanted()) return null;
      const acceptance = await this.#dispatch(appId, intent);
      this.panes.send(appId, { type: "SELECT_VERSION", versionId: intent.versionId });
      isShown = true;
      return acceptance;
    } finally {
      // Gives back just a lease that this call acquired. If `acquired` is false, nothing is
      // released, even when the dispatch fails.
      if (acquired && !isShown) await this.giveBackLease(appId);
    }
  }

  async #dispatch(appId: number, intent: VersionPreviewIntent): Promise<Acceptance | null> {
    const actor = this.actor(appId);
    const receipt = await actor.dispatch(intent);
    if (receipt.kind === "applied") return { appliedAtRevision: receipt.revision };

    // Selecting the version that is already the target changes nothing on the host, so an
    // "ignored" receipt counts as success there. Any other receipt that is not "applied" throws.
    const { state } = actor.getSnapshot();
    const isSelectedAlready =
      receipt.kind === "ignored" &&
      intent.type === "SELECT_VERSION" &&
      "session" in state &&
      state.session.targetVersionId === intent.versionId;
    if (isSelectedAlready) return null;
    // Not translated: a fault of the program.
    throw new Error("The version operation was not accepted");
  }
}
