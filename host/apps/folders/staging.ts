import { randomUUID } from "node:crypto";
import { lstat, readdir, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { externalError } from "#bridge/shared/errors.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { isHeld, renamePath, renamePathSync, whenReleased } from "#host/base/rename.ts";
import { Semaphore } from "#host/base/semaphore.ts";
import { db } from "#host/core/database/index.ts";
import { createLogger } from "#host/base/logging.ts";

const log = createLogger("app_folders");

/** Begins the names of folders that hold nothing of worth: half-made or thrown away. */
export const scratchPrefix = ".velkrin-studio-scratch-";
/** Begins the name of a folder that has made space for its successor. */
export const replacedPrefix = ".velkrin-studio-replaced-";

/** On the same disk as the projects in `parent`, so that a rename is enough to move it there. */
function scratchPath(parent: string): string {
  return join(parent, `${scratchPrefix}${process.pid}-${randomUUID()}`);
}

/**
 * Lets a project be built out of sight, in a folder that doesn't exist yet. What `work` has not put
 * into a place of its own is gone afterwards.
 */
export async function withStagingFolder<T>(
  parent: string,
  work: (staging: string) => Promise<T>,
): Promise<T> {
  const staging = scratchPath(parent);
  try {
    return await work(staging);
  } finally {
    await removeTree(staging).catch((error: unknown) => warnOfLeftover(staging, error));
  }
}

function warnOfLeftover(folder: string, error: unknown): void {
  log.warn(`${folder} stays until the next start:`, error);
}

/** A virus scanner may look at every file of a new project first. */
const folderPatienceMs = 30_000;
/** For a step that `moveFolder` repeats: it waits without holding the host up. */
const atOnce = { patienceMs: 0 };

async function moveFolder<T>(folder: string, move: () => T): Promise<T> {
  try {
    return await whenReleased(move, { patienceMs: folderPatienceMs });
  } catch (error) {
    if (!isHeld(error)) throw error;
    const message = `Another program, perhaps a virus scanner, keeps ${folder} open. Try again when it has finished.`;
    throw externalError(message, error);
  }
}

/**
 * Puts a finished folder into its place and stores what refers to it there: both, or neither.
 * `choose` names the place; nothing comes between that and the move, so nobody else can take it.
 */
export function placeFolder<T>(
  staging: string,
  choose: () => { place: string; store: () => T },
): Promise<T> {
  return moveFolder(staging, () => {
    const { place, store } = choose();
    let isPlaced = false;
    try {
      return db.transaction(() => {
        const stored = store();
        renamePathSync(staging, place, atOnce);
        isPlaced = true;
        return stored;
      });
    } catch (error) {
      if (isPlaced) renamePathSync(place, staging);
      throw error;
    }
  });
}

/** Puts a finished folder into the place of the one that is there. */
export async function replaceFolder(staging: string, place: string): Promise<void> {
  const replaced = join(dirname(place), replacedPrefix + basename(place));
  await removeTree(replaced);
  await moveFolder(place, () => {
    // Nothing comes between the two; after a kill, the next start finishes or undoes them.
    renamePathSync(place, replaced, atOnce);
    try {
      renamePathSync(staging, place);
    } catch (error) {
      renamePathSync(replaced, place);
      throw error;
    }
  });
  await discardFolder(replaced).catch((error: unknown) => warnOfLeftover(replaced, error));
}

/** Sets a project's installed packages aside and removes them unawaited: that takes many seconds. */
export async function discardPackagesInBackground(project: string): Promise<void> {
  const scratch = scratchPath(dirname(project));
  await renamePath(join(project, "node_modules"), scratch).then(
    () => void removeTree(scratch).catch((error: unknown) => warnOfLeftover(scratch, error)),
    () => {},
  );
}

/** Removes a folder in one step as far as anyone can see; what can't be removed stays in its place. */
export async function discardFolder(folder: string): Promise<void> {
  const scratch = scratchPath(dirname(folder));
  const isAside = await renamePath(folder, scratch).then(
    () => true,
    () => false,
  );
  try {
    await removeTree(isAside ? scratch : folder);
  } catch (error) {
    if (isAside) await renamePath(scratch, folder).catch(() => {});
    throw error;
  }
}

/** Removed all at once, thousands of files would keep the host from answering. */
const removals = new Semaphore(4);

/** Removes what is at a path; of a link, only the link. */
export async function removeTree(path: string): Promise<void> {
  const folders = await removals.run(() => listFolders(path));
  await mapConcurrently(folders, 4, removeTree);
  await removals.run(() =>
    rm(path, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 }),
  );
}

async function listFolders(path: string): Promise<string[]> {
  const isFolder = (await lstat(path).catch(() => null))?.isDirectory();
  const entries = isFolder ? await readdir(path, { withFileTypes: true }).catch(() => []) : [];
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(path, name));
}
