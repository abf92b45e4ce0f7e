import { vi } from "vitest";
import { markErrorToastReady } from "#host/core/settings/error-toasts.ts";

/** A window that shows errors from now on. Returns its `send`, with what it was sent. */
export function showErrorToasts() {
  const send = vi.fn();
  markErrorToastReady({
    send,
    isDestroyed: () => false,
    isCrashed: () => false,
    on: () => () => {},
  });
  return send;
}
