const tails = new Map<string, Promise<unknown>>();

/** Runs `work` after all earlier work of the same key has ended, however it ended. */
export async function withKeyedLock<T>(key: string, work: () => Promise<T> | T): Promise<T> {
  const previous = tails.get(key) ?? Promise.resolve();
  const run = previous.then(work);
  const tail = run.catch(() => {});
  tails.set(key, tail);
  try {
    return await run;
  } finally {
    if (tails.get(key) === tail) tails.delete(key);
  }
}
