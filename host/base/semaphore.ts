/** Bounds how much work runs at once; the rest waits in the order of its arrival. */
export class Semaphore {
  #permits: number;
  readonly #waiters: (() => void)[] = [];

  constructor(permits: number) {
    if (!Number.isFinite(permits) || permits < 1)
      throw new Error(`Semaphore requires permits >= 1, got ${permits}`);
    this.#permits = permits;
  }

  /** Work whose signal aborts while it waits leaves the line and fails with the signal's reason. */
  async run<T>(work: () => Promise<T>, signal?: AbortSignal): Promise<T> {
    signal?.throwIfAborted();
    if (this.#permits > 0) this.#permits--;
    else await this.#waitForPermit(signal);
    try {
      return await work();
    } finally {
      const next = this.#waiters.shift();
      if (next) next();
      else this.#permits++;
    }
  }

  #waitForPermit(signal: AbortSignal | undefined): Promise<void> {
    return new Promise((resolve, reject) => {
      const admit = () => {
        signal?.removeEventListener("abort", leave);
        resolve();
      };
      const leave = () => {
        this.#waiters.splice(this.#waiters.indexOf(admit), 1);
        reject(signal?.reason);
      };
      this.#waiters.push(admit);
      signal?.addEventListener("abort", leave, { once: true });
    });
  }
}
