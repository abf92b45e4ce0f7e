/*
 * Runs a piece of work and turns its failure into a logged Error that names the failed task and
 * keeps the original as its cause.
 */
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";

const log = createLogger("app_env_vars_handlers");

/** Puts what failed before the reason. */
export async function explained<T>(failure: string, work: () => Promise<T>): Promise<T> {
  try {
    // Without await, a rejected promise would leave this function past the catch.
    return await work();
  } catch (error) {
    log.error(`${failure}:`, error);
    const reason = errorMessage(error) || "Unknown error";
    throw new Error(`${failure}: ${reason}`, { cause: error });
  }
}
