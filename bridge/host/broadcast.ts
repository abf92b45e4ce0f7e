import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";
import { windowRegistry } from "./window-registry.ts";

const log = createLogger("broadcast");

/** What a payload can be sent to: a window, or a stand-in that host code passes without one. */
export type EventTarget = Pick<WindowEndpoint, "isDestroyed" | "isCrashed" | "send">;

/** Sends to one endpoint if it can receive anything; never throws. */
export function safeSend(
  endpoint: EventTarget | null | undefined,
  channel: string,
  payload: unknown,
): void {
  try {
    if (!endpoint || endpoint.isDestroyed() || endpoint.isCrashed()) return;
    endpoint.send(channel, payload);
  } catch (error) {
    log.debug(`safeSend: failed to send on channel "${channel}" because: ${errorMessage(error)}`);
  }
}

/** Tells a window from the stand-ins that host code passes when no window is open. */
export function isWindowEndpoint(value: unknown): value is WindowEndpoint {
  if (typeof value !== "object" || value === null) return false;
  const { id, isDestroyed, send } = value as Partial<WindowEndpoint>;
  return Number.isInteger(id) && typeof isDestroyed === "function" && typeof send === "function";
}

export function broadcastToWindows(channel: string, payload: unknown): void {
  for (const endpoint of windowRegistry.liveEndpoints()) safeSend(endpoint, channel, payload);
}

/** Handles a window's request to all windows, and any other caller alone. */
export function broadcastFromSender(sender: EventTarget, channel: string, payload: unknown): void {
  if (isWindowEndpoint(sender)) {
    windowRegistry.ensureRegistered(sender);
    broadcastToWindows(channel, payload);
  } else safeSend(sender, channel, payload);
}
