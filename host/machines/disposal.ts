/** Runs all steps in their order, whichever of them fail, and then reports every failure. */
export async function runEveryStep(
  steps: readonly (() => unknown)[],
  failureMessage: string,
): Promise<void> {
  const failures: unknown[] = [];
  for (const step of steps) {
    try {
      await step();
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw new AggregateError(failures, failureMessage);
}

/** Waits for all disposals, whichever of them fail, and then reports every failure. */
export async function waitForEvery(
  disposals: readonly Promise<unknown>[],
  failureMessage: string,
): Promise<void> {
  const failures = (await Promise.allSettled(disposals)).flatMap((disposal) =>
    disposal.status === "rejected" ? [disposal.reason as unknown] : [],
  );
  if (failures.length > 0) throw new AggregateError(failures, failureMessage);
}
