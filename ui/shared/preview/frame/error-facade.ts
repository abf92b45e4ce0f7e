import type { PreviewIframeEvent } from "./state.ts";

interface Frames {
  send(appId: number, event: PreviewIframeEvent): void;
}

/**
 * Reports errors of an app's run and of its cloud sync to the preview. Reports arrive a microtask
 * later, so that they never run inside the caller's own state update.
 */
export class PreviewErrorFacade {
  readonly #frames: Frames;
  /** A late report must not bring back the state of a deleted app. */
  readonly #deletedAppIds = new Set<number>();

  constructor(frames: Frames) {
    this.#frames = frames;
  }

  setAppError(appId: number, message: string): void {
    this.#report(appId, { type: "APP_ERROR", message });
  }

  clearAppError(appId: number): void {
    this.#report(appId, { type: "APP_ERROR_CLEARED" });
  }

  setSyncError(appId: number, message: string): void {
    this.#report(appId, { type: "SYNC_ERROR", message });
  }

  clearSyncError(appId: number): void {
    this.#report(appId, { type: "SYNC_RECOVERED" });
  }

  disposeKey(appId: number): void {
    this.#deletedAppIds.add(appId);
  }

  #report(appId: number, event: PreviewIframeEvent): void {
    queueMicrotask(() => {
      if (!this.#deletedAppIds.has(appId)) this.#frames.send(appId, event);
    });
  }
}
