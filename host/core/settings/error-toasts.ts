import { type ErrorToastMessage, miscEvents } from "#bridge/contracts/misc.ts";
import { safeSend } from "#bridge/host/broadcast.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";

type Page = Pick<WindowEndpoint, "isDestroyed" | "isCrashed" | "send" | "on">;

/** Keeps error messages of the host until a window can show them. */
class ErrorToastQueue {
  readonly #ready = new Set<Page>();
  #pending: ErrorToastMessage[] = [];

  /** Shows the message in every window that is ready, or keeps it for the first that will be. */
  queue(message: ErrorToastMessage): void {
    if (this.#ready.size === 0) this.#pending.push(message);
    for (const page of this.#ready) safeSend(page, miscEvents.errorToast.channel, message);
  }

  /** A window's page can show error toasts from now on. */
  markReady(page: Page): void {
    if (!this.#ready.has(page)) {
      this.#ready.add(page);
      // A page that loads again is not ready until it says so once more.
      const unsubscribe = page.on("document-ended", () => {
        this.#ready.delete(page);
        unsubscribe();
      });
    }
    const pending = this.#pending;
    this.#pending = [];
    for (const message of pending) safeSend(page, miscEvents.errorToast.channel, message);
  }
}

const errorToasts = new ErrorToastQueue();

export const queueErrorToast = (message: ErrorToastMessage): void => errorToasts.queue(message);
export const markErrorToastReady = (page: Page): void => errorToasts.markReady(page);
