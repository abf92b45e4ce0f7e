import { readFile } from "node:fs/promises";
import { findApp, folderOfApp } from "#host/apps/app-records.ts";
import { followProjectLink } from "#host/apps/files/linked-file.ts";
import { locateEntry } from "#host/base/project-folder.ts";
import { isMissing } from "#host/base/safe-paths.ts";

export interface RequestedFile {
  appId: number;
  relPath: string;
}

/** Null when the app or the file does not exist. */
export async function readOfficeFile(requested: RequestedFile): Promise<Buffer | null> {
  if (!findApp(requested.appId)) return null;
  try {
    const { appId, filePath } = await followProjectLink({
      appId: requested.appId,
      filePath: requested.relPath,
    });
    const { fullPath } = await locateEntry(folderOfApp(appId), filePath);
    return await readFile(fullPath);
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}
