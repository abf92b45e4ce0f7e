import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { z } from "zod";
import { createLogger } from "#host/base/logging.ts";
import { renamePath } from "#host/base/rename.ts";
import { findEntry } from "#host/base/safe-paths.ts";
import { writeWholeFile } from "#host/base/write-whole-file.ts";
import { getUserDataPath } from "#host/core/user-data.ts";
import { copyDirectory } from "../files/copy-tree.ts";

const log = createLogger("changes");

/** What lay at `source` goes to `target`, and to another disk by way of `aside`. */
const moveSchema = z.object({ source: z.string(), aside: z.string(), target: z.string() });
export type Move = z.infer<typeof moveSchema>;

const noteSchema = z.object({ folder: z.string(), moves: z.array(moveSchema) });

const notesFolder = () => join(getUserDataPath(), "unfinished-moves");

export const planMove = (source: string, target: string): Move => ({
  source,
  aside: join(dirname(source), `.${randomUUID()}.tmp`),
  target,
});

/**
 * To be called before an operation moves files out of a project, to write others there. After a kill in between,
 * the next start finds the note that this returns; else the operation removes it at its end.
 */
export async function noteMoves(folder: string, moves: readonly Move[]): Promise<string> {
  const note = join(notesFolder(), `${randomUUID()}.json`);
  await mkdir(notesFolder(), { recursive: true });
  await writeWholeFile(note, JSON.stringify({ folder, moves }));
  return note;
}

export async function carryOutMove({ source, aside, target }: Move): Promise<void> {
  try {
    await renamePath(source, target);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
    await renamePath(source, aside);
    try {
      await copyDirectory(aside, target);
    } catch (failure) {
      if (!(await findEntry(source))) await renamePath(aside, source);
      throw failure;
    }
    await rm(aside, { recursive: true });
  }
}

/** Brings back what killed operations have moved away. Belongs into the start. */
export async function putBackMoved(): Promise<void> {
  for (const name of await readdir(notesFolder()).catch(() => [])) {
    const note = join(notesFolder(), name);
    try {
      const { folder, moves } = noteSchema.parse(JSON.parse(await readFile(note, "utf8")));
      if (await findEntry(folder)) await putBack(moves);
    } catch (error) {
      log.error("Files that were moved out of a project could not be put back:", error);
    }
    await rm(note, { force: true });
  }
}

/** Of an operation that has not reached its end. What has taken the place of a file stays. */
export async function putBack(moves: readonly Move[]): Promise<void> {
  // In their order: a folder comes back with what was in it.
  for (const { source, aside, target } of moves) {
    if (await findEntry(source)) continue;
    // A copy to another disk may be incomplete.
    const place = (await findEntry(aside)) ? aside : target;
    if (!(await findEntry(place))) continue;
    await mkdir(dirname(source), { recursive: true });
    await carryOutMove(planMove(place, source));
  }
}
