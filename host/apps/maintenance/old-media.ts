import { lstat, readdir, realpath, stat, unlink } from "node:fs/promises";
import { join, relative } from "node:path";
import { isWithin } from "#host/base/safe-paths.ts";
import { type AppRecord, db } from "#host/core/database/index.ts";
import { createLogger } from "#host/base/logging.ts";

const logger = createLogger("media_cleanup");

const maxAgeMs = 30 * 24 * 60 * 60 * 1000;
/** The second is that of older versions. */
const mediaFolders = [join(".morvint", "media"), join(".velkrinStudio", "media")];
const manifestName = "attachments-manifest.json";

/** Deletes media that no chat has needed for a month, in every app. Never fails. */
export async function cleanupOldMedia(apps: {
  /** Not from the path alone: that of a chat project is empty. */
  resolveAppDirectory(app: AppRecord): string;
  /** Forgets the attachments of an app whose files are gone. */
  pruneMediaManifest(appFolder: string): Promise<unknown>;
}): Promise<void> {
  try {
    const before = Date.now() - maxAgeMs;
    const folders = db.query.apps.findMany().sync().map(apps.resolveAppDirectory);
    const counts = await Promise.all(
      folders.map(async (folder) => {
        const media = await safeMediaDirs(folder);
        if (media.length === 0) return 0;
        const deleted = await Promise.all(media.map((path) => deleteOldFiles(path, before)));
        await apps.pruneMediaManifest(folder).catch((error: unknown) => {
          logger.warn(`Failed to prune attachment manifest for ${folder}:`, error);
        });
        return sum(deleted);
      }),
    );
    logger.info(`Cleaned up ${sum(counts)} old media files`);
  } catch (error) {
    logger.warn("Failed to cleanup old media files:", error);
  }
}

async function safeMediaDirs(appFolder: string): Promise<string[]> {
  const found = await Promise.all(
    mediaFolders.map((media) => resolveSafeMediaDir(appFolder, join(appFolder, media))),
  );
  return found.flatMap((folder) => (folder ? [folder.path] : []));
}

/** The real path of a media folder, unless a link on the way could lead out of the app. */
async function resolveSafeMediaDir(
  appFolder: string,
  mediaFolder: string,
): Promise<{ path: string } | null> {
  try {
    const app = await realpath(appFolder);
    if (!(await lstat(mediaFolder)).isDirectory()) return null;
    const path = await realpath(mediaFolder);
    if (path !== join(app, relative(appFolder, mediaFolder)) || !isWithin(app, path)) return null;
    const manifest = await realpath(join(path, manifestName)).catch(nullWhenMissing);
    return manifest === null || isWithin(path, manifest) ? { path } : null;
  } catch {
    return null;
  }
}

function nullWhenMissing(error: NodeJS.ErrnoException): null {
  if (error.code === "ENOENT") return null;
  throw error;
}

async function deleteOldFiles(folder: string, before: number): Promise<number> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const files = entries.filter((entry) => entry.isFile() && entry.name !== manifestName);
  const deleted = await Promise.all(
    files.map(async ({ name }) => {
      const path = join(folder, name);
      try {
        if (!isWithin(folder, await realpath(path))) return 0;
        if ((await stat(path)).mtimeMs >= before) return 0;
        await unlink(path);
        return 1;
      } catch (error) {
        logger.warn(`Failed to process media file ${path}:`, error);
        return 0;
      }
    }),
  );
  return sum(deleted);
}

function sum(counts: number[]): number {
  return counts.reduce((total, count) => total + count, 0);
}
