// Serves a folder of files to the preview. A process of its own, started in that folder.
import { isUtf8 } from "node:buffer";
import { createHash } from "node:crypto";
import { existsSync, type FSWatcher, watch } from "node:fs";
import { stat } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { basename, dirname, join } from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { errorMessage } from "#bridge/shared/errors.ts";
import { mimeTypeForPath } from "#bridge/shared/mime-types.ts";
import { locateEntry, readProjectFile } from "#host/base/project-folder.ts";
import { createUserServer } from "#host/base/user-server.ts";
import { serveFile } from "#host/desktop/server/serve-file.ts";
import { folderPages } from "./folder-pages.ts";
import { pagesChangedLine } from "./pages-changed.ts";

const address = "127.0.0.1";
const port = Number(process.argv[2]);

interface FileState {
  /** Differs after each write. */
  stamp: string;
  /** Differs for each text, and not for one that a program has only written again. */
  content: string;
}

/** What the pages have asked for, found or not, as it was then: nothing else concerns them. */
const asked = new Map<string, FileState>();
const followed = new Map<string, FSWatcher>();
let check: NodeJS.Timeout | undefined;

/** More of a file, such as a film, is not read only to know whether it has really changed. */
const longestCompared = 5_000_000;

/** A page may have thousands of pictures: only what was written since is read again. */
async function stateOf(path: string): Promise<FileState> {
  const info = await stat(path).catch(() => null);
  if (!info?.isFile()) return { stamp: "", content: "" };
  const stamp = [info.ino, info.size, info.mtimeMs, info.ctimeMs].join(" ");
  const former = asked.get(path);
  if (former?.stamp === stamp) return former;
  if (info.size > longestCompared) return { stamp, content: `${info.size} ${info.mtimeMs}` };
  const text = await readProjectFile(process.cwd(), path).catch(() => null);
  const content = createHash("sha256")
    .update(text ?? "")
    .digest("hex");
  return { stamp, content };
}

/** Follows the folder of what was asked for, or the nearest one above where that is missing. */
function follow(path: string): void {
  let folder = dirname(path);
  while (!existsSync(folder)) folder = dirname(folder);
  if (followed.has(folder)) return;
  const forget = () => {
    followed.get(folder)?.close();
    followed.delete(folder);
  };
  const watcher = watch(folder, (event, name) => {
    // Also one that is there again is another folder by then.
    if (event === "rename" && name === basename(folder)) forget();
    clearTimeout(check);
    check = setTimeout(() => void tellOfChanges(), 100);
  });
  followed.set(folder, watcher.on("error", forget));
}

/** Has the preview load the page anew if something has changed that it was made of. */
async function tellOfChanges(): Promise<void> {
  let hasChanged = false;
  for (const [path, former] of asked) {
    follow(path);
    const state = await stateOf(path);
    if (state.content !== former.content) hasChanged = true;
    asked.set(path, state);
  }
  if (hasChanged) console.log(pagesChangedLine);
}

/** Null for what is not there. */
async function findFile(place: string, range?: string): Promise<Response | null> {
  const type = mimeTypeForPath(place) ?? "application/octet-stream";
  const { fullPath, relativePath } = await locateEntry(process.cwd(), place);
  // What is hidden, such as `.env` and `.git`, is not for visitors, nor by a link.
  if (/(^|\/)\./.test(relativePath)) return null;
  follow(fullPath);
  asked.set(fullPath, await stateOf(fullPath));
  // An old page names its encoding itself, also for its scripts and styles; a header would overrule it.
  const isText = type.startsWith("text/");
  const text = isText && (await readProjectFile(process.cwd(), fullPath).catch(() => null));
  const charset = isText && (!text || isUtf8(text)) ? "; charset=utf-8" : "";
  const headers = { "Content-Type": type + charset, "Cache-Control": "no-store" };
  return serveFile(fullPath, { range: range ?? null, headers });
}

async function findAnswer({ url = "/", headers }: IncomingMessage): Promise<Response> {
  const notFound = new Response("Not found", { status: 404 });
  const { pathname, search } = new URL(url, `http://${address}`);
  const path = decodeURIComponent(pathname).slice(1);
  const isFolder = path === "" || path.endsWith("/");
  const places = isFolder ? folderPages.map((name) => path + name) : [path, `${path}.html`];
  for (const place of places) {
    const file = await findFile(place, headers.range);
    if (file) return file;
  }
  // The links of a folder's page start from the folder, so its address has to end with a slash.
  const isPage =
    !isFolder && folderPages.some((name) => existsSync(join(process.cwd(), path, name)));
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
