// Serves a folder of files to the preview. A process of its own, started in that folder.
import { existsSync, watch } from "node:fs";
import type { IncomingMessage, ServerResponse } from "node:http";
import { dirname, join } from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { errorMessage } from "#bridge/shared/errors.ts";
import { mimeTypeForPath } from "#bridge/shared/mime-types.ts";
import { locateEntry } from "#host/base/project-folder.ts";
import { createUserServer } from "#host/base/user-server.ts";
import { serveFile } from "#host/desktop/server/serve-file.ts";
import { pagesChangedLine } from "./pages-changed.ts";

const address = "127.0.0.1";
const port = Number(process.argv[2]);

/** What the pages have asked for, found or not: nothing else concerns them. */
const asked = new Set<string>();
const followed = new Set<string>();
let announcement: NodeJS.Timeout | undefined;

/** Tells of each change of what was asked for, so that the preview loads the page anew. */
function followFolder(folder: string): void {
  if (followed.has(folder)) return;
  followed.add(folder);
  watch(folder, (_event, name) => {
    if (name !== null && !asked.has(join(folder, name))) return;
    clearTimeout(announcement);
    announcement = setTimeout(() => console.log(pagesChangedLine), 100);
  }).on("error", () => followed.delete(folder));
}

/** Null for what is not there. */
async function findFile(place: string, range?: string): Promise<Response | null> {
  const type = mimeTypeForPath(place) ?? "application/octet-stream";
  const charset = type.startsWith("text/") ? "; charset=utf-8" : "";
  const headers = { "Content-Type": type + charset, "Cache-Control": "no-store" };
  const { fullPath, relativePath } = await locateEntry(process.cwd(), place);
  // What is hidden, such as `.env` and `.git`, is not for visitors, nor by a link.
  if (/(^|\/)\./.test(relativePath)) return null;
  asked.add(fullPath);
  const file = await serveFile(fullPath, { range: range ?? null, headers });
  if (file) followFolder(dirname(fullPath));
  return file;
}

async function findAnswer({ url = "/", headers }: IncomingMessage): Promise<Response> {
  const notFound = new Response("Not found", { status: 404 });
  const { pathname, search } = new URL(url, `http://${address}`);
  const path = decodeURIComponent(pathname).slice(1);
  const isFolder = path === "" || path.endsWith("/");
  for (const place of isFolder ? [`${path}index.html`] : [path, `${path}.html`]) {
    const file = await findFile(place, headers.range);
    if (file) return file;
  }
  // The links of a folder's page start from the folder, so its address has to end with a slash.
  const isPage = !isFolder && existsSync(join(process.cwd(), path, "index.html"));
  const Location = `${pathname}/${search}`;
  return isPage ? new Response(null, { status: 302, headers: { Location } }) : notFound;
}

async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { status, headers, body } = await findAnswer(request);
  response.writeHead(status, Object.fromEntries(headers));
  if (body) await pipeline(Readable.fromWeb(body as never), response);
  else response.end();
}

createUserServer((request, response) => {
  answer(request, response).catch((error: unknown) => {
    if (response.headersSent) response.destroy();
    else response.writeHead(400).end(errorMessage(error));
  });
}).listen(port, address, () => console.log(`The folder is served at http://${address}:${port}/`));
