// What each turn has changed in the files of its app, so that an undo takes back exactly that.
import { existsSync } from "node:fs";
import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import {
  gitAddToSnapshot,
  gitChangedPaths,
  gitFindSnapshot,
  gitForgetIgnoredFiles,
  gitListUntrackedFiles,
  gitPruneSnapshots,
  gitSaveSnapshot,
} from "#host/git/index.ts";
import { fromAppRoot, locateEntry } from "./files/locate-entry.ts";
import { writeInFolder } from "./work-in-folder.ts";

const log = createLogger("turn_files");

export interface TurnOfApp {
  appId: number;
  chatId: number;
  /** Names the turn. */
  requestId: string;
}

const running = new Map<string, TurnOfApp & { startedAt: number }>();
let endedTurns = 0;

const nameOf = ({ requestId }: Pick<TurnOfApp, "requestId">, moment: "before" | "after") =>
  `turns/${requestId}/${moment}`;

/**
 * Saves the files as the turn finds them. An answer may be applied long after its tools have run, or
 * again after a failure: what others have changed since is not the turn's either. Never fails, as
 * none of these functions does.
 */
export async function saveFilesBeforeTurn(turn: TurnOfApp, { isNew = false } = {}): Promise<void> {
  const { startedAt = Date.now() } = running.get(turn.requestId) ?? {};
  // One that was killed has ended at last.
  for (const { chatId, requestId } of running.values())
    if (chatId === turn.chatId) running.delete(requestId);
  running.set(turn.requestId, { ...turn, startedAt });
  await attempt(turn, async (path) => {
    const name = nameOf(turn, "before");
    const { before, after } = isNew ? noFiles : await findFilesOfTurn(path, turn.requestId);
    if (!before || !after) {
      // What an earlier turn has changed of them would else belong to this one, too.
      const others = [...running.values()].filter((one) => one.requestId !== turn.requestId);
      if (!others.some(({ appId }) => appId === turn.appId)) await gitForgetIgnoredFiles({ path });
      await gitSaveSnapshot({ path, name });
    } else {
      const now = await gitSaveSnapshot({ path, name: "now" });
      const files = await gitChangedPaths({ path, from: after, to: now });
      await gitAddToSnapshot({ path, name, files });
    }
  });
}

/**
 * For a turn that was killed with the application. What it has left is not saved, so an undo takes
 * back all changes since its start but those that the user saves from now on.
 */
export function followKilledTurn(turn: TurnOfApp): void {
  running.set(turn.requestId, { ...turn, startedAt: 0 });
}

/** The last call counts. */
export async function saveFilesAfterTurn(turn: TurnOfApp): Promise<void> {
  await attempt(turn, async (path) => {
    await gitSaveSnapshot({ path, name: nameOf(turn, "after") });
    if (++endedTurns % 20 === 0) await gitPruneSnapshots({ path });
  });
  running.delete(turn.requestId);
}

/**
 * Somebody has changed these files while turns of the same app are running: the user, or a turn of
 * another chat. An undo of those turns leaves the files as they are now.
 */
export async function keepChangeBesideTurns(
  { appId, chatId }: { appId: number; chatId?: number },
  files: string[],
): Promise<void> {
  for (const turn of running.values()) {
    if (turn.appId !== appId || turn.chatId === chatId) continue;
    await attempt(turn, (path) => gitAddToSnapshot({ path, name: nameOf(turn, "before"), files }));
  }
}

/**
 * `writeInFolder` for a change of the user's that may concern any file, as most git steps do. Keeps
 * it in the same way, also one that fails halfway.
 */
export function writeBesideTurns<T>(
  appId: number,
  operation: string,
  change: (folder: string) => Promise<T> | T,
): Promise<T> {
  return writeInFolder(appId, operation, async (path) => {
    if (![...running.values()].some((turn) => turn.appId === appId)) return change(path);
    const save = (name: string) =>
      gitSaveSnapshot({ path, name: `beside-turns/${name}` }).catch(() => null);
    const from = await save("before");
    try {
      return await change(path);
    } finally {
      const to = await save("after");
      // The change is there, whatever becomes of its record.
      const files = from && to ? await gitChangedPaths({ path, from, to }).catch(() => []) : [];
      await keepChangeBesideTurns({ appId }, files);
    }
  });
}

/**
 * To be called before a turn replaces or deletes these files or folders, named as the model names
 * them. Snapshots lack the large ones of them, and those that git ignores.
 */
export async function keepUntrackedFiles(
  { appId, chatId }: { appId: number; chatId: number },
  entries: string[],
): Promise<void> {
  const turn = [...running.values()].find((one) => one.appId === appId && one.chatId === chatId);
  if (!turn) return;
  await attempt(turn, async (path) => {
    const located = entries.flatMap((entry) =>
      [true, false].map(async (followFinalSymlink) => {
        const options = { followFinalSymlink };
        return (await locateEntry(path, fromAppRoot(path, entry), options)).relativePath;
      }),
    );
    // The change itself refuses a path that leads elsewhere.
    const places = (await Promise.allSettled(located)).flatMap((one) =>
      "value" in one ? one.value : [],
    );
    const existing = [...new Set(places)].filter((place) => existsSync(join(path, place)));
    if (existing.length === 0) return;
    const untracked = await gitListUntrackedFiles({ path, entries: existing });
    const ages = await Promise.all(untracked.map((file) => lstat(join(path, file))));
    // A newer one was written by the turn itself.
    const files = untracked.filter((_, index) => ages[index]!.ctimeMs < turn.startedAt);
    if (files.length > 0) await gitAddToSnapshot({ path, name: nameOf(turn, "before"), files });
  });
}

const noFiles = { before: null, after: null };

/** Snapshots of the files; null where there is none, or none any more. */
export async function findFilesOfTurn(path: string, requestId: string | null) {
  if (requestId === null) return noFiles;
  const find = (moment: "before" | "after") =>
    gitFindSnapshot({ path, name: nameOf({ requestId }, moment) });
  const [before, after] = await Promise.all([find("before"), find("after")]);
  return { before, after };
}

async function attempt(
  { appId }: { appId: number },
  work: (path: string) => Promise<void>,
): Promise<void> {
  try {
    await writeInFolder(appId, "save-files-of-turn", work);
  } catch (error) {
    log.warn("Failed to save the files of a turn:", error);
  }
}
