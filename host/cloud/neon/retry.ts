import { createLogger } from "#host/base/logging.ts";
import { backoffMs, retryRequest } from "../rate-limit.ts";

const logger = createLogger("retryOnLocked");

/** Neon locks a project while it works on it. `label` names the operation in the log. */
export function retryOnLocked<T>(
  operation: () => Promise<T>,
  label: string,
  { retryBranchWithChildError = false } = {},
): Promise<T> {
  return retryRequest(operation, label, {
    logger,
    maxAttempts: 7,
    statuses: retryBranchWithChildError ? [423, 429, 422] : [423, 429],
    reason: "locked/rate-limit error",
    delayMs: (attempt) => backoffMs(1000, attempt),
  });
}
