import { randomUUID } from "node:crypto";
import { lstat, mkdir, readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { isUnfinishedWrite, writeWholeFile } from "#host/base/write-whole-file.ts";
import { getUserDataPath } from "#host/core/folders.ts";

const leftoverSchema = z.object({ folder: z.string(), identity: z.string().nullable() });

const notesFolder = () => join(getUserDataPath(), "unfinished-removals");

/**
 * Notes a folder that `work` may remove. If the host is killed meanwhile, the next start finds it,
 * though no row leads there any more.
 */
export async function withLeftoverNote<T>(folder: string, work: () => Promise<T>): Promise<T> {
  const note = join(notesFolder(), `${randomUUID()}.json`);
  await mkdir(notesFolder(), { recursive: true });
  await writeWholeFile(note, JSON.stringify({ folder, identity: await identityOf(folder) }));
  try {
    return await work();
  } finally {
    await rm(note, { force: true });
  }
}

export interface Leftover {
  folder: string;
  /** False when the folder is gone, or another one has taken its name. */
  isStillThere: boolean;
  forget(): Promise<void>;
}

/** To be called before this run writes notes of its own. */
export async function listLeftovers(): Promise<Leftover[]> {
  const names = await readdir(notesFolder()).catch(() => []);
  const notes = names
    .filter((name) => !isUnfinishedWrite(name))
    .map((name) => join(notesFolder(), name));
  return Promise.all(
    notes.map(async (note) => {
      const { folder, identity } = leftoverSchema.parse(JSON.parse(await readFile(note, "utf8")));
      const isStillThere = identity !== null && identity === (await identityOf(folder));
      return { folder, isStillThere, forget: () => rm(note, { force: true }) };
    }),
  );
}

async function identityOf(folder: string): Promise<string | null> {
  const stats = await lstat(folder, { bigint: true }).catch(() => null);
  return stats && `${stats.ino}:${stats.birthtimeNs}`;
}
