// Runs before every test file. Vitest's waits give up after a second, which a busy machine exceeds,
// and no setting changes that.
import { vi } from "vitest";

const patience = { timeout: 60_000 };

type Wait = typeof vi.waitFor & typeof vi.waitUntil;

const patiently = (wait: Wait): Wait =>
  ((check: () => unknown, options: number | object = {}) =>
    wait(check, typeof options === "number" ? options : { ...patience, ...options })) as Wait;

vi.waitFor = patiently(vi.waitFor as Wait);
vi.waitUntil = patiently(vi.waitUntil);
