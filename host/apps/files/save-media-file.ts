import { mkdir } from "node:fs/promises";
import { relative, sep } from "node:path";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { preconditionError } from "#bridge/shared/errors.ts";
import { findEntry } from "#host/base/safe-paths.ts";
import { hideAppDataFolders } from "./gitignore.ts";
import { locateEntry, type ProjectEntry, writeProjectFile } from "#host/base/project-folder.ts";
import { getAppMediaDir, getAppMediaDirs, mediaFolder } from "./media-manifest.ts";

/** An imported repository can carry a media folder that is a link to any folder of the user. */
async function assertMediaFolderIsNoLink(appFolder: string, folder: string): Promise<void> {
  const path = relative(appFolder, folder).replaceAll(sep, "/");
  const { relativePath } = await locateEntry(appFolder, path);
  if (relativePath !== path) throw preconditionError(`Cannot modify through symlink: ${path}`);
}

/** The media folders that the app has. A link in the place of one is none. */
export async function listMediaFolders(appFolder: string): Promise<string[]> {
  const found = getAppMediaDirs(appFolder).map(async (folder) => {
    const isFolder = (await findEntry(folder).catch(() => undefined))?.isDirectory();
    if (!isFolder) return [];
    return assertMediaFolderIsNoLink(appFolder, folder).then(
      () => [folder],
      () => [],
    );
  });
  return (await Promise.all(found)).flat();
}

/** Creates the media folder and returns it. */
export async function ensureMediaFolder(appFolder: string): Promise<string> {
  const folder = getAppMediaDir(appFolder);
  await assertMediaFolderIsNoLink(appFolder, folder);
  await mkdir(folder, { recursive: true });
  return folder;
}

/** Writes a file into the app's media folder. It is no attachment until a manifest lists it. */
export async function saveMediaFile(
  appFolder: string,
  name: string,
  content: string | Uint8Array,
): Promise<ProjectEntry> {
  await ensureMediaFolder(appFolder);
  await hideAppDataFolders(appFolder);
  const entry = await writeProjectFile(appFolder, `${mediaFolder}/${name}`, content);
  publishInvalidations([{ family: "media" }]);
  return entry;
}

/** So begins the name of a script's whole output, which nothing shows: it goes after a month. */
export const scriptOutputPrefix = "script-output-";

let lastStamp = 0;

/** The time for the name of a generated file; two that finish in one millisecond get two. */
export function nextMediaTimestamp(): number {
  lastStamp = Math.max(Date.now(), lastStamp + 1);
  return lastStamp;
}
