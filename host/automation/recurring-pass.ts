import { uptime } from "node:os";
import type { createLogger } from "#host/base/logging.ts";

/**
 * A machine that has just started or woken up has no network yet. A run would fail for nothing then,
 * and one that is due daily would be lost for the day.
 */
const networkStartMs = 60_000;

/** Begins at once, unless the machine has just started. */
export function beginWithNetwork(
  work: () => void,
  upMs = uptime() * 1000,
): NodeJS.Timeout | undefined {
  if (upMs < networkStartMs) return setTimeout(work, networkStartMs);
  work();
  return undefined;
}

/** Work that a timer repeats. No pass starts while one runs: it would find the same things due. */
export class RecurringPass {
  readonly #pass: (stopped: AbortSignal) => Promise<void>;
  readonly #log: ReturnType<typeof createLogger>;
  readonly #stopping = new AbortController();
  #timer: NodeJS.Timeout | undefined;
  #delayed: NodeJS.Timeout | undefined;
  #running: Promise<void> | undefined;

  constructor(pass: (stopped: AbortSignal) => Promise<void>, log: ReturnType<typeof createLogger>) {
    this.#pass = pass;
    this.#log = log;
  }

  start(intervalMs: number): void {
    let lastTick = Date.now();
    this.#timer ??= setInterval(() => {
      const hasSlept = Date.now() - lastTick > intervalMs + networkStartMs;
      lastTick = Date.now();
      if (hasSlept) this.#delayed = setTimeout(() => void this.run(), networkStartMs);
      else void this.run();
    }, intervalMs);
  }

  run(): Promise<void> {
    this.#running ??= this.#pass(this.#stopping.signal)
      .catch((error: unknown) => this.#log.error("A pass failed:", error))
      .finally(() => (this.#running = undefined));
    return this.#running;
  }

  async stop(): Promise<void> {
    clearInterval(this.#timer);
    clearTimeout(this.#delayed);
    this.#stopping.abort();
    await this.#running;
  }
}

/** More than a clock is corrected by in the ordinary course. */
const clockToleranceMs = 60_000;

/** Whether it is time again. What ran in the future ran while the clock was wrong, and counts no more. */
export function hasPassed(intervalMs: number, last: Date | null, now = Date.now()): boolean {
  const elapsed = last === null ? Infinity : now - last.getTime();
  return elapsed >= intervalMs || elapsed < -clockToleranceMs;
}
