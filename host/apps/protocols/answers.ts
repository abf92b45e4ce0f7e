import { mimeTypeForPath } from "#bridge/shared/mime-types.ts";
import { serveFile } from "#host/desktop/server/serve-file.ts";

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

/** Answers with a file, or with the part of it that the request asks for. */
export async function answerWithFile(request: Request, path: string): Promise<Response> {
  if (await isPlaylist(path)) throw forbidden();
  const file = await serveFile(path, {
    range: request.headers.get("Range"),
    headers: { "Content-Type": mimeTypeForPath(path) ?? "application/octet-stream" },
  });
  if (!file) throw notFound();
  return file;
}

/**
 * A browser knows a playlist under any name, and loads what stands in it at once, from anywhere. As a film, a
 * text that a model has written would carry away what it has read.
 */
async function isPlaylist(path: string): Promise<boolean> {
  const start = await serveFile(path, { range: "bytes=0-1023" });
  return (await start?.text())?.includes("#EXTM3U") ?? false;
}

function toRefusal(error: unknown): RefusedRequest | null {
  if (error instanceof RefusedRequest) return error;
  if (error instanceof URIError) return badRequest();
  const { code } = error as NodeJS.ErrnoException;
  if (code === "ENOENT") return notFound();
  return code === "ERR_INVALID_ARG_VALUE" ? badRequest() : null;
}
