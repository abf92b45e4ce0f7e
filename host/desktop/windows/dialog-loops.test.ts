/*
 * Checks when `endDialogLoops` ends a page, with fake sessions that record a crash in place of a
 * browser. The events are emitted by hand, and after each one a `tick` lets the pending promises
 * settle, so that the count is up to date before the next.
 */
import { setImmediate as tick } from "node:timers/promises";
import { expect, test } from "vitest";
import type { ProtocolSession } from "../browser/protocol-client.ts";
import { Emitter } from "../emitter.ts";
import { endDialogLoops } from "./dialog-loops.ts";
import type { Target } from "./target.ts";

/** A page whose user is not active. It notes when it is ended. */
class TestPage {
  readonly #events = new Emitter<Record<string, [unknown]>>();
  isEnded = false;
  on = (name: string, listener: (params: unknown) => void) => this.#events.on(name, listener);
  emit = (name: string, params: unknown) => this.#events.emit(name, params);
  /**
   * The same reply serves every command; its false is what the check for user activation reads.
   */
  send = async (method: string) => {
    this.isEnded ||= method === "Page.crash";
    return { result: { value: false } };
  };
}

/**
 * Dialogs are reported on `window`, but it is `frame` that must end for messages and `app` for
 * printing.
 */
function follow() {
  const [window, frame, app] = [new TestPage(), new TestPage(), new TestPage()];
  const asSession = (page: TestPage) => page as unknown as ProtocolSession;
  const events: Target["events"] = new Emitter();
  const target = { session: asSession(window), events } as Target;
  endDialogLoops(target, new Map([["frame", asSession(frame)]]), () => [asSession(app)]);
  return { window, frame, app, events };
}

test("a frame without our scripts ends when its messages follow each other at once", async () => {
  const { window, frame } = follow();
  const ask = async (times: number) => {
    for (let n = 0; n < times; n++) {
      window.emit("Page.javascriptDialogOpening", { frameId: "frame" });
      await tick();
    }
  };
  // The first dialog has no former one and leaves the count at 0. The eleventh brings it to 10,
  // which is still allowed, and the twelfth to 11.
  await ask(11);
  expect(frame.isEnded).toBe(false);
  await ask(1);
  expect(frame.isEnded).toBe(true);
});

// Pauses of 700 ms are below the limit of 3000, so four dialogs count 0, 1, 2, 3, and 3 is over
// the 2 allowed. A minute's pause sets the count back to 0 each time.
test.each([
  [700, true],
  [60_000, false],
])("print dialogs that come %i ms after the former one end the app: %s", async (pause, ends) => {
  const { app, events } = follow();
  for (const msSinceFormer of [Infinity, pause, pause, pause]) {
    events.emit("print-dialog", msSinceFormer);
    await tick();
  }
  expect(app.isEnded).toBe(ends);
});
