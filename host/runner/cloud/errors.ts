/*
 * Carries the HTTP status of a refused sandbox request in an error and turns such errors into text
 * for the user. Callers tell an expired sandbox from other failures by status 404. One table of
 * texts by status serves both the error's own message and the text for the user.
 */
import { errorMessage } from "#bridge/shared/errors.ts";

/** The sandbox service has refused a request. */
export class CloudSandboxApiError extends Error {
  override readonly name = "CloudSandboxApiError";
  readonly status: number;
  readonly code: string | undefined;

  constructor(status: number, details: { message?: string; code?: string } = {}) {
    const fallback =
      status === 404
        ? "The cloud sandbox could not be found."
        : `Cloud sandbox request failed with ${status}.`;
    super(details.message || describeStatus(status) || fallback);
    this.status = status;
    this.code = details.code;
  }
}

export function isSandboxGone(error: unknown): boolean {
  return error instanceof CloudSandboxApiError && error.status === 404;
}

/** What the user reads of a failed operation on a sandbox. */
export function describeCloudSandboxError(error: unknown): string {
  if (isSandboxGone(error)) return "This cloud sandbox is no longer available.";
  // The text for the status wins over the service's own message: a 503 with message "x" reads as
  // temporarily unavailable, while a 400 with "x" has no such text and reads "x".
  const known = error instanceof CloudSandboxApiError ? describeStatus(error.status) : null;
  return known ?? errorMessage(error);
}

function describeStatus(status: number): string | null {
  if (status === 401 || status === 403)
    return "Morvint Studio couldn’t authorize the cloud sandbox request. Please try again.";
  if (status === 429)
    return "Morvint Studio is rate limiting cloud sandbox requests right now. Please try again.";
  if (status >= 500)
    return "Morvint Studio’s cloud sandbox service is temporarily unavailable. Please try again.";
  return null;
}
