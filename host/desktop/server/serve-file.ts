/*
 * Turns a file on disk into a streamed Response, whole or as one byte range. The file's size
 * decides whether a range is valid, and the answer is 200, 206 or 416 accordingly.
 */
import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { Readable } from "node:stream";

/** The bytes of a file as a response; one byte range is honoured. Returns null without a file. */
export async function serveFile(
  path: string,
  options: { range?: string | null; headers?: Record<string, string> } = {},
): Promise<Response | null> {
  const info = await stat(path).catch(() => null);
  if (!info?.isFile()) return null;
  const { size, mtimeMs } = info;
  const headers = {
    ...options.headers,
    "Accept-Ranges": "bytes",
    ETag: `"${size}-${mtimeMs}"`,
  };
  // Undefined means that no range was asked for, null that it cannot be served.
  const range = options.range ? parseRange(options.range, size) : undefined;
  if (range === null)
    return new Response(null, {
      status: 416,
      headers: { ...headers, "Content-Range": `bytes */${size}` },
    });
  // An empty file gets an end of -1, which makes its length 0. No stream is opened for it, as
  // createReadStream rejects a negative end.
  const { start, end } = range ?? { start: 0, end: size - 1 };
  const body = size === 0 ? null : createReadStream(path, { start, end });
  return new Response(body && (Readable.toWeb(body) as ReadableStream<Uint8Array>), {
    status: range ? 206 : 200,
    headers: {
      ...headers,
      "Content-Length": String(end - start + 1),
      ...(range && { "Content-Range": `bytes ${start}-${end}/${size}` }),
    },
  });
}

/** Null for a range that the file cannot satisfy. */
function parseRange(header: string, size: number): { start: number; end: number } | null {
  const [, first = "", last = ""] = /^bytes=(\d*)-(\d*)$/.exec(header.trim()) ?? [];
  if (first === "" && last === "") return null;
  // In a file of 1000 bytes, "bytes=-200" gives 800 to 999, "bytes=900-5000" gives 900 to 999, and
  // "bytes=1000-" gives null.
  const start = first === "" ? Math.max(0, size - Number(last)) : Number(first);
  const end = first === "" || last === "" ? size - 1 : Math.min(Number(last), size - 1);
  return start >= size || end < start ? null : { start, end };
}
