import { errorMessage, externalError, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import { statusOf } from "../rate-limit.ts";

/** In the message of an error after which nobody knows whether the SQL has run. */
export const answerLost = "the connection broke before the database had answered";

/** What the answer of the model reports then. */
export const mayHaveRun = (query: string): string =>
  `The connection was lost, so this SQL may have run. Check before you repeat it: ${query}`;

/** How an attempt to connect fails. */
const neverSent =
  /^(ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|UND_ERR_CONNECT_TIMEOUT)$/;

/** For `catch`: a server that has SQL carries it out, even if nobody waits for its answer any more. */
export function explainLostAnswer(error: unknown): never {
  if (!isAnswerLost(error)) throw error;
  throw externalError(`${answerLost}: ${errorMessage(error)}`, error);
}

export function isAnswerLost(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  // Our own error and that of Neon's driver each keep the request's in a field.
  const ours = isVelkrinStudioError(error) && error.cause instanceof Error ? error.cause : error;
  const { sourceError = ours } = error as { sourceError?: Error };
  const { code = "" } = (sourceError.cause ?? {}) as { code?: string };
  // A gateway gives up earlier than the database behind it.
  const isGateway =
    [502, 504].includes(statusOf(error) ?? 0) ||
    /^Server error \(HTTP status 50[24]\)/.test(error.message);
  const isConnection = sourceError instanceof TypeError || sourceError.name === "TimeoutError";
  return isGateway || (isConnection && !neverSent.test(code));
}
