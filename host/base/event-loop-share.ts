// A fast stream is read in microtasks, and many small files soonest without the background. Both would
// keep all other work of the host waiting.
import { setImmediate } from "node:timers/promises";

/** For all together, so that many chats hold the host no longer than one does. */
const maxBusyMs = 2;

let busySince = 0;
let pause: Promise<void> | undefined;

/** Returns what to wait for when such work has used up its time; undefined until then. */
export function pauseWhenBusy(): Promise<void> | undefined {
  if (performance.now() - busySince < maxBusyMs) return undefined;
  pause ??= setImmediate().then(() => {
    pause = undefined;
    busySince = performance.now();
  });
  return pause;
}
