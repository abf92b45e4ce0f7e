import { externalError } from "#bridge/shared/errors.ts";
import { createLogger, type Logger } from "#host/base/logging.ts";

const maxBackoffMs = 30_000;
/** A longer timer would fire at once. */
const maxTimerMs = 2 ** 31 - 1;
/** Without it, a service that hangs would hold the app's operation queue for minutes. */
const requestTimeoutMs = 120_000;

export class RateLimitError extends Error {
  override readonly name = "RateLimitError";
  readonly status = 429;
  readonly retryAfterMs: number | undefined;

  constructor(response: Response) {
    super(`Rate limited (429): ${response.statusText}`);
    this.retryAfterMs = parseRetryAfter(response.headers.get("Retry-After"));
  }
}

/** The header holds seconds or a date. */
function parseRetryAfter(header: string | null): number | undefined {
  const text = header?.trim() ?? "";
  if (/^\d+$/.test(text)) return Number(text) * 1000;
  const date = Date.parse(text);
  return Number.isNaN(date) ? undefined : Math.max(0, date - Date.now());
}

/** The HTTP status of a failed request to a service. */
export function statusOf(error: unknown): number | undefined {
  const status = error instanceof Error && "status" in error ? error.status : undefined;
  return typeof status === "number" ? status : undefined;
}

/** Doubles with each attempt, counted from 1, and adds up to a tenth at random. */
export function backoffMs(firstMs: number, attempt: number): number {
  return Math.round(firstMs * 2 ** (attempt - 1) * (1 + Math.random() / 10));
}

export function wait(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, Math.min(ms, maxTimerMs)));
}

interface RetryPolicy {
  logger: Logger;
  maxAttempts: number;
  /** The HTTP statuses that are worth another attempt, and what the log calls them. */
  statuses: readonly number[];
  reason: string;
  delayMs(attempt: number, error: unknown): number;
}

/** `label` names the operation in the log. */
export async function retryRequest<T>(
  operation: () => Promise<T>,
  label: string,
  { logger, maxAttempts, statuses, reason, delayMs }: RetryPolicy,
): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      const result = await operation();
      if (attempt > 1) logger.info(`${label}: Success after ${attempt} attempts`);
      return result;
    } catch (error) {
      if (!statuses.some((status) => status === statusOf(error))) throw error;
      if (attempt === maxAttempts) {
        logger.error(`${label}: Failed after ${attempt} attempts due to ${reason}`);
        throw error;
      }
      const delay = delayMs(attempt, error);
      logger.warn(
        `${label}: ${reason} (attempt ${attempt}/${maxAttempts}), retrying in ${delay}ms`,
      );
      await wait(delay);
    }
  }
}

const rateLimitPolicy: RetryPolicy = {
  logger: createLogger("retryWithRateLimit"),
  maxAttempts: 11,
  statuses: [429],
  reason: "rate limit",
  delayMs: (attempt, error) =>
    (error instanceof RateLimitError ? error.retryAfterMs : undefined) ??
    Math.min(backoffMs(2000, attempt), maxBackoffMs),
};

export function retryWithRateLimit<T>(operation: () => Promise<T>, label: string): Promise<T> {
  return retryRequest(operation, label, rateLimitPolicy);
}

/** One request that gives up on a service that hangs. The user reads the name of the service. */
export async function fetchWithTimeout(
  service: string,
  url: string,
  init: RequestInit,
): Promise<Response> {
  try {
    return await fetch(url, { signal: AbortSignal.timeout(requestTimeoutMs), ...init });
  } catch (cause) {
    const message = `${service} did not answer. Check your connection and try again.`;
    throw externalError(message, cause);
  }
}

/** Returns any response but a 429. */
export function fetchWithRateLimitRetry(
  service: string,
  url: string,
  init: RequestInit,
  label: string,
): Promise<Response> {
  return retryWithRateLimit(async () => {
    const response = await fetchWithTimeout(service, url, init);
    if (response.status !== 429) return response;
    await response.body?.cancel();
    throw new RateLimitError(response);
  }, label);
}
