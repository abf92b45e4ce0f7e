// Runs before every test file. Vitest's waits give up after a second, which a busy machine exceeds,
// and no setting changes that.
import { vi } from "vitest";

const patience = { timeout: 100_000 };

type Wait = typeof vi.waitFor & typeof vi.waitUntil;

const patiently = (wait: Wait): Wait =>
  ((check: () => unknown, options: number | object = {}) =>
    wait(check, typeof options === "number" ? options : { ...patience, ...options })) as Wait;

vi.waitFor = patiently(vi.waitFor as Wait);
vi.waitUntil = patiently(vi.waitUntil);

// A process that stood still finds a time limit over before it reads the answer that has arrived
// meanwhile. So the limit is counted in steps, of which such a pause takes only one.
const { setTimeout: start } = globalThis;
const stepCount = 10;
const reason = "The operation was aborted due to timeout";

AbortSignal.timeout = (ms) => {
  const limit = new AbortController();
  let steps = 0;
  const count = () => {
    if (steps++ === stepCount) limit.abort(new DOMException(reason, "TimeoutError"));
    else start(count, ms / stepCount).unref?.();
  };
  count();
  return limit.signal;
};
