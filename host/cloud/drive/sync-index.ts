import { z } from "zod";
import { readProjectText, writeProjectFile } from "#host/base/project-folder.ts";

const entrySchema = z.object({
  driveFileId: z.string(),
  driveModifiedTime: z.string(),
  localMtimeMs: z.number(),
});
const indexSchema = z.object({ folderId: z.string(), files: z.record(z.string(), entrySchema) });

/** Both sides of a file when they were last in sync. */
export type SyncEntry = z.infer<typeof entrySchema>;

const indexPath = ".velkrinStudio/drive-sync-index.json";

/** Empty when it is unreadable or belongs to another folder: without entries nothing is deleted. */
export async function readDriveSyncIndex(
  root: string,
  folderId: string,
): Promise<Map<string, SyncEntry>> {
  try {
    const index = indexSchema.parse(JSON.parse((await readProjectText(root, indexPath)) ?? ""));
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
  const index = { folderId, files: Object.fromEntries(entries) };
  await writeProjectFile(root, indexPath, JSON.stringify(index, null, 2));
}
