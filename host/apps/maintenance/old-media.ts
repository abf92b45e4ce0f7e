/*
 * Sweeps the media folders of each project for files whose name marks them as script output and
 * removes those last changed more than thirty days ago. Projects, their folders and the files
 * within are handled side by side, and each level hands its count to the one above, so one total
 * reaches the log. A file that can't be checked or removed is logged and counts as zero, so it
 * doesn't hold back the others.
 */
import { readdir, stat } from "node:fs/promises";
import { join, relative } from "node:path";
import { removeProjectEntry } from "#host/base/project-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { pruneMediaManifest } from "../files/media-manifest.ts";
import { listMediaFolders, scriptOutputPrefix } from "../files/save-media-file.ts";
import { listProjectFolders } from "../names.ts";

const logger = createLogger("media_cleanup");

const maxAgeMs = 30 * 24 * 60 * 60 * 1000;

/**
 * Deletes the outputs of scripts after a month, in every app. What else the media folders hold is the
 * user's: chats, the library and undone turns show it however old it is. Never fails.
 */
export async function cleanupOldMedia(): Promise<void> {
  try {
    // Taken once, so that a long run measures all files against the same moment.
    const before = Date.now() - maxAgeMs;
    const counts = await Promise.all(
      listProjectFolders().map(async (folder) => {
        const media = await listMediaFolders(folder);
        if (media.length === 0) return 0;
        const deleted = await Promise.all(
          media.map((path) => deleteOldFiles(folder, path, before)),
        );
        // Comes after the deletions have settled. A failure here is only logged, so the count of
        // what was deleted still gets through.
        await pruneMediaManifest(folder).catch((error: unknown) => {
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

async function deleteOldFiles(appFolder: string, media: string, before: number): Promise<number> {
  const entries = await readdir(media, { withFileTypes: true });
  const files = entries.filter(
    (entry) => entry.isFile() && entry.name.startsWith(scriptOutputPrefix),
  );
  const deleted = await Promise.all(
    files.map(async ({ name }) => {
      const path = join(media, name);
      try {
        // A file changed exactly at the limit stays; one millisecond older and it goes.
        if ((await stat(path)).mtimeMs >= before) return 0;
        await removeProjectEntry(appFolder, relative(appFolder, path));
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
