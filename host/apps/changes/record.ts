// What a turn has changed in the files of its project, noted where it changes them. Each step of a
// record is a file of its own: first what is there before the change, then what has become of it.
import { AsyncLocalStorage } from "node:async_hooks";
import type { Stats } from "node:fs";
import { mkdir, readdir, readFile, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { pauseWhenBusy } from "#host/base/event-loop-share.ts";
import { isGeneratedFile, isMadeAgain } from "#host/base/generated-files.ts";
import { createLogger } from "#host/base/logging.ts";
import { type ChangeOptions, changeProjectFile } from "#host/base/project-folder.ts";
import { renamePath } from "#host/base/rename.ts";
import { isMissing } from "#host/base/safe-paths.ts";
import { writeWholeFile } from "#host/base/write-whole-file.ts";
import { installedFiles } from "../changed-files.ts";
import { packagesAndCaches } from "../files/packages-and-caches.ts";
import { isStoredByServer } from "../files/server-store.ts";
import {
  gitListCommitted,
  gitListFormerContents,
  gitListIgnored,
  gitListIgnoredFiles,
} from "#host/git/contents.ts";
import { selectIgnored } from "#host/git/keep-ignored.ts";
import { gitConflictedFiles } from "#host/git/merges.ts";
import { gitListMoved, type Position, readPosition } from "#host/git/position.ts";
import { listUncommittedPaths } from "#host/git/uncommitted.ts";
import { appOperationCoordinator } from "../operation-coordinator.ts";
import { changesFolder, keepBytes, keepFromRepository, nameOf, readContent } from "./contents.ts";
import {
  compareEntries,
  type EntryChange,
  type EntryState,
  type EntryStates,
  foldersAbove,
  isFile,
  isFolder,
  isSameEntry,
  keepEntries,
  savedAtOf,
  statusOf,
  wasSavedSince,
} from "./entries.ts";
import { merge } from "./reversal.ts";

export type { EntryChange };

const log = createLogger("changes");

/** Tells which files are a command's own work. */
interface Command {
  /** The names of files that it is known to write. */
  writes?: readonly string[];
  /**
   * Its arguments, and what it has printed once it has ended, name what it has made. A file that was there before may
   * have been only read, as by a test runner, while somebody else has changed it.
   */
  words?: string;
  output?: string;
}

export interface RecordPlace {
  /** The project's folder. */
  folder: string;
  /** Names the record; that of a turn has the turn's request id. */
  record: string;
  command?: Command;
  /** Files that another program has changed meanwhile, as the change itself has found. */
  others?: readonly string[];
  /** The change may remove all that is below its places, so nothing there is left out. */
  withCaches?: boolean | undefined;
}

interface Step extends RecordPlace {
  file: string;
  places: readonly string[];
  before: EntryStates;
  /** Where git was, if any file may change. */
  position: Position | null;
  /** Files that somebody else had saved a moment before. */
  fresh?: ReadonlySet<string>;
  /** By path: what `changeRecordedFile` has written. */
  written?: Map<string, Uint8Array>;
}

/** As it is on the disk: the second form once the change is over. */
type StoredStep =
  | (Pick<Step, "folder" | "places" | "withCaches" | "position"> & {
      before: [string, EntryState][];
    })
  | { changes: EntryChange[] };

/** The `command` of a change that installs packages. */
export const installation = {
  writes: installedFiles,
};

/** Hardly anybody saves a file by chance while a shorter command runs, except for editors that save by themselves. */
const longMs = 2000;
/** Such an editor has then saved what is being typed before the command, too. */
const freshMs = 5000;

/** For a change that may concern any file, as that of a command. */
export const wholeProject: readonly string[] = [""];

/** A step of a change that runs. */
interface Running {
  step: Step;
}

/** The changes of whole projects. */
const running = new Set<Running>();
/** By their files. Other unfinished steps belong to a host that was killed. */
const unfinished = new Set<string>();
const enclosing = new AsyncLocalStorage<Running>();
let lastStep = 0;

const folderOf = (record: string) => join(changesFolder("records"), record);

/** From now on it is known what a turn has changed: nothing, as long as no step follows. */
export const beginRecord = (record: string) => mkdir(folderOf(record), { recursive: true });

/** A larger database, of which each turn would keep another copy, soon fills the disk. */
const maxStoreBytes = 100 * 1024 ** 2;

const foundFiles = (record: string) => `${folderOf(record)}.found`;

/**
 * Notes the files that no version holds, as a turn finds them, with those that the app's server stores; null stands for
 * one that is gone.
 */
export async function noteFoundFiles(record: string, folder: string): Promise<void> {
  const paths = await listUncommittedPaths({ path: folder });
  const places = paths.map((path) => path.replace(/\/$/, ""));
  const ignored = await gitListIgnored({ path: folder });
  const isFolderOfApp = (path: string) =>
    path.endsWith("/") && !packagesAndCaches.has(basename(path));
  const entries = ignored.filter(isFolderOfApp);
  const inFolders =
    entries.length > 0 ? await gitListIgnoredFiles({ path: folder, entries }).catch(() => []) : [];
  // SQLite's logs are written into the databases first.
  const isStore = (path: string) =>
    !path.endsWith("/") && isStoredByServer(path) && !/-(?:wal|shm)$/.test(path);
  const stores = [...ignored, ...inFolders].filter(isStore);
  const states = new Map([
    ...(await keepEntries(folder, places, { mustKeepAll: false })),
    ...(await keepEntries(folder, stores, { mustKeepAll: false, maxFileBytes: maxStoreBytes })),
  ]);
  const found = [...new Set([...places, ...states.keys()])].map((path) => [
    path,
    states.get(path) ?? null,
  ]);
  if (found.length === 0) return;
  await mkdir(changesFolder("records"), { recursive: true });
  await writeWholeFile(foundFiles(record), JSON.stringify(found));
}

export async function readFoundFiles(record: string): Promise<[string, EntryState | null][]> {
  const found = await readFile(foundFiles(record), "utf8").catch(() => "[]");
  return JSON.parse(found) as [string, EntryState | null][];
}

/**
 * For a turn whose answer takes the place of another one, but not of its changes: the record begins with
 * these, and the files that were found are those before both.
 */
export async function continueRecord(former: string, record: string): Promise<void> {
  await dropRecord(record, (await readRecord(former)) ?? []);
  await rm(foundFiles(record), { force: true });
  await renamePath(foundFiles(former), foundFiles(record)).catch((error: unknown) => {
    if (!isMissing(error)) throw error;
  });
}

/** Forgets all changes but these, which could not be taken back yet. */
export async function dropRecord(record: string, left: EntryChange[]): Promise<void> {
  await rm(folderOf(record), { recursive: true, force: true });
  if (left.length === 0) return;
  await beginRecord(record);
  await store(nextFile(record), { changes: left });
}

/**
 * Runs a change of these files and folders, named by their real places in the project, and records
 * what it does there and below them. Fails before the change if what is there can't be kept.
 */
export async function recordChange<T>(
  place: RecordPlace,
  places: readonly string[],
  change: () => Promise<T>,
): Promise<{ result: T; changes: EntryChange[] }> {
  const isLong = places === wholeProject;
  // Nobody else writes while the project is listed: that would seem to be done by the change.
  const list = <R>(work: () => Promise<R>) =>
    isLong ? appOperationCoordinator.claimFiles(work) : work();
  const own = await list(async () => {
    const begun: Running = { step: await beginStep(place, places) };
    if (isLong) running.add(begun);
    return begun;
  });
  const end = () =>
    list(() => {
      running.delete(own);
      return endStep(own.step);
    });
  try {
    const result = await enclosing.run(own, change);
    return { result, changes: (await end()).changes };
  } catch (error) {
    await end();
    throw error;
  }
}

/**
 * As `changeProjectFile`, within `recordChange`: what another program saves in the file just before or after it is
 * written is no part of the change, and stays after an undo. Not for what the same change has moved or copied there.
 */
export async function changeRecordedFile<T>(
  folder: string,
  path: string,
  change: (options: ChangeOptions) => Promise<T>,
): Promise<T> {
  const step = enclosing.getStore()?.step;
  let written: string | Uint8Array | undefined;
  const onWritten = (content: string | Uint8Array) => (written = content);
  const result = await changeProjectFile(folder, path, async ({ found }) => {
    const isOwn = !step || step.written?.has(path);
    if (!isOwn && found && savedAtOf(found) !== step.before.get(path)?.savedAt) {
      const saved = (await keepEntries(folder, [path], { mustKeepAll: true })).get(path);
      if (saved) step.before.set(path, saved);
    }
    return change({ found, onWritten });
  });
  if (step && written !== undefined) (step.written ??= new Map()).set(path, Buffer.from(written));
  return result;
}

/**
 * Runs a short write of somebody else, who has claimed the files. It may come in the middle of a command:
 * what it changes is not the command's. So the steps of commands end before it, and new ones begin after.
 * Where `findPlaces` tells what it changes, all else that has changed meanwhile is still the command's.
 */
export async function writeBesideSteps<T>(
  folder: string,
  write: () => Promise<T> | T,
  findPlaces?: () => Promise<readonly string[]>,
): Promise<T> {
  const others = [...running].filter(
    (one) => one !== enclosing.getStore() && one.step.folder === folder,
  );
  if (others.length === 0) return write();
  const places = await findPlaces?.();
  const isBelow = (path: string, place: string) => `${path}/`.startsWith(`${place}/`);
  const isOwn = ({ path }: EntryChange) =>
    !places || places.some((place) => isBelow(path, place) || isBelow(place, path));
  const left = new Map<Running, EntryStates | null>();
  for (const other of others) {
    running.delete(other);
    left.set(other, (await endStep(other.step)).after);
  }
  try {
    return await write();
  } finally {
    for (const [other, after] of left) {
      const file = nextFile(other.step.record);
      other.step = await beginStep(other.step, wholeProject);
      running.add(other);
      const meanwhile = after ? compareEntries(after, other.step.before) : [];
      const ofCommand = meanwhile.filter((one) => !isOwn(one));
      await storeChanges({ file, folder }, ofCommand);
    }
  }
}

/** A step is after all that have their files already. */
function nextFile(record: string): string {
  lastStep = Math.max(lastStep + 1, Date.now());
  return join(folderOf(record), `${lastStep}.json`);
}

async function beginStep(place: RecordPlace, places: readonly string[]): Promise<Step> {
  const { folder, record, withCaches } = place;
  const mustKeepAll = places !== wholeProject;
  const before = await keepEntries(folder, places, { mustKeepAll, withCaches });
  const position = places === wholeProject ? await readPosition(folder).catch(() => null) : null;
  const fresh = places === wholeProject ? await listFresh(place, before) : undefined;
  const step = { ...place, places, before, position, fresh, file: nextFile(record) };
  await beginRecord(record);
  unfinished.add(step.file);
  await store(step.file, { folder, places, withCaches, position, before: [...before] });
  return step;
}

async function listFresh({ folder, record }: RecordPlace, states: EntryStates) {
  const since = Date.now() - freshMs;
  const fresh = new Set([...states.keys()].filter((path) => wasSavedSince(folder, path, since)));
  const changes = fresh.size > 0 ? await readRecord(record).catch(() => null) : null;
  for (const { path, after, isDoubtful } of changes ?? [])
    if (!isDoubtful && isSameEntry(after, states.get(path) ?? null)) fresh.delete(path);
  return fresh;
}

/** Never fails: the change is there. What can't be noted now is when the record is read. */
async function endStep(step: Omit<Step, "record">) {
  const { file, folder, places, before, others, withCaches, written } = step;
  const since = Number(basename(file, ".json"));
  try {
    const after = await keepEntries(folder, places, { mustKeepAll: false, withCaches });
    for (const [path, content] of written ?? []) {
      const state = after.get(path) ?? null;
      if (!isFile(state) || nameOf(content) === state!.id) continue;
      after.set(path, { ...state!, id: await keepBytes(content) });
    }
    const found = compareEntries(before, after).filter(({ path }) => !others?.includes(path));
    const changes = await separateMoved(step, found);
    if (places[0] === "") {
      await markFetched(step, changes);
      await markDoubtful(step, changes, Date.now() - since > longMs);
    }
    await storeChanges({ file, folder }, changes);
    return { changes, after };
  } catch (error) {
    log.error("Failed to note what a change has done:", error);
    return { changes: [], after: null };
  } finally {
    unfinished.delete(file);
  }
}

/**
 * Marks what came with commits of others. Where the user, or the command itself, has edited such a file, too, that
 * becomes two changes: an undo of the whole would take back theirs, and look like an edit of the user's.
 */
async function separateMoved(
  { folder, position }: Pick<Step, "folder" | "position">,
  changes: EntryChange[],
): Promise<EntryChange[]> {
  // Steps of an earlier version have none.
  if (!position) return changes;
  const moved = await gitListMoved({ path: folder, from: position }).catch(() => null);
  if (!moved || moved.size === 0) return changes;
  const conflicts = new Set(await gitConflictedFiles({ path: folder }));
  const separated: EntryChange[] = [];
  for (const change of changes) {
    const { path, before, after } = change;
    const entry = moved.get(path);
    const isAsCommitted =
      entry &&
      (await isInCommit(before, entry.before?.blob)) &&
      (await isInCommit(after, entry.after?.blob));
    if (isAsCommitted) change.isMoved = true;
    if (conflicts.has(path)) change.isConflict = true;
    const brought =
      entry && !isAsCommitted && !change.isConflict && isFile(after)
        ? await bring(folder, before, entry)
        : null;
    if (brought) {
      separated.push({ path, before, after: brought, isMoved: true });
      if (!isSameEntry(brought, after)) separated.push({ path, before: brought, after });
    } else separated.push(change);
  }
  return separated;
}

/**
 * Marks files that a command has moved here, as photos of the user's: they are nowhere else by now, and an undo would
 * delete them. Whoever copies or unpacks a file makes a new one.
 */
async function markFetched(
  { file, folder }: Pick<Step, "file" | "folder">,
  changes: EntryChange[],
): Promise<void> {
  const former = new Set(changes.map(({ before }) => before?.id));
  const turn = await stat(dirname(file));
  for (const change of changes) {
    await pauseWhenBusy();
    if (change.before || !isFile(change.after) || former.has(change.after?.id)) continue;
    const status = statusOf(folder, change.path);
    if (status?.nlink === 1 && isOlder(status, turn)) change.isMoved = true;
  }
}

type Age = Pick<Stats, "dev" | "ino" | "birthtimeMs">;

/** Whether a file was made before a folder, whatever dates it was given since. */
export function isOlder(file: Age, folder: Age, platform: NodeJS.Platform = process.platform) {
  // There a copy or unpacked file that gets its old date seems to be as old, but disks number their files in turn.
  if (platform === "darwin") return file.dev === folder.dev && file.ino < folder.ino;
  // Some disks do not tell when a file was made.
  return file.birthtimeMs > 0 && file.birthtimeMs < folder.birthtimeMs;
}

/** Returns what commits make of a file that may hold edits. */
async function bring(
  folder: string,
  state: EntryState | null,
  entry: Record<"before" | "after", { blob: string } | undefined>,
): Promise<EntryState | null> {
  if (!state || !isFile(state) || !entry.before || !entry.after) return null;
  const [from, to] = [entry.before.blob, entry.after.blob];
  await keepFromRepository(folder, [state.id, from, to]);
  const id = await merge([state, { ...state, id: from }, { ...state, id: to }]);
  return id === null ? null : { ...state, id };
}

/** Whether a commit holds a file as it was then, under the name of this content. */
export const isInCommit = async (state: EntryState | null, blob: string | undefined) =>
  state?.id === blob || (blob !== undefined && isAmong(state, new Set([blob])));

/** Git may have changed the line ends of a text, as it does on Windows. */
async function isAmong(state: EntryState | null, blobs: ReadonlySet<string>): Promise<boolean> {
  if (!state || blobs.has(state.id)) return state !== null;
  const content = isFile(state) ? await readContent(state.id) : null;
  if (!content?.includes("\r\n")) return false;
  return blobs.has(
    nameOf(Buffer.from(content.toString("latin1").replaceAll("\r\n", "\n"), "latin1")),
  );
}

async function storeChanges(
  { file, folder }: Pick<Step, "file" | "folder">,
  changes: EntryChange[],
): Promise<void> {
  // Some day git's own clean-up may remove them.
  await keepFromRepository(
    folder,
    changes.flatMap(({ before }) => before?.id || []),
  );
  const located = changes.map((change) => ({ ...change, folder }));
  if (changes.length > 0) await store(file, { changes: located });
  else await rm(file, { force: true });
}

/**
 * Marks what somebody else may have saved while the command ran: all files if it took long, else those that he had
 * saved just before, too, and what the app's server stores for whoever uses it. Nobody knows who has changed them, so
 * an undo asks. What kind of command it was tells nothing of what the user did meanwhile.
 */
async function markDoubtful(
  { folder, command, fresh, position }: Pick<Step, "folder" | "command" | "fresh" | "position">,
  changes: EntryChange[],
  isLong: boolean,
): Promise<void> {
  const { writes = [], words = "", output = "" } = command ?? {};
  const isOwn = ({ path, before }: EntryChange) =>
    writes.includes(basename(path)) ||
    isByPrograms(path) ||
    (!before && `${words}\n${output}`.includes(basename(path)));
  const found = changes.filter(
    (change) =>
      (isLong || fresh?.has(change.path) || isStoredByServer(change.path)) &&
      isFile(change.after) &&
      !change.isMoved &&
      !isOwn(change),
  );
  if (found.length === 0) return;
  const results = await listResults(folder, changes, output);
  const doubtful = found.filter(({ path }) => isStoredByServer(path) || !results.has(path));
  if (doubtful.length === 0) return;
  const thrownAway = new Set(await listThrownAway(folder, position, doubtful).catch(() => null));
  const others = doubtful.filter((change) => !thrownAway.has(change));
  await keepFromRepository(
    folder,
    others.flatMap(({ before, after }) => (before ? [before.id, after!.id] : [])),
  );
  for (const change of others)
    // A video may be longer than any text.
    if (!(await isReformatted(change).catch(() => false))) change.isDoubtful = true;
}

/** A formatter goes over many files, and changes hardly more than spaces, quotes, commas and brackets. */
async function isReformatted({ before, after }: EntryChange): Promise<boolean> {
  const readWords = async (state: EntryState | null) => {
    const content = state && (await readContent(state.id));
    return content?.toString("latin1").replaceAll(/[ \t\r\n'"`,;(){}\\]+/g, "");
  };
  const words = await readWords(before);
  return words !== undefined && words === (await readWords(after));
}

/**
 * Changes from what the last version does not hold to what a former one does, as by a reset or a checkout. Who is at
 * work on a file does not save that: the command has thrown his edits away, and only an undo has them.
 */
async function listThrownAway(
  folder: string,
  position: Position | null,
  changes: EntryChange[],
): Promise<EntryChange[]> {
  if (!position) return [];
  const committed = await gitListCommitted({ path: folder });
  const edited: EntryChange[] = [];
  for (const change of changes)
    if (change.before && !(await isInCommit(change.before, committed.get(change.path))))
      edited.push(change);
  if (edited.length === 0) return [];
  const files = edited.map(({ path }) => path);
  const { commit } = position;
  const former = await gitListFormerContents({ path: folder, commit, files });
  const isFormer = await Promise.all(edited.map(({ after }) => isAmong(after, former)));
  return edited.filter((_, index) => isFormer[index]);
}

/** What nobody writes by hand, such as lock files, and the snapshots and reports of tests. */
const isByPrograms = (path: string) =>
  /\.snap$|-snapshots\//.test(path) ||
  isGeneratedFile(path) ||
  [path, ...foldersAbove(path)].some(isMadeAgain);

/**
 * What a build has written: the files that git ignores in folders that the command has made, and all in ignored
 * folders that it has printed the names of.
 */
async function listResults(
  folder: string,
  changes: EntryChange[],
  output: string,
): Promise<Set<string>> {
  const made = changes.filter(({ before, after }) => !before && isFolder(after));
  const entries = made.map(({ path }) => path);
  const above = new Set(changes.flatMap(({ path }) => foldersAbove(path)));
  const printed = [...above].filter((path) => output.includes(`${basename(path)}/`));
  const [results, ignored] = await Promise.all([
    made.length > 0 ? gitListIgnoredFiles({ path: folder, entries }).catch(() => []) : [],
    selectIgnored(folder, printed).catch(() => new Set<string>()),
  ]);
  const built = changes.filter(({ path }) => foldersAbove(path).some((one) => ignored.has(one)));
  return new Set([...results, ...built.map(({ path }) => path)]);
}

const store = (file: string, step: StoredStep) => writeWholeFile(file, JSON.stringify(step));

/**
 * What was changed, the oldest first; null for a turn without a record, as after its contents were
 * cleared away.
 */
export const readRecord = (record: string) => readRecordSince(record, "");

/** Leaves out the steps before a file of the record. */
async function readRecordSince(record: string, since: string): Promise<EntryChange[] | null> {
  const names = await readdir(folderOf(record)).catch(() => null);
  if (!names) return null;
  const steps: EntryChange[][] = [];
  for (const name of names.filter((one) => one.endsWith(".json") && one > since).toSorted()) {
    const file = join(folderOf(record), name);
    const step = JSON.parse(await readFile(file, "utf8")) as StoredStep;
    if ("changes" in step) steps.push(step.changes);
    else if (!unfinished.has(file))
      steps.push((await endStep({ ...step, file, before: new Map(step.before) })).changes);
  }
  return steps.flat();
}

/**
 * What attempts to apply a turn's answer have changed, without what its tools had done before them; null
 * when there was none.
 */
export async function readAttempts(record: string): Promise<EntryChange[] | null> {
  const names = await readdir(folderOf(record)).catch(() => []);
  const first = names.find((name) => name.endsWith(".applying"));
  return first === undefined ? null : ((await readRecordSince(record, first)) ?? []);
}

/** To be called when a turn's answer is about to be applied. Returns what earlier attempts have changed. */
export async function beginApplying(record: string): Promise<EntryChange[]> {
  await beginRecord(record);
  const earlier = await readAttempts(record);
  if (earlier) return earlier;
  await writeWholeFile(nextFile(record).replace(/json$/, "applying"), "");
  return [];
}
