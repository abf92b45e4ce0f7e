/*
 * Stores an app's screenshots as one PNG per commit inside its project folder, and lists them for
 * the pages. The file name is the only link between picture and commit, and the modification time
 * gives the order, so no other record is kept. Saving also prunes the folder.
 */
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import type { AppRecord } from "#host/core/database/index.ts";
import { createLogger } from "#host/base/logging.ts";
import { removeProjectEntry, writeProjectFile } from "#host/base/project-folder.ts";
import { hideAppDataFolders } from "./files/gitignore.ts";
import { screenshotFolder } from "./files/packages-and-caches.ts";
import { resolveAppDirectory } from "./names.ts";

const log = createLogger("app_handlers");

const maxScreenshots = 100;
/**
 * Git hashes have 40 hex digits with SHA-1 and 64 with SHA-256. Files with other names are neither
 * listed nor pruned.
 */
const fileNamePattern = /^([0-9a-f]{40}|[0-9a-f]{64})\.png$/;

export interface Screenshot {
  commitHash: string;
  /** For the pages, which load a picture again only when its address changes. */
  url: string;
}

export function isCommitHash(text: string): boolean {
  return fileNamePattern.test(`${text}.png`);
}

/** The pictures of an app, one for each commit, newest first. */
export async function listScreenshots(app: AppRecord): Promise<Screenshot[]> {
  const files = await listScreenshotFiles(join(resolveAppDirectory(app), screenshotFolder));
  return files.map(({ name, time }) => ({
    commitHash: name.replace(/\.png$/, ""),
    url: `velkrin-studio-media://media/app-id/${app.id}/${screenshotFolder}/${name}?v=${time}`,
  }));
}

async function listScreenshotFiles(folder: string): Promise<{ name: string; time: number }[]> {
  // An app without pictures may have no such folder, which counts as an empty list.
  const names = await readdir(folder).catch(() => []);
  const files = await Promise.all(
    names
      .filter((name) => fileNamePattern.test(name))
      .map(async (name) => {
        // A file that vanishes after readdir gets time 0 and sorts last instead of failing the
        // whole list.
        const status = await stat(join(folder, name)).catch(() => null);
        return { name, time: status?.mtimeMs ?? 0 };
      }),
  );
  return files.toSorted((a, b) => b.time - a.time);
}

/** Keeps the picture of one commit, and the newest ones of the others. */
export async function saveScreenshot(
  folder: string,
  { commitHash, image }: { commitHash: string; image: Buffer },
): Promise<void> {
  await writeProjectFile(folder, `${screenshotFolder}/${commitHash}.png`, image);
  await hideAppDataFolders(folder);
  // Read after the write, so the new picture counts towards the limit: of 103 files, the last
  // three in the newest-first order go.
  const outdated = (await listScreenshotFiles(join(folder, screenshotFolder))).slice(
    maxScreenshots,
  );
  for (const { name } of outdated) {
    // The new picture is already stored, so a failed removal is only logged and the loop goes on.
    await removeProjectEntry(folder, `${screenshotFolder}/${name}`).catch((error: unknown) =>
      log.warn(`Failed to prune screenshots in ${folder}`, error),
    );
  }
}
