/*
 * Gathers crash dumps into one reports folder and deletes those beyond the newest five. Older
 * reports are moved in first, then the fresh dumps, and the trimming runs last so that it counts
 * both. A dump travels and is deleted together with the .meta file beside it. Failed moves and
 * deletions are swallowed, so one stuck file does not hold up the others.
 */
import { copyFile, mkdir, readdir, rm, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { renamePath } from "#host/base/rename.ts";

const log = createLogger("crash");

const mostDumps = 5;

interface DumpFile {
  path: string;
  modified: Date;
}

/**
 * Moves all dumps of crashed processes to `reports`, newest first, and keeps the newest of them.
 * `onDump` sees each one before it is moved.
 */
export async function collectDumps(
  folders: { crashDumps: string; reports: string; olderReports: string },
  onDump: (path: string) => Promise<void>,
): Promise<void> {
  const { crashDumps, reports, olderReports } = folders;
  try {
    await mkdir(reports, { recursive: true });
  } catch (error) {
    log.warn("Could not create crash reports directory:", error);
    return;
  }
  await moveOlderReports(olderReports, reports);
  // The callback is awaited before the move because its path is gone afterwards. If it rejects,
  // the run ends there and nothing is trimmed.
  for (const dump of await listDumps(crashDumps, true)) {
    await onDump(dump.path);
    await moveWithMeta(dump.path, join(reports, crashDumpFileName(dump)));
  }
  // The list is newest first, so with seven dumps the slice holds the two oldest.
  for (const { path } of (await listDumps(reports, false)).slice(mostDumps)) {
    await rm(path, { force: true }).catch(() => {});
    await rm(metaOf(path), { force: true }).catch(() => {});
  }
}

async function moveOlderReports(from: string, to: string): Promise<void> {
  // A name already present in the target wins, and its older namesake stays where it was.
  const present = new Set(await readdir(to).catch(() => []));
  for (const name of await readdir(from).catch(() => []))
    if (!present.has(name)) await renamePath(join(from, name), join(to, name)).catch(() => {});
}

async function listDumps(folder: string, recursive: boolean): Promise<DumpFile[]> {
  const names = await readdir(folder, { recursive }).catch(() => []);
  const dumps = names
    .filter((name) => name.endsWith(".dmp"))
    .map(async (name) => {
      const path = join(folder, name);
      return { path, modified: await modificationTime(path) };
    });
  return (await Promise.all(dumps)).toSorted((a, b) => Number(b.modified) - Number(a.modified));
}

async function modificationTime(path: string): Promise<Date> {
  const stats = await stat(path).catch(() => null);
  // Without a readable time a dump counts as modified now, which sorts it among the newest.
  return stats?.mtime ?? new Date();
}

function crashDumpFileName({ path, modified }: DumpFile): string {
  // Windows allows no colons in file names: 03:04:05.678Z becomes 03-04-05-678Z.
  const time = modified.toISOString().replace(/[:.]/g, "-");
  return `crash-${time}-${basename(path).slice(0, 8)}.dmp`;
}

const metaOf = (dump: string): string => dump.replace(/\.dmp$/, ".meta");

async function moveWithMeta(from: string, to: string): Promise<void> {
  // The two moves fail separately, so a dump without a .meta file is still moved.
  await move(from, to).catch(() => {});
  await move(metaOf(from), metaOf(to)).catch(() => {});
}

/** The folders may be on different disks. */
async function move(from: string, to: string): Promise<void> {
  try {
    await renamePath(from, to);
  } catch {
    // The source is removed after the copy has succeeded; a failed copy leaves it in place.
    await copyFile(from, to);
    await rm(from);
  }
}
