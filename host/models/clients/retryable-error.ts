/*
 * Decides whether a failed model call is worth another try, by status first, then by what the
 * error is about, and last by words in its text. An error may hold its details itself or in a
 * nested `error`, so both places are read.
 */
import { createLogger } from "#host/base/logging.ts";
import { redactApiKeys } from "./common-options.ts";
import { isAboutMissingModel, isAboutTools } from "./describe-error.ts";
import { fieldOf, httpStatusOf } from "./error-fields.ts";

const logger = createLogger("fallback_model");

/** Besides every status from 500. A refused key counts: the next model may have another. */
const RETRYABLE_STATUS_CODES = new Set([401, 403, 408, 409, 413, 429]);

/**
 * Compared with text in lower case, so an entry with a capital would never match.
 */
const RETRYABLE_ERROR_MARKERS = [
  "overloaded",
  "service unavailable",
  "bad gateway",
  "too many requests",
  "internal server error",
  "gateway timeout",
  "rate_limit",
  "wrong-key",
  "unexpected",
  "capacity",
  "timeout",
  "server_error",
  "econnrefused",
  "enotfound",
  "econnreset",
  "epipe",
  "etimedout",
  "unknown_error",
];

/** True for failures that are transient or specific to one provider. */
export function isRetryableModelError(error: unknown): boolean {
  if (!error) return false;
  try {
    const status = statusIn(error) ?? statusIn(fieldOf(error, "error"));
    // Any other status does not settle it: a 400 whose text says "overloaded" still counts as
    // retryable below.
    if (status && (status >= 500 || RETRYABLE_STATUS_CODES.has(status))) return true;
    if (isAboutMissingModel(error) || isAboutTools(error)) return true;
    // Keys are taken out here because the start of this text goes to the log.
    const text = redactApiKeys(describe(error)).toLowerCase();
    const isRetryable = RETRYABLE_ERROR_MARKERS.some((marker) => text.includes(marker));
    logger.info(
      `Error retryable=${isRetryable}, statusCode=${status ?? "none"}, errorString="${text.slice(0, 200)}"`,
    );
    return isRetryable;
  } catch {
    // For example, `JSON.stringify` throws on an error that refers to itself.
    return false;
  }
}

/** In a stream that has begun, routers state the status as a code. */
function statusIn(error: unknown): number | undefined {
  // A code in letters, such as ECONNREFUSED, is no status; it is found through the markers
  // instead.
  const code = fieldOf(error, "code");
  return httpStatusOf(error) ?? (typeof code === "number" ? code : undefined);
}

function describe(error: unknown): string {
  const texts = [error, fieldOf(error, "error")]
    .flatMap((source) => ["message", "code", "type"].map((name) => fieldOf(source, name)))
    .filter((text) => typeof text === "string" || typeof text === "number");
  // An error without any of these fields is searched as JSON.
  return texts.join(" ").trim() || JSON.stringify(error);
}
