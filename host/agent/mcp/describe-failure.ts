import { errorMessage } from "#bridge/shared/errors.ts";

/** What the user reads about a server that failed. The library's own messages often hide the reason. */
export function describeMcpFailure(error: unknown): string {
  if (!(error instanceof Error)) return errorMessage(error);
  if (error instanceof TypeError && error.cause instanceof Error) {
    // When several addresses were tried, there is a code but no message.
    const { message, code } = error.cause as NodeJS.ErrnoException;
    return `Could not reach the server (${message || code}).`;
  }
  const status = "status" in error && typeof error.status === "number" ? error.status : undefined;
  if (status === undefined) return error.message;
  // The library quotes the body of the response, which may be empty or a whole error page.
  const message = error.message.replace(/:\s*(<.*)?$/s, "");
  return message.includes(String(status)) ? message : `${message} (HTTP ${status})`;
}
