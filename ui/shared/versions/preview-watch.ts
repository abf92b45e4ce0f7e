/*
 * Follows the preview actor of one app and adjusts the window's history pane to it. Each change of
 * the actor runs `#check`, which closes the pane when a preview has ended and claims the lease
 * when an old version is previewed but the pane is hidden. A claim that succeeds reopens the pane;
 * one that finds the lease taken is tried again after a pause. `stop` must be called to end the
 * subscription, the toast and the timer.
 */
import { showError } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";
import { attempt, type VersionPreviewClient } from "./client.ts";
import { RecoveryToast } from "./recovery-toast.tsx";
import type { VersionPreviewActor } from "./settlement.ts";

const recheckMs = 250;

/** Keeps the history pane of the selected app in step with the host, until it is stopped. */
export class PreviewWatch {
  readonly appId: number;
  readonly #client: VersionPreviewClient;
  readonly #actor: VersionPreviewActor;
  readonly #toast: RecoveryToast;
  readonly #unsubscribe: () => void;
  #lastType: string;
  /**
   * "claiming" blocks a second claim while one is running, and "reopened" records that this watch
   * opened the pane itself.
   */
  #orphan: "none" | "claiming" | "reopened" = "none";
  #recheck: ReturnType<typeof setTimeout> | undefined;
  #isStopped = false;

  constructor(client: VersionPreviewClient, appId: number) {
    this.appId = appId;
    this.#client = client;
    this.#actor = client.actor(appId);
    this.#toast = new RecoveryToast(this.#actor);
    // Read before the first `#check`, which compares the current state with it.
    this.#lastType = this.#actor.getSnapshot().state.type;
    this.#unsubscribe = this.#actor.subscribe(() => this.#check());
    this.#check();
  }

  stop(): void {
    this.#isStopped = true;
    this.#unsubscribe();
    this.#toast.dismiss();
    clearTimeout(this.#recheck);
  }

  #check(): void {
    const { state } = this.#actor.getSnapshot();
    if (state.type === "closed") {
      // Going from "previewing" to "closed" with the pane visible counts, and so does the end of a
      // restore or a branch switch whatever the pane shows. A state that was "closed" before does
      // not, so a history the user is browsing stays open.
      const hasMovedOn =
        this.#lastType === "restoring" ||
        this.#lastType === "switching-branch" ||
        // An answer that is written elsewhere ends the preview.
        (this.#lastType !== "closed" && this.#client.panes.isPaneVisible(this.appId));
      if (hasMovedOn || this.#orphan === "reopened")
        this.#client.panes.send(this.appId, { type: "CLOSE" });
      this.#orphan = "none";
    }
    if (this.#orphan === "none" && this.#isOrphaned()) void this.#claim();
    this.#lastType = state.type;
    this.#toast.update();
  }

  /** An old version is checked out to stay, and nothing in this window says so. */
  #isOrphaned(): boolean {
    const isPreviewing = this.#actor.getSnapshot().state.type === "previewing";
    return isPreviewing && !this.#isStopped && !this.#client.panes.isPaneVisible(this.appId);
  }

  async #claim(): Promise<void> {
    const { appId } = this;
    clearTimeout(this.#recheck);
    // Set before the first await, since the actor may change again while the request is under way.
    // If the request fails it stays so, and no new claim starts until the preview has closed.
    this.#orphan = "claiming";
    try {
      const { acquired } = await attempt(() => this.#client.interest.restoreIfOrphaned(appId));
      // Looked up again because the user may have opened the pane, or the watch may have stopped,
      // during the request.
      const isOrphaned = this.#isOrphaned();
      this.#orphan = acquired && isOrphaned ? "reopened" : "none";
      // If the lease was acquired but is no longer needed, the last branch gives it back, unless
      // the pane is visible by now and still relies on it.
      if (acquired && isOrphaned) this.#client.panes.send(appId, { type: "OPEN", appId });
      // Another window shows it, and may close without a word.
      else if (isOrphaned) this.#recheck = setTimeout(() => this.#check(), recheckMs);
      else if (acquired && !this.#client.panes.isPaneVisible(appId))
        await this.#client.giveBackLease(appId);
    } catch {
      showError(phrase("home:shared.versions.versionPreviewCouldNotRestored"));
    }
  }
}
