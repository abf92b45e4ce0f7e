/*
 * Gates calls to the usage analytics service by the user's consent. Settings come in through
 * `mirrorTelemetryConsent`, which keeps the choice in local storage and starts or stops sending.
 * Events of the page and of the host go through the same client, whose calls are dropped, not
 * queued, unless telemetry is started and active. The functions exported at module level share one
 * instance, and the two `readMirrored` functions read the stored choice back without needing the
 * settings.
 */
import type { TelemetryEventMessage } from "#bridge/contracts/system.ts";
import { analyticsScriptUrl } from "#bridge/shared/analytics.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { buildSettings } from "../build-settings.ts";
import { type Analytics, createAnalyticsFrame } from "./analytics-frame.ts";

const consentKey = "velkrinStudioTelemetryConsent";
const userIdKey = "velkrinStudioTelemetryUserId";

/** Nothing leaves the machine before the user has opted in, and then only names of events. */
export function createTelemetry(analytics: Analytics | null) {
  // `isStarted` means that the service was asked to load and has not failed; `isActive` means that
  // consent stands. After an opt-out the first stays true, so a later opt-in loads no second
  // frame.
  let isStarted = false;
  let isActive = false;
  const send = (call: (service: Analytics) => void) => {
    if (analytics && isStarted && isActive) call(analytics);
  };

  const telemetryClient = {
    capture: (eventName: string) => send((service) => service.event(eventName)),
    captureException(thrown: unknown) {
      const { name, message } = toError(thrown);
      send((service) => {
        service.event("$exception");
        service.tag("exception_name", name);
        service.tag("exception_message", message);
      });
    },
  };

  function startTelemetry(): void {
    if (!analytics) return;
    isActive = true;
    if (!isStarted) {
      isStarted = true;
      // A failed load clears both flags: calls are dropped from then on, and the next
      // `startTelemetry` loads again.
      analytics.load().catch((error: unknown) => {
        isStarted = false;
        isActive = false;
        console.warn("Failed to initialize Clarity telemetry:", error);
      });
    }
    // Must follow `load()`, since the frame's client ignores calls made before loading has begun.
    analytics.consent(true);
  }

  function stopTelemetry(): void {
    // Goes out first, because `send` drops everything once `isActive` is false.
    send((service) => service.consent(false));
    isActive = false;
  }

  function identifyTelemetryUser(userId: string | null | undefined): void {
    if (userId) send((service) => service.identify(userId));
  }

  return {
    getTelemetry: () => telemetryClient,
    startTelemetry,
    stopTelemetry,
    identifyTelemetryUser,

    /** Follows the user's choice, and keeps it for the next page, which starts before it is asked. */
    mirrorTelemetryConsent({ telemetryConsent, telemetryUserId }: UserSettings): void {
      store(consentKey, telemetryConsent);
      store(userIdKey, telemetryUserId);
      // Starting comes before identifying, or the id would be dropped. An `unset` choice stops
      // sending just as an opt-out does.
      if (telemetryConsent === "opted_in") {
        startTelemetry();
        identifyTelemetryUser(telemetryUserId);
      } else stopTelemetry();
    },

    /** Passes on what the host reports: it has no connection of its own. */
    forwardHostTelemetryEvent({ eventName, properties = {} }: TelemetryEventMessage): void {
      if (eventName === "$exception")
        telemetryClient.captureException(ipcExceptionToError(properties));
      else telemetryClient.capture(eventName);
    },
  };
}

/**
 * Without a project the service is null: nothing is loaded or sent, but the choice is still
 * stored.
 */
const { analyticsProject } = buildSettings;

export const {
  getTelemetry,
  startTelemetry,
  identifyTelemetryUser,
  mirrorTelemetryConsent,
  forwardHostTelemetryEvent,
} = createTelemetry(
  analyticsProject ? createAnalyticsFrame(analyticsScriptUrl(analyticsProject)) : null,
);

export const readMirroredTelemetryConsent = (): boolean =>
  localStorage.getItem(consentKey) === "opted_in";
export const readMirroredTelemetryUserId = (): string | null => localStorage.getItem(userIdKey);

/** The host's error, as its report describes it. */
function ipcExceptionToError(properties: Readonly<Record<string, unknown>>): Error {
  // The properties are untyped, so each one counts only if it is a string; otherwise the new error
  // keeps its own name and stack.
  const { exception_message: message, exception_name: name, exception_stack_trace } = properties;
  const error = new Error(typeof message === "string" ? message : "Unknown IPC exception");
  if (typeof name === "string") error.name = name;
  if (typeof exception_stack_trace === "string") error.stack = exception_stack_trace;
  return error;
}

// Not translated: a report reads it.
function toError(thrown: unknown): Error {
  return thrown instanceof Error ? thrown : new Error(errorMessage(thrown ?? "Unknown error"));
}

function store(key: string, value: string | undefined): void {
  // An absent or empty value removes the key, so that an id from earlier settings is not read
  // back.
  if (value) localStorage.setItem(key, value);
  else localStorage.removeItem(key);
}
