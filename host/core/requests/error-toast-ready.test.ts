/*
 * Drives the ready request with three test windows and follows which error toasts each one
 * receives. Errors queued while no window is ready are kept for the first that reports, and are
 * not repeated to the next. The steps build on each other, so their order matters.
 */
import { writeFileSync } from "node:fs";
import { expect, test } from "vitest";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { getSettingsPath, queueErrorToast, writeSettings } from "../settings/index.ts";
import { temporarySettings } from "../settings/test-support/test-store.ts";
import { registerErrorToastReadyHandler } from "./error-toast-ready.ts";

temporarySettings();
registerErrorToastReadyHandler();

test("early errors wait for the first ready window; later ones reach every ready window", async () => {
  const windows = [new TestWindow(), new TestWindow(), new TestWindow()] as const;
  const shown = () => windows.map((window) => window.received("toast:error"));
  const [first, second, third] = windows;
  const getReady = (window: TestWindow) =>
    window.request(miscContracts.rendererErrorToastReady, undefined);

  // Writing settings over an unreadable file queues a warning of its own, which is why `lost`
  // arrives ahead of `a`.
  writeFileSync(getSettingsPath(), "broken");
  writeSettings({ zoomLevel: "110" });
  const lost = { message: expect.stringContaining("could not read your existing settings file") };
  const [a, b, c] = ["a", "b", "c"].map((message) => ({ message }));
  queueErrorToast(a!);
  await getReady(first);
  await getReady(second);
  expect(shown()).toEqual([[lost, a], [], []]);

  queueErrorToast(b!);
  expect(shown()).toEqual([[lost, a, b], [b], []]);

  // With one window destroyed and the other crashed, none is ready, so `c` waits for the third.
  first.destroy();
  second.crash();
  queueErrorToast(c!);
  await getReady(third);
  expect(shown()).toEqual([[lost, a, b], [b], [c]]);

  // A reload ends the window's readiness: `a` is held back until the new page asks again.
  third.reload();
  queueErrorToast(a!);
  expect(shown()[2]).toEqual([c]);
  await getReady(third);
  expect(shown()[2]).toEqual([c, a]);
});
