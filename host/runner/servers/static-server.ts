// Serves a folder of files to the preview. A process of its own, started in that folder.
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { errorMessage } from "#bridge/shared/errors.ts";
import { mimeTypeForPath } from "#bridge/shared/mime-types.ts";
import { readProjectFile } from "#host/base/project-folder.ts";

const maxBytes = 256 * 1024 * 1024;
const address = "127.0.0.1";
const port = Number(process.argv[2]);

/** Null for what is not there, or is not for visitors, such as `.env` and `.git`. */
async function findFile(path: string) {
  if (/(^|\/)\./.test(path)) return null;
  const places = path.endsWith("/") ? [`${path}index.html`] : [path, `${path}.html`];
  for (const place of places) {
    const body = await readProjectFile(process.cwd(), place, { maxBytes });
    if (body) return { body, type: mimeTypeForPath(place) ?? "application/octet-stream" };
  }
  return null;
}

async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { pathname = "/" } = URL.parse(request.url ?? "/", "http://localhost") ?? {};
  const file = await findFile(decodeURIComponent(pathname).slice(1) || "index.html");
  const type = file?.type ?? "text/plain";
  response.writeHead(file ? 200 : 404, { "content-type": type, "cache-control": "no-store" });
  response.end(file?.body ?? "Not found");
}

createServer((request, response) => {
  answer(request, response).catch((error: unknown) => {
    response.writeHead(400).end(errorMessage(error));
  });
}).listen(port, address, () => console.log(`The folder is served at http://${address}:${port}/`));
