import { mkdir } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { writeWholeFile } from "#host/base/write-whole-file.ts";
import { ensureAppDataDirsGitignored } from "./gitignore.ts";
import { locateEntry } from "./locate-entry.ts";
import { getAppMediaDir } from "./media-manifest.ts";

/** Writes a generated file into the app's media folder. It is no attachment: no manifest lists it. */
export async function saveMediaFile(appFolder: string, name: string, content: string | Uint8Array) {
  const path = relative(appFolder, join(getAppMediaDir(appFolder), name));
  const entry = await locateEntry(appFolder, path);
  await mkdir(dirname(entry.fullPath), { recursive: true });
  await ensureAppDataDirsGitignored(appFolder);
  await writeWholeFile(entry.fullPath, content);
  return entry;
}
