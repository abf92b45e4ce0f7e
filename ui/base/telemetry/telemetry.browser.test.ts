/*
 * Runs the consent gate twice: against a real sandboxed frame whose script posts each command back
 * to this page, and against a stub whose first load fails. The first run shows the content and
 * order of what is sent, the second which calls are lost around a failed load.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { defaultUserSettings } from "#bridge/shared/settings-record.ts";
import { createAnalyticsFrame } from "./analytics-frame.ts";
import { createTelemetry, readMirroredTelemetryConsent } from "./telemetry.ts";

const consented = { ...defaultUserSettings("u1"), telemetryConsent: "opted_in" } as const;

/** A service whose script reports to this page what it is asked to do. */
function startService(script: string) {
  const calls: unknown[] = [];
  // The frame also posts a bare `true` once its script has loaded; that has no `call` and is
  // skipped.
  addEventListener("message", ({ data, origin }) => {
    // The script must not share this page's origin.
    if (data.call) calls.push([origin, ...data.call].join(" "));
  });
  const url = `data:text/javascript,${encodeURIComponent(script)}`;
  return { calls, telemetry: createTelemetry(createAnalyticsFrame(url)) };
}

/**
 * Replays what waits in the queue, then takes the place of the queueing function, so that later
 * commands are reported at once.
 */
const reportingScript = `
  const report = (...call) => parent.postMessage({ call }, "*");
  (window.clarity.q || []).forEach((call) => report(...call));
  window.clarity = report;
`;

beforeEach(() => localStorage.clear());

test("only names of events leave the page, and only while the user allows it", async () => {
  const { calls, telemetry } = startService(reportingScript);
  const { capture, captureException } = telemetry.getTelemetry();

  telemetry.mirrorTelemetryConsent({ ...consented, telemetryConsent: "unset" });
  capture("too-early");
  expect(document.querySelector("iframe")).toBeNull();

  telemetry.mirrorTelemetryConsent(consented);
  expect(readMirroredTelemetryConsent()).toBe(true);
  telemetry.forwardHostTelemetryEvent({ eventName: "app:created", properties: { name: "Shop" } });
  telemetry.forwardHostTelemetryEvent({ eventName: "$exception" });
  captureException("a text");

  // The withdrawal itself is still sent, because the gate closes only after it; `too-late` then
  // meets a closed gate.
  telemetry.mirrorTelemetryConsent({ ...consented, telemetryConsent: "opted_out" });
  capture("too-late");
  telemetry.startTelemetry();
  capture("again");

  // Messages arrive in order, so once the last is here the earlier ones are too. The sandboxed
  // frame has an opaque origin, which reads as `null`.
  await vi.waitFor(() => expect(calls.at(-1)).toBe("null event again"));
  expect(calls).toEqual([
    "null consent true",
    "null identify u1",
    "null event app:created",
    "null event $exception",
    "null set exception_name Error",
    "null set exception_message Unknown IPC exception",
    "null event $exception",
    "null set exception_name Error",
    "null set exception_message a text",
    "null consent false",
    "null consent true",
    "null event again",
  ]);
});

test("a service that can't be reached is tried again with the next consent", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const load = vi.fn().mockRejectedValueOnce(new Error("offline")).mockResolvedValue(undefined);
  const event = vi.fn();
  const telemetry = createTelemetry({ load, event, consent() {}, identify() {}, tag() {} });
  telemetry.startTelemetry();
  // The warning comes after both flags are cleared, so `lost` is sure to be dropped.
  await vi.waitFor(() => expect(warn).toHaveBeenCalled());
  telemetry.getTelemetry().capture("lost");
  telemetry.startTelemetry();
  telemetry.getTelemetry().capture("kept");
  expect(event.mock.calls).toEqual([["kept"]]);
});
