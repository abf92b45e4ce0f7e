import { extname, join } from "node:path";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import {
  largeFileLimit,
  locateEntry,
  readProjectFile,
  removeProjectEntry,
  writeProjectFile,
} from "#host/base/project-folder.ts";
import { findEntry } from "#host/base/safe-paths.ts";
import {
  createDriveFile,
  deleteDriveFile,
  downloadDriveFile,
  type DriveVersion,
  findDriveFile,
  updateDriveFileContent,
} from "./client.ts";
import { decideSync, type FileState } from "./sync-decision.ts";
import type { SyncEntry } from "./sync-index.ts";

interface SyncedFile extends Omit<FileState, "localMtimeMs"> {
  appId: number;
  root: string;
  folderId: string;
  /** Relative to `root`, and the file's name on Drive. */
  path: string;
}

/** Reconciles one path. Returns its new entry, if it still exists, and what it counts as. */
export async function syncFile(file: SyncedFile) {
  const { appId, root, folderId, path, entry: known } = file;
  const remote = file.remote ?? (known && (await findUnlisted(known, folderId, path)));
  const write = <T>(work: () => Promise<T>) => writeInFolder(appId, "drive-sync", work);
  // Only "not found" means missing: a file that counts as deleted loses its copy on Drive.
  const local = await findEntry(join(root, path));
  // A link may lead out of the project, to files that the user never meant to upload.
  if (local && !local.isFile()) {
    if (remote) throw new Error("Something other than a file has this name in the project.");
    return { entry: undefined, counts: [] };
  }
  const localMtimeMs = local?.mtimeMs;
  const { action, counts } = decideSync({ localMtimeMs, remote, entry: known });
  if (action === "none") return { entry: local && known, counts };

  if ((await locateEntry(root, path)).relativePath !== path)
    throw new Error("The name is not a plain path within the project.");

  if (localMtimeMs !== undefined && (action === "upload" || action === "keep-both")) {
    const content = await readProjectFile(root, path, { maxBytes: largeFileLimit });
    if (!content) throw new Error("The file was deleted during the sync.");
    if (remote && action === "keep-both") {
      const theirs = await downloadDriveFile(remote.id);
      // As after a sync that was cut before it wrote its index.
      if (content.equals(theirs)) return { entry: entryOf(remote, localMtimeMs), counts: [] };
      await write(() => saveDriveConflictCopy(root, path, theirs));
    }
    const uploaded =
      (remote && (await updateDriveFileContent(remote.id, path, content))) ??
      (await createDriveFile(folderId, path, content));
    return { entry: entryOf(uploaded, localMtimeMs), counts };
  }
  if (remote && action === "download") {
    const content = await downloadDriveFile(remote.id);
    const mtimeMs = await write(() => replaceFile(root, path, content, localMtimeMs));
    return { entry: entryOf(remote, mtimeMs), counts };
  }
  await (remote ? deleteDriveFile(remote.id) : write(() => deleteFile(root, path, localMtimeMs)));
  return { entry: undefined, counts };
}

/** Drive's listings may lack what was created a moment ago. It must not count as deleted. */
async function findUnlisted({ driveFileId }: SyncEntry, folderId: string, path: string) {
  const file = await findDriveFile(driveFileId);
  return file?.name === path && file.parents.includes(folderId) ? file : undefined;
}

/** A download takes a while, and so may the other changes of the project that go first. */
async function assertUnedited(
  root: string,
  path: string,
  seenMtimeMs: number | undefined,
): Promise<void> {
  if ((await findEntry(join(root, path)))?.mtimeMs !== seenMtimeMs)
    throw new Error("The file was edited during the sync.");
}

async function deleteFile(
  root: string,
  path: string,
  seenMtimeMs: number | undefined,
): Promise<void> {
  await assertUnedited(root, path, seenMtimeMs);
  await removeProjectEntry(root, path);
}

async function replaceFile(
  root: string,
  path: string,
  content: Uint8Array,
  seenMtimeMs: number | undefined,
): Promise<number> {
  await assertUnedited(root, path, seenMtimeMs);
  const { fullPath } = await writeProjectFile(root, path, content);
  return (await findEntry(fullPath))!.mtimeMs;
}

/** The copy is an ordinary file beside the local one, which the next sync uploads. */
async function saveDriveConflictCopy(
  root: string,
  path: string,
  content: Uint8Array,
): Promise<void> {
  const extension = extname(path);
  const stem = path.slice(0, path.length - extension.length);
  const name = `${stem}.drive-conflict-${Date.now()}${extension}`;
  await writeProjectFile(root, name, content, { onlyNew: true });
}

function entryOf({ id, modifiedTime }: DriveVersion, localMtimeMs: number): SyncEntry {
  return { driveFileId: id, driveModifiedTime: modifiedTime, localMtimeMs };
}
