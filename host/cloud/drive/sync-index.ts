import { mkdir, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { z } from "zod";
import { writeWholeFile } from "#host/base/write-whole-file.ts";

const entrySchema = z.object({
  driveFileId: z.string(),
  driveModifiedTime: z.string(),
  localMtimeMs: z.number(),
});
const indexSchema = z.object({ folderId: z.string(), files: z.record(z.string(), entrySchema) });

/** Both sides of a file when they were last in sync. */
export type SyncEntry = z.infer<typeof entrySchema>;

const indexPath = (root: string) => join(root, ".velkrinStudio", "drive-sync-index.json");

/** Empty when it is unreadable or belongs to another folder: without entries nothing is deleted. */
export async function readDriveSyncIndex(
  root: string,
  folderId: string,
): Promise<Map<string, SyncEntry>> {
  try {
    const index = indexSchema.parse(JSON.parse(await readFile(indexPath(root), "utf8")));
    return new Map(index.folderId === folderId ? Object.entries(index.files) : []);
  } catch {
    return new Map();
  }
}

export async function writeDriveSyncIndex(
  root: string,
  folderId: string,
  entries: Map<string, SyncEntry>,
): Promise<void> {
  await mkdir(dirname(indexPath(root)), { recursive: true });
  const index = { folderId, files: Object.fromEntries(entries) };
  await writeWholeFile(indexPath(root), JSON.stringify(index, null, 2));
}
