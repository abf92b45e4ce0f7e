/*
 * Checks that a command reaches the window of the page that sent it. Two fake windows write what
 * is done to them, with their page's id, into the shared `steps`; the second page asks, so a
 * handler that took simply the first window would fail.
 */
import { expect, test } from "vitest";
import { systemContracts } from "#bridge/contracts/system.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import type { ShellWindow } from "#host/desktop/types.ts";
import { registerWindowControlHandlers } from "./window-controls.ts";

const pages = [new TestWindow(), new TestWindow()];
const steps: string[] = [];

/** A window that notes what is done to it. */
function windowOf(page: TestWindow) {
  let state = "normal";
  // Makes a method that records its state, so that `isMaximized` and `isMinimized` reflect the
  // command before.
  const become = (next: string) => () => {
    state = next;
    steps.push(`${page.id} ${next}`);
  };
  return {
    page,
    isMaximized: () => state === "maximized",
    isMinimized: () => state === "minimized",
    maximize: become("maximized"),
    minimize: become("minimized"),
    restore: become("normal"),
    show: become("shown"),
    focus: become("focused"),
    close: become("closed"),
  } as unknown as ShellWindow;
}

const windows = pages.map(windowOf);
registerWindowControlHandlers(() => windows);

test("a page commands its own window", async () => {
  const [, page] = pages as [TestWindow, TestWindow];
  const { maximizeWindow, minimizeWindow, focusWindow, closeWindow } = systemContracts;
  // Five requests give seven steps: the second maximise restores, and focusing the minimised
  // window restores, shows and focuses it.
  for (const contract of [maximizeWindow, maximizeWindow, minimizeWindow, focusWindow, closeWindow])
    await page.request(contract, undefined);
  expect(steps).toEqual(
    ["maximized", "normal", "minimized", "normal", "shown", "focused", "closed"].map(
      (state) => `${page.id} ${state}`,
    ),
  );
  // The window that asks may have gone in the meantime.
  await new TestWindow().request(closeWindow, undefined);
});
