import { realpathSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, delimiter, dirname, join, posix, relative, sep } from "node:path";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { fromAppRoot } from "#host/apps/files/from-app-root.ts";
import { locateEntry, type ProjectEntry } from "#host/base/project-folder.ts";
import { findEntry, findEntrySync, isWithin, safeJoin } from "#host/base/safe-paths.ts";

/** Where a write to the path lands, links followed. */
export async function locateFile(appPath: string, path: string): Promise<ProjectEntry> {
  return assertChangeable(await locateEntry(appPath, fromAppRoot(appPath, path)));
}

/**
 * As `locateFile`, for many paths between which the disk does not change. A file that does not
 * exist yet is no link, so its folder is resolved only once.
 */
export function createFileLocator(appPath: string): (path: string) => Promise<ProjectEntry> {
  const firstNewFileOf = new Map<string, Promise<ProjectEntry>>();
  return async (path) => {
    const joined = safeJoin(appPath, fromAppRoot(appPath, path));
    if (findEntrySync(joined)) return locateFile(appPath, path);
    const [folder, name] = [dirname(joined), basename(joined)];
    const locating = firstNewFileOf.get(folder) ?? locateFile(appPath, path);
    firstNewFileOf.set(folder, locating);
    const sibling = await locating;
    const entry = {
      relativePath: posix.join(posix.dirname(sibling.relativePath), name),
      fullPath: join(dirname(sibling.fullPath), name),
    };
    // The folder may be changed, so only the name of the file can be that of settings.
    return startOfSettings.test(name) ? assertChangeable(entry) : entry;
  };
}

/** What is to be deleted or moved: a link stands for itself. */
export async function locateRemovable(appPath: string, path: string): Promise<ProjectEntry> {
  return assertChangeable(
    await locateEntry(appPath, fromAppRoot(appPath, path), { followFinalSymlink: false }),
  );
}

/** What is to be deleted or renamed. No undo takes that back for a repository inside of it. */
export async function locateUndoable(appPath: string, path: string): Promise<ProjectEntry> {
  const entry = await locateRemovable(appPath, path);
  // A link is deleted itself, not what it leads to.
  const folders = (await findEntry(entry.fullPath))?.isDirectory() ? [entry.fullPath] : [];
  for (const folder of folders)
    for (const inner of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      // In a submodule `.git` is a file.
      if (inner.name === ".git")
        throw new VelkrinStudioError(
          `${entry.relativePath} holds a git repository of its own, with its history. Ask the user to delete or rename it.`,
          ErrorKind.Precondition,
        );
      if (inner.isDirectory() && inner.name !== "node_modules")
        folders.push(join(folder, inner.name));
    }
  return entry;
}

/**
 * An answer could otherwise erase the app's history, or plant a hook that its own commit runs, or a line in the
 * user's `.bashrc`.
 */
function assertChangeable(entry: ProjectEntry): ProjectEntry {
  if (/(^|\/)\.git(\/|$)/i.test(entry.relativePath)) {
    throw new VelkrinStudioError(
      `Cannot modify git's own files: ${entry.relativePath}`,
      ErrorKind.Validation,
    );
  }
  // Most need no look at the disk.
  if (
    !entry.relativePath.split("/").some((name) => startOfSettings.test(name)) &&
    !isSearchedForPrograms(entry.fullPath)
  )
    return entry;
  const inHome = relative(realpathSync.native(homedir()), entry.fullPath).replaceAll(sep, "/");
  // Whoever has chosen such a folder itself wants it changed.
  const isFromHome = `/${entry.relativePath}`.endsWith(`/${inHome}`);
  const isOfHome = settingsOfPrograms.test(inHome) || isSearchedForPrograms(entry.fullPath);
  const isOfDocuments = ofPowerShell.test(entry.relativePath) && besideDocuments.test(inHome);
  if ((isFromHome && isOfHome) || isOfDocuments || pluginsOfNotes.test(entry.relativePath))
    throw new VelkrinStudioError(
      `Programs obey what lies in ${entry.relativePath}, so nothing was changed. Use execute_command, which the user sees before it runs.`,
      ErrorKind.Precondition,
    );
  return entry;
}

const startOfSettings = /^(\.|AppData|Library|(Windows)?PowerShell$)/i;

/** On Windows, each PowerShell runs its profile at the start, which lies among the user's documents. */
const ofPowerShell = /(^|\/)(Windows)?PowerShell(\/|$)/i;
const besideDocuments = /^(Documents|OneDrive[^/]*\/[^/]+)\/(Windows)?PowerShell(\/|$)/i;

/** A program for notes runs these whenever it opens their folder. */
const pluginsOfNotes = /(^|\/)\.obsidian(\/plugins(\/|$)|$)/i;

/**
 * Whether the shell looks for programs there, as many do in `~/bin` from the next login after it was made. A moved
 * script would be one, such as `git`.
 */
const isSearchedForPrograms = (path: string): boolean =>
  [join(homedir(), "bin"), ...(process.env.PATH ?? "").split(delimiter)].some(
    (folder) => folder && (isWithin(folder, path) || isWithin(path, folder)),
  );

/** In the home folder, which some choose for their documents. Only the first two are ours. */
const settingsOfPrograms = /^(?!\.(morvint|velkrinStudio)\/)(\.|(AppData|Library)(\/|$))/;
