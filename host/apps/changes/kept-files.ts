import { randomUUID } from "node:crypto";
import { mkdir, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { truncateFileName } from "#bridge/shared/app-names.ts";
import { nameSome } from "#bridge/shared/name-some.ts";
import { createLogger } from "#host/base/logging.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { findEntry } from "#host/base/safe-paths.ts";
import { getUserDataPath } from "#host/core/user-data.ts";
import type { KeepFiles } from "#host/git/put-back.ts";
import { gitIsPathClean } from "#host/git/working-tree.ts";
import { hasVersions } from "../app-records.ts";
import { copyDirectory } from "../files/copy-tree.ts";
import { carryOutMove, type Move, noteMoves, planMove, putBack } from "./unfinished-moves.ts";

const log = createLogger("changes");

/** An answer may have changed thousands. */
const filesAtOnce = 32;

export const keptFilesFolder = () => join(getUserDataPath(), "kept-files");

/**
 * Runs an operation that replaces files and folders of a project for good. What it hands over before is
 * kept, under its own name, in a folder that the user can open. `warning` tells him where; so does the
 * error of an operation that fails halfway. With `move` it is gone from the project: exactly what lay
 * there, whoever has saved it a moment ago.
 */
export async function replaceFiles<T>(folder: string, replace: (kept: KeptFiles) => Promise<T>) {
  const kept = keepFilesOf(folder);
  try {
    const result = await replace(kept);
    return { result, warning: kept.note() };
  } catch (error) {
    await kept.putBackMoved();
    await kept.dropIfUntouched();
    const note = kept.note();
    if (note && error instanceof Error)
      error.message = `${error.message.replace(/[^.!]$/, "$&.")} ${note}`;
    throw error;
  } finally {
    await kept.forgetMoves();
  }
}

export type KeptFiles = ReturnType<typeof keepFilesOf>;

function keepFilesOf(folder: string) {
  /** With the time of their last change. */
  const names = new Map<string, number>();
  const places: string[] = [];
  const moved: { note: string; moves: Move[] }[] = [];
  const addPlace = () => {
    const time = new Date().toLocaleString("sv").replaceAll(":", ".");
    // The user may have named a folder of his own as long as a name can be.
    const name = `${truncateFileName(basename(folder))} ${time} ${randomUUID().slice(0, 4)}`;
    places.unshift(join(keptFilesFolder(), name));
  };
  const keepFiles: KeepFiles = async (files, { move } = { move: false }) => {
    const listIn = async (place: string) => {
      const isThere = (file: string) => findEntry(join(place, file));
      const entries = await mapConcurrently(files, filesAtOnce, isThere);
      return files.filter((_, index) => entries[index]);
    };
    if ((await listIn(folder)).length === 0) return;
    if (!places[0]) addPlace();
    const first = places[0]!;
    // Some programs save a file every moment, and it is kept again.
    const again = new Set(await listIn(first));
    if (again.size > 0) addPlace();
    const next = places[0]!;
    // A folder goes before what is in it, which would take its place.
    const sorted = move ? files.toSorted() : files;
    const moves = sorted.map((file) => ({
      file,
      ...planMove(join(folder, file), join(again.has(file) ? next : first, file)),
    }));
    if (move) moved.unshift({ note: await noteMoves(folder, moves), moves });
    await mapConcurrently(moves, move ? 1 : filesAtOnce, async ({ file, ...step }) => {
      const entry = await findEntry(step.source);
      if (!entry) return;
      await mkdir(dirname(step.target), { recursive: true });
      // What changes inside of a folder need not change the folder.
      names.set(file, entry.isDirectory() ? Number.NaN : entry.ctimeMs);
      await (move ? carryOutMove(step) : copyDirectory(step.source, step.target));
    });
  };
  /** Keeps these files, unless the last version holds all that is at a path. */
  const keepUnversioned = async (appId: number, filepath: string, files = [filepath]) => {
    const isHeld =
      hasVersions(appId, folder) &&
      (await gitIsPathClean({ path: folder, filepath }).catch(() => false));
    if (!isHeld) await keepFiles(files);
  };
  /** For files that were not replaced after all. */
  const forget = (files: string[]) => files.forEach((file) => names.delete(file));
  const note = () => {
    if (names.size === 0) return undefined;
    return `Changes in ${nameSome([...names.keys()].toSorted())} were replaced. They are kept in the folder ${places.join(" and ")}`;
  };
  const dropIfUntouched = async () => {
    for (const [file, changedAt] of names)
      if ((await findEntry(join(folder, file)))?.ctimeMs !== changedAt) return;
    await drop();
  };
  /** Never fails: a copy holds folders as they were, perhaps such that nobody may write to. */
  const drop = async () => {
    names.clear();
    for (const place of places.splice(0))
      await rm(place, { recursive: true, force: true }).catch(log.warn);
  };
  const place = () => places[0] ?? null;
  const putBackMoved = async () => {
    for (const { moves } of moved) await putBack(moves).catch(log.error);
    for (const file of names.keys()) {
      const copies = await Promise.all(places.map((one) => findEntry(join(one, file))));
      if (!copies.some(Boolean)) names.delete(file);
    }
  };
  const forgetMoves = () => Promise.all(moved.map((one) => rm(one.note, { force: true })));
  return {
    keepFiles,
    keepUnversioned,
    forget,
    putBackMoved,
    forgetMoves,
    note,
    dropIfUntouched,
    drop,
    place,
  };
}
