import { type Clock, defaultClock } from "#bridge/shared/state/clock.ts";

/** The real time, for tests that want to see which timers wait. */
export class CountingClock implements Clock {
  readonly timers = new Set<unknown>();
  readonly now = defaultClock.now;

  schedule(callback: () => void, delayMs: number): unknown {
    const timer = defaultClock.schedule(() => {
      this.timers.delete(timer);
      callback();
    }, delayMs);
    this.timers.add(timer);
    return timer;
  }

  cancel(timer: unknown): void {
    this.timers.delete(timer);
    defaultClock.cancel(timer);
  }
}
