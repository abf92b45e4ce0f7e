/*
 * Gives every cancellation the same message and error kind, by which callers tell it from a
 * failure.
 */
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";

export const cancelledMessage = "Image generation cancelled.";

export const cancellation = () => new VelkrinStudioError(cancelledMessage, ErrorKind.UserCancelled);

export function throwIfImageGenerationAborted(signal: AbortSignal): void {
  if (signal.aborted) throw cancellation();
}
