/** Stops waiting when the signal aborts, and rejects with its reason. The work itself goes on. */
export function untilAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const abort = () => reject(signal.reason);
    if (signal.aborted) abort();
    signal.addEventListener("abort", abort);
    work.then(resolve, reject).finally(() => signal.removeEventListener("abort", abort));
  });
}

export class TimeLimitError extends Error {}

/** Stops waiting after `ms`, and rejects with the message. The work itself goes on. */
export function withTimeLimit<T>(work: Promise<T>, ms: number, message = "Timed out."): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new TimeLimitError(message)), ms);
    work.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
