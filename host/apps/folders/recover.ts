import { existsSync } from "node:fs";
import { readdir, readlink } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { eq } from "drizzle-orm";
import { isRunning } from "#host/base/processes.ts";
import { renamePath } from "#host/base/rename.ts";
import { apps, db } from "#host/core/database/index.ts";
import { getAppsFolder, legacyAppsFolders, resolveAppPath } from "#host/core/folders.ts";
import { createLogger } from "#host/base/logging.ts";
import { putBackMoved } from "../changes/unfinished-moves.ts";
import { listLeftovers } from "./leftovers.ts";
import { removeProjectFolder } from "./remove-project.ts";
import { discardFolder, replacedPrefix, scratchPrefix } from "./staging.ts";

const log = createLogger("app_folders");

/** Ends what a killed host has left undone among the projects. Belongs into the start. */
export async function recoverProjectFolders(): Promise<void> {
  const rows = db.select({ path: apps.path }).from(apps).where(eq(apps.type, "app")).all();
  // Before the user discards anything: that is no unfinished one.
  await putBackMoved();
  const leftovers = await listLeftovers().catch((error: unknown) => {
    log.warn("Could not read which removals are unfinished:", error);
    return [];
  });
  const ofApps = await Promise.all(rows.map(({ path }) => parentsOf(resolveAppPath(path))));
  const ofLeftovers = leftovers.map(({ folder }) => dirname(folder));
  for (const parent of new Set([
    getAppsFolder(),
    ...legacyAppsFolders(),
    ...ofApps.flat(),
    ...ofLeftovers,
  ])) {
    const names = await readdir(parent).catch(() => []);
    for (const name of names) await recover(parent, name).catch(log.warn);
  }
  for (const { folder, isStillThere, forget } of leftovers) {
    // Refused, rightly, when the host was killed while a row still led there.
    if (isStillThere) await removeProjectFolder(folder, 0).catch(log.info);
    await forget();
  }
}

/** Where an app is; of a link, also where the folder is that it leads to. */
async function parentsOf(folder: string): Promise<string[]> {
  const parent = dirname(folder);
  const target = await readlink(folder).catch(() => null);
  return target === null ? [parent] : [parent, dirname(resolve(parent, target))];
}

async function recover(parent: string, name: string): Promise<void> {
  const path = join(parent, name);
  if (name.startsWith(replacedPrefix)) {
    const place = join(parent, name.slice(replacedPrefix.length));
    if (existsSync(place)) await discardFolder(path);
    else await renamePath(path, place);
  } else if (name.startsWith(scratchPrefix)) {
    const pid = Number.parseInt(name.slice(scratchPrefix.length));
    if (!isRunning(pid)) await discardFolder(path);
  }
}
