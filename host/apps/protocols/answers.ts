/** Ends a request early, with a status and a short text. */
export class RefusedRequest extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

export const forbidden = () => new RefusedRequest(403, "Forbidden");
export const notFound = () => new RefusedRequest(404, "Not Found");
export const badRequest = () => new RefusedRequest(400, "Bad Request");

/** Runs a handler of a URL scheme; whatever it throws becomes an answer. */
export async function answerSafely(
  answer: () => Promise<Response>,
  otherwise: string,
): Promise<Response> {
  try {
    return await answer();
  } catch (error) {
    const { status, message } = toRefusal(error) ?? new RefusedRequest(500, otherwise);
    return new Response(message, {
      status,
      headers: { "Content-Type": "text/plain; charset=utf-8" },
    });
  }
}

function toRefusal(error: unknown): RefusedRequest | null {
  if (error instanceof RefusedRequest) return error;
  if (error instanceof URIError) return badRequest();
  const { code } = error as NodeJS.ErrnoException;
  if (code === "ENOENT") return notFound();
  return code === "ERR_INVALID_ARG_VALUE" ? badRequest() : null;
}
