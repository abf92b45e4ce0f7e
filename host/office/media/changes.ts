/*
 * Renames, deletes and moves media files of apps. Each change runs under the media locks of the
 * apps concerned and looks the file up inside them, so the path it works on is current. Renaming
 * and moving first check that the new name is free, then share one relocation step that also
 * covers moves between disks. Thumbnails cached for the old path are invalidated once the file has
 * gone from there.
 */
import { constants } from "node:fs";
import { copyFile, rm, stat, unlink } from "node:fs/promises";
import { basename, join } from "node:path";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { renamePath } from "#host/base/rename.ts";
import { folderOfApp } from "#host/apps/app-records.ts";
import { hideAppDataFolders } from "#host/apps/files/gitignore.ts";
import { renameInMediaManifest } from "#host/apps/files/media-manifest.ts";
import { ensureMediaFolder } from "#host/apps/files/save-media-file.ts";
import { isOtherSpelling } from "#host/apps/files/transfer.ts";
import { appOperationCoordinator, readResourceClaim } from "#host/apps/operation-coordinator.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { findEntrySync, isMissing } from "#host/base/safe-paths.ts";
import { findMediaFile, requireMediaFile } from "./library.ts";
import { mediaMimeTypeOf, renamedMediaFileName } from "./names.ts";
import { invalidateMediaThumbnailCache } from "./thumbnails/cache.ts";

const logger = createLogger("media_handlers");

/**
 * For a file that was missing at the lookup or disappeared between the lookup and the change.
 */
const vanished = (change: string) =>
  new Error(`File was modified or deleted before the ${change} could complete`);

export function renameMediaFile(appId: number, fileName: string, newBaseName: string) {
  return withMediaAppLocks([appId], async () => {
    const appFolder = folderOfApp(appId);
    const source = await findMediaFile(appFolder, fileName);
    const newName = renamedMediaFileName(fileName, newBaseName);
    if (!source) throw vanished("rename");
    const target = join(await ensureMediaFolder(appFolder), newName);
    const holder = await findHolder(appFolder, target);
    // A holder that is merely another spelling of the source is no conflict. This lets a rename
    // from "Fox.png" to "fox.png" through where the disk ignores case and the new name already
    // finds the old file.
    if (holder && !isOtherSpelling(source, holder)) {
      const message = "A media file with that name already exists";
      throw new VelkrinStudioError(message, ErrorKind.Conflict);
    }
    await relocate(source, target, "rename");
    // Must follow the relocation, since the size is read from the file at its new path.
    await renameInMediaManifest(appFolder, fileName, {
      storedFileName: newName,
      mimeType: mediaMimeTypeOf(newName) ?? "",
      sizeBytes: (await stat(target)).size,
    });
    logger.info(`Renamed media file: ${source} -> ${target}`);
  });
}

/** A file that is gone already is no error. */
export function deleteMediaFile(appId: number, fileName: string) {
  return withMediaAppLocks([appId], async () => {
    const path = await findMediaFile(folderOfApp(appId), fileName);
    // Success without a change: two deletions of one file can follow each other, and the second
    // just logs.
    if (!path) {
      logger.info(`Media file already deleted: ${fileName}`);
      return;
    }
    // With force, a file that disappears after the lookup doesn't cause an error either.
    await rm(path, { force: true });
    await invalidateMediaThumbnailCache(path);
    logger.info(`Deleted media file: ${path}`);
  });
}

export async function moveMediaFile(sourceAppId: number, fileName: string, targetAppId: number) {
  // Checked before locking: with the same app twice, the inner lock would be requested while the
  // outer one is held.
  if (sourceAppId === targetAppId)
    throw new VelkrinStudioError("Source and target apps must be different", ErrorKind.Validation);
  const move = async (targetFolder: string) => {
    // Unlike a deletion, a move needs the file, so it uses the lookup that requires one.
    const source = await requireMediaFile(folderOfApp(sourceAppId), fileName);
    const target = join(await ensureMediaFolder(targetFolder), fileName);
    await hideAppDataFolders(targetFolder);
    // Refuses instead of choosing another name, because the file keeps its name in the target app.
    if (await findHolder(targetFolder, target)) {
      const message = `Target app already has a media file named "${fileName}"`;
      throw new VelkrinStudioError(message, ErrorKind.Conflict);
    }
    await relocate(source, target, "move");
    logger.info(`Moved media file: ${source} -> ${target}`);
  };
  // The target may get a `.gitignore` there, too.
  const task = () => writeInFolder(targetAppId, "move-media", move);
  // The target is named separately, because sorting the ids loses which app receives the file.
  await withMediaAppLocks([sourceAppId, targetAppId], task, targetAppId);
}

/** Who has the name already. A file in the media folder of older versions would be hidden by another one. */
const findHolder = async (appFolder: string, target: string) =>
  findEntrySync(target) ? target : findMediaFile(appFolder, basename(target));

async function relocate(source: string, target: string, change: string): Promise<void> {
  try {
    await renamePath(source, target);
  } catch (error) {
    if (isMissing(error)) throw vanished(change);
    // A rename can't cross file systems and fails with EXDEV there, which leads to the copy below.
    // Other errors go to the caller.
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
    await moveAcrossDisks(source, target);
  }
  // Reached after a successful relocation; if that fails, the source keeps its cached thumbnails.
  await invalidateMediaThumbnailCache(source);
}

async function moveAcrossDisks(source: string, target: string): Promise<void> {
  // COPYFILE_EXCL makes the copy fail if the target has appeared since the name was checked, so it
  // isn't overwritten.
  await copyFile(source, target, constants.COPYFILE_EXCL);
  try {
    await unlink(source);
  } catch (error) {
    // Takes the copy back, so that a failed move doesn't leave the file in two places. A failure
    // here is swallowed, and the caller gets the error of the first unlink.
    await unlink(target).catch(() => {});
    throw error;
  }
}

/**
 * Locks the apps in ascending order, so that two moves in opposite directions can't wait for each
 * other.
 */
function withMediaAppLocks(
  appIds: readonly number[],
  task: () => Promise<void>,
  targetAppId?: number,
): Promise<void> {
  // Apps 7 and 3 are locked as 3, then 7, whichever is the source. The sorted list is a copy, so
  // the caller's array keeps its order.
  const [appId, ...others] = appIds.toSorted((a, b) => a - b);
  // With no ids left, all locks are held and the task runs in the innermost call; they are
  // released from the inside out.
  if (appId === undefined) return task();
  // The refusal during a recording is set for the target of a move alone. Renames and deletions
  // pass no target, so they set none.
  return appOperationCoordinator.run(
    {
      appId,
      operation: "mutate-media",
      resources: [readResourceClaim("app-path"), "media"],
      refuseWhenRecording: appId === targetAppId ? "move an image into this app" : undefined,
    },
    () => withMediaAppLocks(others, task, targetAppId),
  );
}
