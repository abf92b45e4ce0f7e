import { errorMessage, isExpectedErrorKind, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import type { ShellWindow, WindowEndpoint } from "#host/desktop/types.ts";
import { createLogger } from "#host/base/logging.ts";

const log = createLogger("telemetry");

const benignMessages: ReadonlySet<string> = new Set([
  "Supabase access token not found. Please authenticate first.",
]);

let openWindows: () => readonly Pick<ShellWindow, "page">[] = () => [];

/** Start-up hands in the shell's windows; until then events are dropped. */
export function connectTelemetry(windows: typeof openWindows): void {
  openWindows = windows;
}

/**
 * Hands an event to the first open window, which forwards it only with the user's consent. Never
 * throws; without a window the event is lost.
 */
export function sendTelemetryEvent(
  eventName: string,
  properties: Record<string, unknown> = {},
): void {
  const [window] = openWindows();
  if (window) sendTelemetryEventTo(window.page, eventName, properties);
}

export function sendTelemetryEventTo(
  page: Pick<WindowEndpoint, "send">,
  eventName: string,
  properties: Record<string, unknown>,
): void {
  try {
    page.send("telemetry:event", { eventName, properties });
  } catch (error) {
    log.warn("Error sending telemetry event:", error);
  }
}

/** Reports a failure unless it belongs to the normal course of work. */
export function reportExceptionTelemetry(
  thrown: unknown,
  properties: Record<string, unknown> = {},
): void {
  if (isExpectedError(thrown)) return;
  const error = thrown instanceof Error ? thrown : new Error(textOf(thrown));
  sendTelemetryEvent("$exception", {
    exception_name: error.name,
    exception_message: error.message,
    exception_stack_trace: error.stack,
    ...properties,
  });
}

/** True when no exception report is due. */
export function isExpectedError(thrown: unknown): boolean {
  if (isVelkrinStudioError(thrown))
    return isExpectedErrorKind(thrown.kind) || isNetworkDown(thrown.cause);
  if (
    thrown instanceof Error &&
    thrown.name === "RateLimitError" &&
    thrown.message.includes("(429)")
  )
    return true;
  return isNetworkDown(thrown) || benignMessages.has(textOf(thrown));
}

/** By the words of the HTTP client. */
const isNetworkDown = (thrown: unknown) =>
  thrown instanceof Error && thrown.name === "TypeError" && thrown.message === "fetch failed";

function textOf(thrown: unknown): string {
  return thrown === undefined || thrown === null ? "Unknown error" : errorMessage(thrown);
}
