import { createLogger } from "#host/base/logging.ts";

const logger = createLogger("rollback");

/** The ways to undo the steps of a change that has several. */
export class Rollback {
  readonly #steps: { purpose: string; undo: () => unknown }[] = [];

  /** `purpose` completes "Failed to ...". */
  add(purpose: string, undo: () => unknown): void {
    this.#steps.push({ purpose, undo });
  }

  /** Undoes each step once, the last one first. A failure is logged and the others still run. */
  async run(): Promise<void> {
    for (const { purpose, undo } of this.#steps.splice(0).toReversed()) {
      try {
        await undo();
      } catch (error) {
        logger.error(`Failed to ${purpose}:`, error);
      }
    }
  }
}

/** When `change` fails, undoes what it has done so far and passes the failure on. */
export async function withRollback<T>(change: (rollback: Rollback) => Promise<T>): Promise<T> {
  const rollback = new Rollback();
  try {
    return await change(rollback);
  } catch (error) {
    await rollback.run();
    throw error;
  }
}
