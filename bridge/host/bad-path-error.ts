import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";

/** The system refuses these for every path and argument, so no handler checks them on its own. */
export function asBadPathError(error: unknown): VelkrinStudioError | null {
  if (!(error instanceof Error)) return null;
  const { code } = error as NodeJS.ErrnoException;
  const refusal = (message: string) =>
    new VelkrinStudioError(message, ErrorKind.Validation, { cause: error });
  if (code === "ENAMETOOLONG" || code === "E2BIG") return refusal("A name or path is too long.");
  if (code === "ERR_INVALID_ARG_VALUE" && error.message.includes("null bytes"))
    return refusal("A name or path must not contain a NUL character.");
  return asBadPathError(error.cause);
}
