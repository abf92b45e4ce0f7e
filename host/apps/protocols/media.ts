import { realpath } from "node:fs/promises";
import { join, resolve } from "node:path";
import { isMissing, isWithin } from "#host/base/safe-paths.ts";
import { serveFile } from "#host/desktop/server/serve-file.ts";
import { answerSafely, forbidden, notFound } from "./answers.ts";
import { parseAppId } from "./app-files.ts";
import { mimeTypeForPath } from "#bridge/shared/mime-types.ts";

/** The second is that of older versions; a file is looked for in both, whatever the URL names. */
const dataFolders = [".morvint", ".velkrinStudio"];
const kinds = ["media", "screenshot"];

export interface MediaSource {
  /** The real file, links followed. */
  sourcePath: string;
  /** The path before links were followed; thumbnails are kept under it. */
  cacheKeyPath: string;
}

export interface MediaProtocolOptions {
  resolveAppPath(storedPath: string): string;
  /** The folder of an app; absent when there is none with this id. */
  resolveAppId(appId: number): string | undefined;
}

/**
 * Serves `velkrin-studio-media://media/<app path>/<folder>/<kind>/<file>`, or the same with
 * `app-id/<id>` in place of the app's path: images, videos and screenshots of an app.
 */
export function createMediaProtocolHandler(options: MediaProtocolOptions) {
  return (request: Request): Promise<Response> =>
    answerSafely(async () => {
      const { appFolder, kind, fileName } = parseMediaUrl(new URL(request.url), options);
      const { sourcePath } = await resolveMediaSource(appFolder, kind, fileName);
      const file = await serveFile(sourcePath, {
        range: request.headers.get("Range"),
        headers: { "Content-Type": mimeTypeForPath(sourcePath) ?? "application/octet-stream" },
      });
      if (!file) throw notFound();
      return file;
    }, "Could not load media");
}

function parseMediaUrl({ protocol, host, pathname }: URL, options: MediaProtocolOptions) {
  if (protocol !== "velkrin-studio-media:" || host !== "media") throw forbidden();
  const parts = pathname.slice(1).split("/");
  const isById = parts.length === 5 && parts[0] === "app-id" && /^[1-9]\d*$/.test(parts[1] ?? "");
  const [folder = "", kind = "", encodedName = ""] = parts.slice(isById ? 2 : 1);
  if (parts.length !== (isById ? 5 : 4) || !dataFolders.includes(folder) || !kinds.includes(kind))
    throw forbidden();
  const fileName = decodeURIComponent(encodedName);
  if (fileName === "" || /\.\.|[/\\\0]/.test(fileName)) throw forbidden();
  const appFolder = isById
    ? options.resolveAppId(parseAppId(parts[1] ?? ""))
    : options.resolveAppPath(decodeURIComponent(parts[0] ?? ""));
  if (appFolder === undefined) throw notFound();
  return { appFolder, kind, fileName };
}

/** Neither the media folder nor the file may lead out of the app by a link. */
export async function resolveMediaSource(
  appFolder: string,
  kind: string,
  fileName: string,
): Promise<MediaSource> {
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
  throw notFound();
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
