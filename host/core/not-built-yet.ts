import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";

/** Refuses what a later version brings, in words that a person understands. */
export function notBuiltYet(what: string): never {
  throw new VelkrinStudioError(
    `${what} is not available in this version of Morvint Studio yet.`,
    ErrorKind.Precondition,
  );
}
