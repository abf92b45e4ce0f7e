import { errorMessage } from "#bridge/shared/errors.ts";

type Outcome<E> = E & { ok: boolean; error?: string };

/** Handles the entries one after the other; one that fails does not stop the others. */
export async function runBatch<E, R>(
  entries: readonly E[],
  describe: (entry: E) => R,
  work: (entry: E) => Promise<void>,
): Promise<{ results: Outcome<R>[] }> {
  const results: Outcome<R>[] = [];
  for (const entry of entries) {
    try {
      await work(entry);
      results.push({ ...describe(entry), ok: true });
    } catch (error) {
      results.push({ ...describe(entry), ok: false, error: errorMessage(error) });
    }
  }
  return { results };
}
