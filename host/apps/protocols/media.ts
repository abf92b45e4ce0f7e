import { realpath } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { mimeTypeForPath } from "#bridge/shared/mime-types.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { isMissing, isWithin } from "#host/base/safe-paths.ts";
import { findMediaByName } from "../files/media-manifest.ts";
import { answerSafely, answerWithFile, forbidden, notFound } from "./answers.ts";
import { parseAppId } from "./app-files.ts";

/** The second is that of older versions; a file is looked for in both, whatever the URL names. */
const dataFolders = [".morvint", ".velkrinStudio"];
const kinds = ["media", "screenshot"];

export interface MediaSource {
  /** The real file, links followed. */
  sourcePath: string;
  /** The path before links were followed; thumbnails are kept under it. */
  cacheKeyPath: string;
}

export interface ThumbnailSource {
  /** A small PNG of the image. Fails with a `RefusedRequest` when it can't have one. */
  getOrCreate(
    sourcePath: string,
    cacheKeyPath: string,
  ): Promise<{ data: Uint8Array; sourceVersion: string; cacheHit: boolean }>;
}

export interface MediaProtocolOptions {
  thumbnails: ThumbnailSource;
  resolveAppPath(storedPath: string): string;
  /** The folder of an app; absent when there is none with this id. */
  resolveAppId(appId: number): string | undefined;
}

/**
 * Serves `velkrin-studio-media://media/<app path>/<folder>/<kind>/<file>`, or the same with
 * `app-id/<id>` in place of the app's path: images, videos and screenshots of an app. With
 * `?thumbnail=1` it serves a small picture of a media file instead, and with `?text=1` a text to look at.
 */
export function createMediaProtocolHandler(options: MediaProtocolOptions) {
  return (request: Request): Promise<Response> =>
    answerSafely(async () => {
      const url = new URL(request.url);
      const { appFolder, kind, fileName } = parseMediaUrl(url, options);
      const source =
        (await findMediaSource(appFolder, kind, fileName)) ??
        (kind === "media" && (await findRenamedSource(appFolder, fileName)));
      if (!source) throw notFound();
      if (url.searchParams.get("thumbnail") === "1") {
        if (kind !== "media") throw forbidden();
        return serveThumbnail(options.thumbnails, source, url.searchParams.get("v"));
      }
      if (url.searchParams.get("text") === "1") return serveText(source.sourcePath);
      return answerWithFile(request, source.sourcePath);
    }, "Could not load media");
}

/** A browser takes a text without a named encoding for Latin, and saves a table or code unseen. */
async function serveText(path: string): Promise<Response> {
  const text = await readProjectText(dirname(path), basename(path));
  const type = mimeTypeForPath(path) === "text/html" ? "text/html" : "text/plain";
  return new Response(text, { headers: { "Content-Type": `${type}; charset=utf-8` } });
}

/** The browser may keep it only under an address that names the file's current version. */
async function serveThumbnail(
  thumbnails: ThumbnailSource,
  { sourcePath, cacheKeyPath }: MediaSource,
  expectedVersion: string | null,
): Promise<Response> {
  const { data, sourceVersion, cacheHit } = await thumbnails.getOrCreate(sourcePath, cacheKeyPath);
  const isCurrent = expectedVersion === sourceVersion;
  return new Response(data, {
    headers: {
      "Content-Type": "image/png",
      "Content-Length": String(data.length),
      "Cache-Control": isCurrent ? "private, max-age=31536000, immutable" : "no-store",
      "X-Velkrin-Studio-Thumbnail-Cache": cacheHit ? "hit" : "miss",
    },
  });
}

function parseMediaUrl({ protocol, host, pathname }: URL, options: MediaProtocolOptions) {
  if (protocol !== "velkrin-studio-media:" || host !== "media") throw forbidden();
  const parts = pathname.slice(1).split("/");
  const isById = parts.length === 5 && parts[0] === "app-id" && /^[1-9]\d*$/.test(parts[1] ?? "");
  const [folder = "", kind = "", encodedName = ""] = parts.slice(isById ? 2 : 1);
  if (parts.length !== (isById ? 5 : 4) || !dataFolders.includes(folder) || !kinds.includes(kind))
    throw forbidden();
  const fileName = decodeURIComponent(encodedName);
  if (/^\.{0,2}$|[/\\\0]/.test(fileName)) throw forbidden();
  const appFolder = isById
    ? options.resolveAppId(parseAppId(parts[1] ?? ""))
    : options.resolveAppPath(decodeURIComponent(parts[0] ?? ""));
  if (appFolder === undefined) throw notFound();
  return { appFolder, kind, fileName };
}

/** Neither the media folder nor the file may lead out of the app by a link. */
async function findMediaSource(
  appFolder: string,
  kind: string,
  fileName: string,
): Promise<MediaSource | null> {
  for (const name of dataFolders) {
    const folder = join(appFolder, name, kind);
    const target = resolve(folder, fileName);
    if (!isWithin(resolve(folder), target)) continue;
    const real = await realPaths(appFolder, folder, target);
    if (!real) continue;
    const [realApp, realFolder, realTarget] = real;
    if (realFolder !== join(realApp, name, kind) || !isWithin(realFolder, realTarget))
      throw forbidden();
    return { sourcePath: realTarget, cacheKeyPath: target };
  }
  return null;
}

/** The messages of a chat know a file by the name that it had when it was attached. */
async function findRenamedSource(appFolder: string, fileName: string): Promise<MediaSource | null> {
  const file = await findMediaByName(appFolder, (name) => name === fileName);
  return file && findMediaSource(appFolder, "media", file.storedFileName);
}

/** Null when one of them does not exist. */
async function realPaths(
  app: string,
  folder: string,
  target: string,
): Promise<[app: string, folder: string, target: string] | null> {
  try {
    return await Promise.all([realpath(app), realpath(folder), realpath(target)]);
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}
