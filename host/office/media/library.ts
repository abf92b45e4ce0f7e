/*
 * Collects the images in an app's media folders, both for the list of the whole library and for a
 * lookup by name. Both ways take the folders in the order of listMediaFolders and let the first
 * one that has a name win, so a listed name that passes validation leads to the listed file.
 * Nothing is kept between calls.
 */
import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";
import type { AppMedia, MediaFile } from "#bridge/contracts/media.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { listMediaFolders } from "#host/apps/files/save-media-file.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { type AppRecord, apps, db } from "#host/core/database/index.ts";
import { mediaMimeTypeOf, validateMediaFileName } from "./names.ts";

/** The apps that have images. */
export async function listAllMedia(): Promise<AppMedia[]> {
  const listed = await Promise.all(db.select().from(apps).all().map(listAppMedia));
  return listed.filter(({ files }) => files.length > 0);
}

async function listAppMedia(app: AppRecord): Promise<AppMedia> {
  const owner = { appId: app.id, appName: app.name };
  const appPath = resolveAppDirectory(app);
  const files = new Map<string, MediaFile>();
  for (const folder of await listMediaFolders(appPath)) {
    // With a.png in two folders only the first is listed; the second appears once the first is
    // gone.
    for (const file of await listImages(folder))
      if (!files.has(file.fileName)) files.set(file.fileName, { ...file, ...owner });
  }
  return { ...owner, appPath, files: [...files.values()] };
}

async function listImages(folder: string) {
  // A folder that can't be read counts as empty, so it doesn't fail the list for the other apps.
  const names = await readdir(folder).catch(() => []);
  const images = await Promise.all(
    names.map(async (fileName) => {
      const filePath = join(folder, fileName);
      const mimeType = mediaMimeTypeOf(fileName);
      const status = mimeType && (await regularFileStatus(filePath));
      if (!mimeType || !status) return [];
      return { fileName, filePath, mimeType, sizeBytes: status.size, modifiedAtMs: status.mtimeMs };
    }),
  );
  // A skipped name gave an empty array, which disappears here.
  return images.flat();
}

/** The path of the image that the library lists under this name, if there is one. */
export async function findMediaFile(
  appFolder: string,
  fileName: string,
): Promise<string | undefined> {
  // Must come before the join: a name such as ".." throws instead of becoming part of a path.
  validateMediaFileName(fileName);
  for (const folder of await listMediaFolders(appFolder)) {
    const path = join(folder, fileName);
    if (await regularFileStatus(path)) return path;
  }
  return undefined;
}

export async function requireMediaFile(appFolder: string, fileName: string): Promise<string> {
  const path = await findMediaFile(appFolder, fileName);
  if (!path) throw new VelkrinStudioError("Media file not found", ErrorKind.NotFound);
  return path;
}

async function regularFileStatus(path: string) {
  // lstat doesn't follow links, so a link to an image is no regular file here. A failed call
  // counts as no file.
  const status = await lstat(path).catch(() => undefined);
  return status?.isFile() ? status : undefined;
}
