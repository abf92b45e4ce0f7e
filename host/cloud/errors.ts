/*
 * Makes one error function per kind, so that callers pass just a message and, if there is one, the
 * cause to keep with it.
 */
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";

const errorOfKind = (kind: ErrorKind) => (message: string, cause?: unknown) =>
  new VelkrinStudioError(message, kind, cause === undefined ? undefined : { cause });

export const authError = errorOfKind(ErrorKind.Auth);
export const externalError = errorOfKind(ErrorKind.External);
export const notFoundError = errorOfKind(ErrorKind.NotFound);
export const preconditionError = errorOfKind(ErrorKind.Precondition);
