import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { locateEntry } from "#host/apps/files/locate-entry.ts";
import { resolveExistingAppEntry } from "#host/base/safe-paths.ts";

export interface AppEntry {
  relativePath: string;
  fullPath: string;
}

/** Where a write to the path lands, links followed. */
export async function locateFile(appPath: string, path: string): Promise<AppEntry> {
  return outsideRepository(await locateEntry(appPath, path));
}

/** What is to be deleted or moved: a link stands for itself. */
export async function locateRemovable(appPath: string, path: string): Promise<AppEntry> {
  return outsideRepository(await resolveExistingAppEntry(appPath, path));
}

/** An answer could otherwise erase the app's history, or plant a hook that its own commit runs. */
function outsideRepository(entry: AppEntry): AppEntry {
  if (/(^|\/)\.git(\/|$)/i.test(entry.relativePath)) {
    throw new VelkrinStudioError(
      `Cannot modify git's own files: ${entry.relativePath}`,
      ErrorKind.Validation,
    );
  }
  return entry;
}
