import { createLogger } from "#host/base/logging.ts";
import { backoffMs, statusOf, wait } from "../rate-limit.ts";

const logger = createLogger("retryOnLocked");

const maxAttempts = 7;

/** Neon locks a project while it works on it. `label` names the operation in the log. */
export async function retryOnLocked<T>(
  operation: () => Promise<T>,
  label: string,
  { retryBranchWithChildError = false } = {},
): Promise<T> {
  const retried: unknown[] = retryBranchWithChildError ? [423, 429, 422] : [423, 429];
  for (let attempt = 1; ; attempt++) {
    try {
      const result = await operation();
      if (attempt > 1) logger.info(`${label}: Success after ${attempt} attempts`);
      return result;
    } catch (error) {
      if (!retried.includes(statusOf(error))) throw error;
      if (attempt === maxAttempts) {
        logger.error(`${label}: Failed after ${attempt} attempts due to locked/rate-limit error`);
        throw error;
      }
      const delay = backoffMs(1000, attempt);
      logger.warn(
        `${label}: Retryable Neon API error (locked/rate-limited, attempt ${attempt}/${maxAttempts}), retrying in ${delay}ms`,
      );
      await wait(delay);
    }
  }
}
