import { z } from "zod";
import { ErrorKind, errorMessage, isVelkrinStudioError } from "#bridge/shared/errors.ts";

/** A failure as plain data: an error object would lose its message on the way. */
export const wireErrorSchema = z
  .custom<object>((value) => !(value instanceof Error), "Error instances are not wire-safe")
  .pipe(z.strictObject({ message: z.string(), kind: z.enum(ErrorKind).optional() }));
export type WireError = z.output<typeof wireErrorSchema>;

export function toWireError(failure: unknown): WireError {
  const message = errorMessage(failure);
  return isVelkrinStudioError(failure) ? { message, kind: failure.kind } : { message };
}
