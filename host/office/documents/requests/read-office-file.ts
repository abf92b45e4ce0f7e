/*
 * Reads the bytes of a file in an app's project, following a link into another project first.
 */
import { findApp, folderOfApp } from "#host/apps/app-records.ts";
import { followProjectLink } from "#host/apps/files/linked-file.ts";
import { largeFileLimit, readProjectFile } from "#host/base/project-folder.ts";

export interface RequestedFile {
  appId: number;
  relPath: string;
}

/** Null when the app or the file does not exist. */
export async function readOfficeFile(requested: RequestedFile): Promise<Buffer | null> {
  if (!findApp(requested.appId)) return null;
  const { appId, filePath } = await followProjectLink({
    appId: requested.appId,
    filePath: requested.relPath,
  });
  // The folder belongs to the app that the link led to, which may differ from the requested one.
  return readProjectFile(folderOfApp(appId), filePath, { maxBytes: largeFileLimit });
}
