import { countOf } from "#bridge/shared/count-of.ts";
import { externalError, isVelkrinStudioError } from "#bridge/shared/errors.ts";

export class NeonApiError extends Error {
  override readonly name = "NeonApiError";
  readonly status: number;

  /** `explanation` is Neon's own. */
  constructor(status: number, explanation = "") {
    const remedy = explanation.endsWith("limit exceeded")
      ? ". Delete what you no longer need in Neon, or choose a larger plan, and try again."
      : status >= 500 && explanation === ""
        ? ". Neon has a problem of its own. Try again later."
        : "";
    super(`Request failed with status code ${status} ${explanation}`.trim() + remedy);
    this.status = status;
  }
}

export function formatNeonError(error: unknown): string {
  const text = error instanceof Error ? error.message : error;
  return typeof text === "string" && text.trim() ? text : "Unknown Neon error";
}

/** Puts what failed before Neon's reason. Our own errors say enough and pass unchanged. */
export function explainNeonError(failure: string, error: unknown): Error {
  if (isVelkrinStudioError(error)) return error;
  return externalError(`${failure}: ${formatNeonError(error)}`, error);
}

/** Whether Neon refused a restore because it keeps no history that old. */
export function isNeonRetentionWindowError(error: unknown): boolean {
  return /retention window/i.test(formatNeonError(error));
}

/** How much history Neon keeps, such as "1 hour 30 minutes", when the error tells. */
export function neonRetentionWindowText(error: unknown): string | null {
  const duration = /retention_window:\s*"([^"]+)"/.exec(formatNeonError(error))?.[1];
  if (!duration) return null;
  const [, ...amounts] = /^(?:(\d+)h)?(?:(\d+)m)?(?:(\d+)s)?$/.exec(duration) ?? [];
  const parts = ["hour", "minute", "second"].flatMap((unit, index) => {
    const amount = Number(amounts[index] ?? 0);
    return amount === 0 ? [] : countOf(amount, unit);
  });
  return parts.join(" ") || duration;
}
