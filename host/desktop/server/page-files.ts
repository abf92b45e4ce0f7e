/*
 * Serves the built page from a folder. A request's path is first resolved to a file inside that
 * folder, then handed to serveFile with a content type and a caching rule. Where no file is found,
 * a navigation gets the entry page, so that the page's script can deal with the path.
 */
import type { IncomingMessage } from "node:http";
import { extname, join, normalize, sep } from "node:path";
import { serveFile } from "./serve-file.ts";

const mimeTypes: Record<string, string> = {
  ".css": "text/css; charset=utf-8",
  ".html": "text/html; charset=utf-8",
  ".ico": "image/x-icon",
  ".jpg": "image/jpeg",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json",
  ".map": "application/json",
  ".mjs": "text/javascript; charset=utf-8",
  ".mp3": "audio/mpeg",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".txt": "text/plain; charset=utf-8",
  ".wasm": "application/wasm",
  ".wav": "audio/wav",
  ".webp": "image/webp",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
};

// The bundler puts a hash of the contents into these names.
const hashedName = /^\/assets\/.*-[\w-]{8}\.\w+$/;

/** Serves the built page: its files, and the entry page for every path that a window shows. */
export function servePageFiles(folder: string, entry: string) {
  return async (request: IncomingMessage, path: string): Promise<Response> => {
    const isDocument = request.headers["sec-fetch-dest"] === "document";
    const file = fileInside(folder, path);
    if (!file) return new Response("Forbidden", { status: 403 });
    // A name like "/assets/index-Ab3_x9Zk.js" may be kept for a year, since changed contents get a
    // new name.
    const found = await serveFile(file, {
      range: request.headers.range ?? null,
      headers: {
        "Content-Type": mimeTypes[extname(file).toLowerCase()] ?? "application/octet-stream",
        "Cache-Control": hashedName.test(path) ? "max-age=31536000, immutable" : "no-cache",
      },
    });
    if (found) return found;
    // A missing script or picture gets a 404 instead of HTML that it could not use.
    const page = isDocument
      ? await serveFile(join(folder, entry), {
          headers: { "Content-Type": "text/html; charset=utf-8", "Cache-Control": "no-cache" },
        })
      : null;
    return page ?? new Response("Not Found", { status: 404 });
  };
}

function fileInside(folder: string, path: string): string | null {
  try {
    // Decoding comes first, so that normalize also resolves an encoded slash: in "/srv/page", the
    // path "/..%2Fkeys" becomes "/srv/keys" and is turned down.
    const file = normalize(join(folder, decodeURIComponent(path)));
    // Without the separator, a neighbour such as "/srv/page-old" would pass as well.
    return file.startsWith(normalize(folder) + sep) && !file.includes("\0") ? file : null;
  } catch {
    // decodeURIComponent throws on a malformed escape such as "%E0".
    return null;
  }
}
