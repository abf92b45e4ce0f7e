/*
 * Turns low-level errors that a caller's input provoked into errors with a readable message and
 * kind, and answers null for everything else. It walks down the chain of causes, so a wrapped
 * error is recognised too.
 */
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";

/** The system and the database refuse these for every input, so no handler checks them itself. */
export function asBadInputError(error: unknown): VelkrinStudioError | null {
  // Also ends the recursion, since the last error in a chain has an undefined cause.
  if (!(error instanceof Error)) return null;
  const { code } = error as NodeJS.ErrnoException;
  // The matched error becomes the cause, which keeps its code and stack for diagnosis.
  const refusal = (message: string, kind: ErrorKind = ErrorKind.Validation) =>
    new VelkrinStudioError(message, kind, { cause: error });
  if (code === "ENAMETOOLONG" || code === "E2BIG") return refusal("A name or path is too long.");
  // This code covers many kinds of invalid argument, so the message has to narrow it down.
  if (code === "ERR_INVALID_ARG_VALUE" && error.message.includes("null bytes"))
    return refusal("A name or path must not contain a NUL character.");
  // SQLITE_ERROR is generic as well; other SQL errors must not be reported as a long search text.
  if (code === "SQLITE_ERROR" && error.message.includes("pattern too complex"))
    return refusal("The search text is too long.");
  if (code === "SQLITE_CONSTRAINT_FOREIGNKEY")
    return refusal("What this belongs to does not exist, or was deleted.", ErrorKind.NotFound);
  // Reached when no rule matched at this level, so the outermost match wins.
  return asBadInputError(error.cause);
}
