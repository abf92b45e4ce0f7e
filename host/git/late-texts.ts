import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { announceAgain } from "#host/base/project-folder.ts";
import { runGit } from "./run.ts";

/**
 * To be called with what git has written into an app. It creates a file, and then writes its text. Where a busy computer
 * lets a page ask for the file in between, the page gets an empty module from Vite, and so does every later one.
 */
export async function announceLateTexts(path: string, files: readonly string[]): Promise<void> {
  const late = await mapConcurrently([...files], 32, async (name) => {
    const file = join(path, name);
    const status = await lstat(file).catch(() => null);
    return status?.isFile() && status.mtimeMs - status.birthtimeMs >= 1 ? [file] : [];
  });
  if (late.flat().length === 0) return;
  await announceAgain(late.flat());
  // Or git would take them for changed.
  await runGit(["update-index", "-q", "--refresh"], path);
}
