// What each turn has changed in the files of its app, so that an undo takes back exactly that.
import { isUtf8 } from "node:buffer";
import { lstat, readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import {
  gitAddToSnapshot,
  gitChangedPaths,
  gitFindMissing,
  gitFindSnapshots,
  gitForgetIgnoredFiles,
  gitNameSnapshot,
  gitPlanTransfer,
  gitPruneSnapshots,
  gitReplaceTexts,
  gitSaveSnapshot,
  gitSnapshotRef,
} from "#host/git/index.ts";
import { fromAppRoot } from "./files/from-app-root.ts";
import { locateEntry } from "#host/base/project-folder.ts";
import { writeInFolder } from "./work-in-folder.ts";

const log = createLogger("turn_files");

export interface TurnOfApp {
  appId: number;
  chatId: number;
  /** Names the turn. */
  requestId: string;
}

interface RunningTurn extends TurnOfApp {
  /** Files and folders that its own tools have made: an undo brings none of them back. */
  made: Set<string>;
  /** Files and folders that its tools have named to change them; null when they may change any. */
  named: Set<string> | null;
  /** The files that they have changed in fact, with their texts as the last of them left them. */
  left: Map<string, string | null>;
  /** Since when its agent knows a file as it is; all others since the turn began. */
  knownSince: Map<string, number>;
  startedAt: number;
  /** The disk was full when the turn began, so an undo would bring nothing back. */
  isUnsaved?: boolean;
}

const running = new Map<string, RunningTurn>();

const beginTurn = (turn: TurnOfApp): RunningTurn => ({
  ...turn,
  made: new Set(),
  named: null,
  left: new Map(),
  knownSince: new Map(),
  startedAt: Date.now(),
});

const findRunning = ({ appId, chatId }: Pick<TurnOfApp, "appId" | "chatId">) =>
  [...running.values()].find((one) => one.appId === appId && one.chatId === chatId);

const isWithin = (file: string, places: Iterable<string>) =>
  [...places].some((place) => file === place || file.startsWith(`${place}/`));

/** What the user has started, and what writes files of an app for minutes. */
interface LongChange {
  appId: number;
  /** Of a snapshot that holds the files as they were before, and all later changes of others. */
  name: string;
}

const longChanges = new Set<LongChange>();
let endedTurns = 0;

/** Snapshots of the files; null where there is none, or none any more. */
interface FilesOfTurn {
  before: string | null;
  after: string | null;
  /** Counts without the others. */
  unchanged: string | null;
}

const nameOf = ({ requestId }: Pick<TurnOfApp, "requestId">, moment: keyof FilesOfTurn) =>
  `turns/${requestId}/${moment}`;

/** The git revision with the files as the turn found them. */
export const revisionBeforeTurn = (requestId: string) =>
  gitSnapshotRef(nameOf({ requestId }, "before"));

/**
 * Saves the files as the turn finds them. An answer may be applied long after its tools have run, or
 * again after a failure: what others have changed since is not the turn's either. Never fails, as
 * none of these functions does but `keepMissingFiles` and `expectAnyChange`.
 */
export async function saveFilesBeforeTurn(turn: TurnOfApp, { isNew = false } = {}): Promise<void> {
  const { made = new Set<string>() } = running.get(turn.requestId) ?? {};
  // A chat has one turn at a time.
  for (const { chatId, requestId } of running.values())
    if (chatId === turn.chatId) running.delete(requestId);
  const started = { ...beginTurn(turn), made, ...(isNew && { named: new Set<string>() }) };
  running.set(turn.requestId, started);
  const failure = await attempt(turn, async (path) => {
    const name = nameOf(turn, "before");
    const { before, after } = isNew ? noFiles : await findFilesOfTurn(path, turn.requestId);
    if (!before || !after) {
      // An answer may have uncovered some for a while.
      await gitForgetIgnoredFiles({ path });
      await gitSaveSnapshot({ path, name });
    } else {
      for (const file of await gitChangedPaths({ path, from: before, to: after })) made.add(file);
      const now = await gitSaveSnapshot({ path, name: "now", like: [after] });
      const files = await gitChangedPaths({ path, from: after, to: now });
      await gitAddToSnapshot({ path, name, files });
    }
  });
  started.isUnsaved = isFullDisk(failure);
}

const isFullDisk = (failure: string) =>
  /no space left on device|out of diskspace|disk quota exceeded/i.test(failure);

/** The last call counts. For a turn that was killed with the application, the next start makes it. */
export async function saveFilesAfterTurn(turn: TurnOfApp): Promise<void> {
  const {
    made = [],
    named = null,
    left = new Map<string, null>(),
  } = running.get(turn.requestId) ?? {};
  await attempt(turn, async (path) => {
    await keepLongChanges(path, turn.appId);
    const name = nameOf(turn, "before");
    const [before] = await gitFindSnapshots({ path, names: [name] });
    const files = await listFiles(path, [...made]);
    const like = before ? [before] : [];
    const after = await gitSaveSnapshot({ path, name: nameOf(turn, "after"), files, like });
    if (named) await leaveOutLaterEdits(path, { ...turn, after, left });
    if (before && named) {
      // Somebody has worked with another program meanwhile.
      const changed = await gitChangedPaths({ path, from: before, to: after });
      const others = changed.filter((file) => !isWithin(file, named));
      await gitAddToSnapshot({ path, name, files: others });
    }
    if (++endedTurns % 20 === 0) await gitPruneSnapshots({ path });
  });
  running.delete(turn.requestId);
}

/** What somebody has edited in files after the turn's own changes counts as done after the turn. */
async function leaveOutLaterEdits(
  path: string,
  turn: Pick<RunningTurn, "requestId" | "left"> & { after: string },
): Promise<void> {
  const texts = new Map<string, string>();
  for (const [file, text] of turn.left)
    if (text !== null && (await readText(join(path, file))) !== text) texts.set(file, text);
  if (texts.size === 0) return;
  const commit = await gitReplaceTexts({ path, commit: turn.after, texts });
  await gitNameSnapshot({ path, name: nameOf(turn, "after"), commit });
}

/**
 * The same between two changes of the turn: edits in other places than its own belong to what it has
 * found. All others are taken back with its own.
 */
async function keepEditsBetween(path: string, turn: RunningTurn, file: string): Promise<void> {
  const left = turn.left.get(file) ?? null;
  if (left === null) return;
  const text = await readText(join(path, file));
  if (text === null || text === left) return;
  const name = nameOf(turn, "before");
  const [before] = await gitFindSnapshots({ path, names: [name] });
  if (!before) return;
  const withText = (one: string) =>
    gitReplaceTexts({ path, commit: before, texts: new Map([[file, one]]) });
  const change = { from: await withText(left), to: await withText(text) };
  const { merged } = await gitPlanTransfer({ path, ...change, current: before });
  const result = merged.get(file);
  if (result) await gitNameSnapshot({ path, name, commit: await withText(result.toString()) });
}

/** Null for what is no text, or too long to be kept for the time of a turn. */
async function readText(file: string): Promise<string | null> {
  const status = await stat(file).catch(() => null);
  if (!status?.isFile() || status.size > 1024 * 1024) return null;
  const bytes = await readFile(file);
  return isUtf8(bytes) ? bytes.toString() : null;
}

/** For a turn without tools: it changes no file before its answer is applied. */
export async function noteUnchangedFiles(turn: TurnOfApp): Promise<void> {
  const name = nameOf(turn, "unchanged");
  await attempt(turn, (path) => gitNameSnapshot({ path, name, commit: "HEAD" }));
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
    if (turn.appId !== appId) continue;
    if (turn.chatId === chatId)
      await attempt(turn, async (path) => {
        for (const file of files) {
          turn.left.set(file, turn.named && (await readText(join(path, file))));
          turn.knownSince.set(file, Date.now());
        }
      });
    else
      await attempt(turn, (path) =>
        gitAddToSnapshot({ path, name: nameOf(turn, "before"), files }),
      );
  }
  for (const change of longChanges)
    if (change.appId === appId)
      await attempt(change, (path) => gitAddToSnapshot({ path, name: change.name, files }));
}

/**
 * `keepChangeBesideTurns` for a change of the user's that takes minutes, as an install does, and so
 * leaves the files to others: turns may begin, write and end meanwhile.
 */
export async function changeBesideTurns<T>(
  appId: number,
  operation: string,
  change: () => Promise<T>,
): Promise<T> {
  const longChange = { appId, name: `beside-turns/${operation}` };
  await attempt(longChange, async (path) => {
    await gitSaveSnapshot({ path, name: longChange.name });
    longChanges.add(longChange);
  });
  try {
    return await change();
  } finally {
    await attempt(longChange, (path) => keepLongChanges(path, appId));
    longChanges.delete(longChange);
  }
}

/** What they have changed so far is no running turn's. */
async function keepLongChanges(path: string, appId: number): Promise<void> {
  const turns = [...running.values()].filter((turn) => turn.appId === appId);
  for (const change of longChanges) {
    if (change.appId !== appId || turns.length === 0) continue;
    const [from] = await gitFindSnapshots({ path, names: [change.name] });
    if (!from) continue;
    const to = await gitSaveSnapshot({ path, name: "now" });
    const files = await gitChangedPaths({ path, from, to });
    for (const turn of turns) await gitAddToSnapshot({ path, name: nameOf(turn, "before"), files });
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
 * them. Snapshots lack some of them: those that git ignores, the large ones, and those of a
 * repository inside of the app. Throws while the disk is too full to save anything.
 */
export async function keepMissingFiles(
  { appId, chatId }: { appId: number; chatId: number },
  entries: string[],
): Promise<void> {
  const turn = await findSavedTurn({ appId, chatId });
  if (!turn) return;
  const failure = await attempt(turn, async (path) => {
    await keepLongChanges(path, appId);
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
    const name = nameOf(turn, "before");
    const existing = (await listFiles(path, places)).filter((file) => !isWithin(file, turn.made));
    const files = await gitFindMissing({ path, name, files: existing });
    for (const file of existing)
      if (await isForeign(turn, file, join(path, file))) files.push(file);
      else await keepEditsBetween(path, turn, file);
    for (const place of places) turn.named?.add(place);
    if (files.length > 0) await gitAddToSnapshot({ path, name, files });
    for (const place of places) if (!(await findStatus(path, place))) turn.made.add(place);
  });
  if (isFullDisk(failure)) throw fullDiskError();
}

const fullDiskError = () =>
  new VelkrinStudioError(
    "The disk with this app is full. Nothing was changed, since it could not be undone. Free some space and try again.",
    ErrorKind.Precondition,
  );

/** Whether somebody else has changed a file that the turn has left alone so far. */
const isForeign = async (turn: RunningTurn, file: string, fullPath: string) =>
  turn.named !== null && !isWithin(file, turn.named) && (await hasChanged(turn, file, fullPath));

async function hasChanged(turn: RunningTurn, file: string, fullPath: string): Promise<boolean> {
  const status = await stat(fullPath).catch(() => null);
  return status !== null && status.mtimeMs > (turn.knownSince.get(file) ?? turn.startedAt);
}

/** `keepMissingFiles` for a tool that may change any file, as a command does. */
export async function expectAnyChange(place: Pick<TurnOfApp, "appId" | "chatId">): Promise<void> {
  const turn = await findSavedTurn(place);
  if (turn) turn.named = null;
}

async function findSavedTurn(place: Pick<TurnOfApp, "appId" | "chatId">) {
  const unsaved = findRunning(place);
  if (unsaved?.isUnsaved) await saveFilesBeforeTurn(unsaved);
  const turn = findRunning(place);
  if (turn?.isUnsaved) throw fullDiskError();
  return turn;
}

/** To be called before the agent reads a file: what others have changed in it is not the turn's. */
export async function noteKnownFile(
  place: Pick<TurnOfApp, "appId" | "chatId">,
  file: string,
  fullPath: string,
): Promise<void> {
  const turn = findRunning(place);
  if (!turn) return;
  const now = Date.now();
  if (await isForeign(turn, file, fullPath))
    await attempt(turn, (path) =>
      gitAddToSnapshot({ path, name: nameOf(turn, "before"), files: [file] }),
    );
  turn.knownSince.set(file, now);
}

/**
 * Whether the agent does not know the file as it is by now, and so must not replace it. It is told so
 * once for each change.
 */
export async function hasChangedUnseen(
  place: Pick<TurnOfApp, "appId" | "chatId">,
  file: string,
  fullPath: string,
): Promise<boolean> {
  const turn = findRunning(place);
  if (!turn || !(await hasChanged(turn, file, fullPath))) return false;
  turn.knownSince.set(file, Date.now());
  if (!turn.left.has(file)) turn.named?.delete(file);
  return true;
}

const findStatus = (path: string, entry: string) => lstat(join(path, entry)).catch(() => null);

/** Those that are files, and what is in the folders: no packages, and no repositories. */
async function listFiles(path: string, entries: readonly string[]): Promise<string[]> {
  const files = new Set<string>();
  const folders: string[] = [];
  for (const entry of new Set(entries)) {
    const status = await findStatus(path, entry);
    if (status?.isDirectory()) folders.push(entry);
    else if (status) files.add(entry);
  }
  for (const folder of folders) {
    const inside = await readdir(join(path, folder), { withFileTypes: true }).catch(() => []);
    if (inside.some(({ name }) => name === ".git")) continue;
    for (const one of inside)
      if (!one.isDirectory()) files.add(`${folder}/${one.name}`);
      else if (one.name !== "node_modules") folders.push(`${folder}/${one.name}`);
  }
  return [...files];
}

const noFiles: FilesOfTurn = { before: null, after: null, unchanged: null };

export async function findFilesOfTurn(
  path: string,
  requestId: string | null,
): Promise<FilesOfTurn> {
  if (requestId === null) return noFiles;
  const moments = ["before", "after", "unchanged"] as const;
  const names = moments.map((moment) => nameOf({ requestId }, moment));
  const [before = null, after = null, unchanged = null] = await gitFindSnapshots({ path, names });
  return { before, after, unchanged };
}

async function attempt(
  { appId }: { appId: number },
  work: (path: string) => Promise<void>,
): Promise<string> {
  try {
    await writeInFolder(appId, "save-files-of-turn", work);
    return "";
  } catch (error) {
    log.warn("Failed to save the files of a turn:", error);
    return errorMessage(error);
  }
}
