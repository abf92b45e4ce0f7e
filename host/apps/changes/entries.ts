// The files, links and folders of a project as they are at one moment.
import { isUtf8 } from "node:buffer";
import { accessSync, constants, lstatSync, readdirSync, type Stats } from "node:fs";
import { mkdir, readlink, statfs } from "node:fs/promises";
import { errorMessage, preconditionError } from "#bridge/shared/errors.ts";
import { pauseWhenBusy } from "#host/base/event-loop-share.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { isMissing } from "#host/base/safe-paths.ts";
import { findMisspelled } from "#host/base/spelling.ts";
import { isUnchanged, isUnfinishedWrite, type Times } from "#host/base/write-whole-file.ts";
import { gitListUnchanged } from "#host/git/contents.ts";
import { withoutLogs, writeLogs } from "#host/git/database-logs.ts";
import { packagesAndCaches, screenshotFolder } from "../files/packages-and-caches.ts";
import { changesFolder, isKept, keepBytes, keepFile } from "./contents.ts";

export interface EntryState {
  /** Tells a file from a link or a folder, too. */
  mode: number;
  /** The name of the content; that of a link is the path that it leads to. A folder has none. */
  id: string;
  /** When a file or link was saved. Older records lack it. */
  savedAt?: number | undefined;
  /** Of a folder in which we can't see or change everything, as in that of a container's database. */
  isClosed?: true | undefined;
}

/** By path, with forward slashes. */
export type EntryStates = Map<string, EntryState>;

export interface EntryChange {
  path: string;
  /** Null where there was, or is, nothing. */
  before: EntryState | null;
  after: EntryState | null;
  /** Somebody else may have saved the file while a command ran. */
  isDoubtful?: true;
  /**
   * The change came with commits that others had made, as by a pull or a checkout, and goes with them; or the file was
   * moved here from elsewhere.
   */
  isMoved?: true;
  /** The change has brought a conflict: what resolves that goes with those commits, too. */
  isConflict?: true;
  /** That of the project at that time. Older records lack it. */
  folder?: string;
}

type Entry = [path: string, status: Stats];

/** How much is copied before a change, apart from what a repository holds. */
const maxKeptBytes = 1024 ** 3;
/** From so much on, it is worth asking git what it holds. */
const manyFiles = 100;
const manyBytes = 50 * 1024 ** 2;
/** The times of files are no finer than this. */
const timeStepMs = 50;

/** What a file was like when its content was read. */
interface FileStamp extends Times {
  state: EntryState;
}

/** By folder and path: files whose contents are known as long as they have not changed since. */
const fileStamps = new Map<string, Map<string, FileStamp>>();

const kindOf = (state: EntryState | null) => (state ? state.mode & 0o170000 : null);
export const isFolder = (state: EntryState | null) => kindOf(state) === 0o040000;
export const isFile = (state: EntryState | null) => kindOf(state) === 0o100000;
/** A file or a link. */
export const hasContent = (state: EntryState | null): state is EntryState =>
  state !== null && !isFolder(state);

/** Stands for a content that is not kept. */
const unkept = ({ ino, size, mtimeMs, ctimeMs }: Stats) =>
  `not kept: ${ino} ${size} ${mtimeMs} ${ctimeMs}`;

/**
 * Keeps what is at these places of a project and below them; "" stands for all of it. With
 * `mustKeepAll` it throws for what can't be read or is too large; `withCaches` leaves nothing out. The content of a file
 * beyond `maxFileBytes` is not kept.
 */
export async function keepEntries(
  folder: string,
  places: readonly string[],
  {
    mustKeepAll,
    withCaches = false,
    maxFileBytes = Infinity,
  }: { mustKeepAll: boolean; withCaches?: boolean | undefined; maxFileBytes?: number },
): Promise<EntryStates> {
  await writeLogs(folder, places);
  // Those that are named were mostly written a moment ago, and git does not know them.
  const isWorthAsking = (files: Entry[]) =>
    files.length > places.length + manyFiles || sizeOf(files) > manyBytes;
  const { states, unread } = await listEntries(folder, places, { withCaches, isWorthAsking });
  const stamps = stampsOf(folder);
  let room = unread.length > 0 ? await findRoom() : 0;
  const ordered = unread.toSorted(bySize);
  const largest = ordered.at(-1);
  if (mustKeepAll && largest && sizeOf(unread) > room) {
    const isDiskFull = room < maxKeptBytes;
    const reason = isDiskFull ? "The disk is nearly full." : `${largest[0]} is too large.`;
    throw cannotKeep(new Error(reason));
  }
  await mapConcurrently(ordered, 32, async ([path, status]) => {
    await pauseWhenBusy();
    const place = locate(folder, path);
    room -= status.size;
    const { mode } = status;
    const savedAt = savedAtOf(status);
    try {
      if (room < 0 || status.size > maxFileBytes) throw new Error(`${path} is too large.`);
      // Packages are many, and can be had again after a power cut.
      const flush = mustKeepAll && !path.split("/").some((name) => packagesAndCaches.has(name));
      const state = { mode, id: await keepContent(place, status, { flush }), savedAt };
      states.set(path, state);
      // One that is being written may change again without a new time.
      if (status.isFile() && Date.now() - status.ctimeMs > timeStepMs)
        stamps.set(path, stampOf(status, state));
    } catch (error) {
      if (isMissing(error)) return;
      if (mustKeepAll) throw cannotKeep(error);
      states.set(path, { mode, id: unkept(status) });
    }
  });
  return states;
}

export const savedAtOf = ({ mtimeMs }: Stats) => Math.round(mtimeMs);

/** The copies must not fill the disk: then no program could save anything any more. */
export async function findRoom(): Promise<number> {
  const folder = changesFolder("contents");
  await mkdir(folder, { recursive: true });
  const { bavail, bsize } = await statfs(folder);
  return Math.min(maxKeptBytes, (bavail * bsize) / 2);
}

/** The files that `keepEntries` could not keep: they are too large, or can't be read. */
export async function listUnkept(folder: string): Promise<string[]> {
  let room = await findRoom();
  const isWorthAsking = (files: Entry[]) => sizeOf(files) > room;
  const { unread } = await listEntries(folder, [""], { isWorthAsking });
  return unread.toSorted(bySize).flatMap(([path, status]) => {
    if (!status.isFile()) return [];
    room -= status.size;
    return room < 0 || !isAllowed(locate(folder, path), constants.R_OK) ? path : [];
  });
}

const stampOf = ({ ino, size, mtimeMs, ctimeMs }: Stats, state: EntryState): FileStamp => ({
  ino,
  size,
  mtimeMs,
  ctimeMs,
  state,
});

function stampsOf(folder: string) {
  const stamps = fileStamps.get(folder) ?? new Map<string, FileStamp>();
  fileStamps.set(folder, stamps);
  return stamps;
}

/** Whether a file had been saved since that time when it was listed last. One that is being saved has no stamp. */
export const wasSavedSince = (folder: string, path: string, time: number): boolean =>
  (stampsOf(folder).get(path)?.mtimeMs ?? Infinity) > time;

function isAllowed(place: string | Buffer, rights: number): boolean {
  try {
    accessSync(place, rights);
    return true;
  } catch {
    return false;
  }
}

/** A folder of ours that is only protected from changes, as programs leave some, is none. */
const isKeptByOther = (folder: string, path: string) =>
  !isAllowed(locate(folder, path), constants.W_OK) &&
  statusOf(folder, path)?.uid !== process.geteuid?.();

/** Keeps what a file holds, or where a link leads to. */
export const keepContent = async (place: string | Buffer, status: Stats, { flush = true } = {}) =>
  status.isFile()
    ? keepFile(place, { size: status.size, flush })
    : keepBytes(await readlink(place, { encoding: "buffer" }), { flush });

const cannotKeep = (error: unknown) =>
  preconditionError(
    `Nothing was changed, since an undo could not bring back what is there now: ${errorMessage(error)}`,
    error,
  );

const bySize = ([, a]: Entry, [, b]: Entry) => a.size - b.size;
const sizeOf = (files: Entry[]) => files.reduce((sum, [, { size }]) => sum + size, 0);

interface ListOptions {
  withCaches?: boolean | undefined;
  /** Whether so many unread files are worth asking git which of them it holds. */
  isWorthAsking: (unread: Entry[]) => boolean;
}

/**
 * The entries at these places, below them, and the folders above: those whose states are known, and those
 * that have to be read. A project may have tens of thousands, and all are listed around each command.
 */
async function listEntries(
  folder: string,
  places: readonly string[],
  { withCaches = false, isWorthAsking }: ListOptions,
): Promise<{ states: EntryStates; unread: Entry[] }> {
  const stamps = stampsOf(folder);
  const states: EntryStates = new Map();
  const unread: Entry[] = [];
  const above = new Set(places.flatMap(foldersAbove));
  // What a link leads to lies elsewhere.
  const links = new Set([...above].filter((path) => statusOf(folder, path)?.isSymbolicLink()));
  const misspelled = findMisspelled(folder, [...above, ...places]);
  const isHere = (path: string) =>
    !misspelled.has(path) &&
    (links.size === 0 || !foldersAbove(path).some((one) => links.has(one)));
  // The contents of these are read next, also where git has told what they are.
  const named = new Set(places);
  const queue = new Set(places.filter(isHere));
  const find = (path: string): boolean => {
    const status = statusOf(folder, path);
    const isDirectory = status?.isDirectory() === true;
    const last = stamps.get(path);
    if (isDirectory) states.set(path, { mode: status.mode, id: "" });
    else if (
      last &&
      status &&
      isUnchanged(status, last) &&
      (!named.has(path) || isKept(last.state.id))
    )
      states.set(path, last.state);
    else if (status?.isFile() || status?.isSymbolicLink()) unread.push([path, status]);
    return isDirectory;
  };
  for (const path of above) if (!queue.has(path) && isHere(path)) find(path);
  for (const path of queue) {
    await pauseWhenBusy();
    if (path !== "" && !find(path)) continue;
    const names = listNames(folder, path, withCaches);
    const state = states.get(path);
    if (state && (!names || isKeptByOther(folder, path))) state.isClosed = true;
    for (const name of names ?? [])
      if (path !== "") queue.add(`${path}/${name}`);
      else if (name !== ".git") queue.add(name);
  }
  if (!isWorthAsking(unread.filter(([, status]) => status.isFile()))) return { states, unread };

  const unchanged = await gitListUnchanged({ path: folder }).catch(() => null);
  const isHeld = ([path, status]: Entry): boolean => {
    const held = unchanged?.get(path);
    // One of another size has other line ends than git holds.
    if (!status.isFile() || held?.size !== status.size) return false;
    const state = { mode: status.mode, id: held.blob, savedAt: savedAtOf(status) };
    stamps.set(path, stampOf(status, state));
    states.set(path, state);
    return true;
  };
  return { states, unread: unread.filter((entry) => !isHeld(entry)) };
}

export function statusOf(folder: string, path: string): Stats | undefined {
  try {
    return lstatSync(locate(folder, path), { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

/** They tell who has a document open now. One that an undo brought back would lock it for good. */
const officeLock = /^(?:\.~lock\..*#|~\$.*)$/;

/** Null for a folder that is closed to us. */
function listNames(folder: string, path: string, withCaches: boolean): string[] | null {
  try {
    const all = readdirSync(locate(folder, path), { encoding: "buffer" }).map(toPath);
    const names = all.filter((name) => !isUnfinishedWrite(name) && !officeLock.test(name));
    if (withCaches) return names;
    // By this file programs mark their caches.
    if (names.includes("CACHEDIR.TAG")) return [];
    return withoutLogs(`${folder}/${path}`, names).filter(
      (name) => !packagesAndCaches.has(name) && `${path}/${name}` !== screenshotFolder,
    );
  } catch {
    return null;
  }
}

/** "a", "a/b" for "a/b/c". */
export const foldersAbove = (path: string): string[] =>
  Array.from(path.matchAll(/\//g), ({ index }) => path.slice(0, index));

/** Returns the paths where there was nothing before, without what others have made. */
export const listNew = (changes: EntryChange[]): string[] =>
  changes
    .filter(({ before, after, isMoved }) => !before && after && !isMoved)
    .map(({ path }) => path);

export function compareEntries(before: EntryStates, after: EntryStates): EntryChange[] {
  const changes: EntryChange[] = [];
  const isClosed = (path: string) => before.get(path)?.isClosed ?? after.get(path)?.isClosed;
  for (const path of new Set([...before.keys(), ...after.keys()])) {
    const change = { path, before: before.get(path) ?? null, after: after.get(path) ?? null };
    if (change.before === change.after) continue;
    // It was there before the folder was opened, or belongs to a container: no undo may delete it.
    if (!change.before && [path, ...foldersAbove(path)].some(isClosed)) continue;
    // Single files of a repository inside of the project mean nothing without the others.
    const [, repository] = /^((?:.*\/)?\.git)\//.exec(path) ?? [];
    const isInsideRepository = repository && before.has(repository) && after.has(repository);
    if (!isInsideRepository && !isSameEntry(change.before, change.after)) changes.push(change);
  }
  return changes;
}

/** New rights of a folder alone are no change. */
export const isSameEntry = (a: EntryState | null, b: EntryState | null): boolean =>
  a === b || (a?.id === b?.id && (a?.mode === b?.mode || (isFolder(a) && isFolder(b))));

/** A name need not be valid UTF-8: then each odd byte becomes half a character, which no name has. */
function toPath(name: Buffer): string {
  if (isUtf8(name)) return name.toString();
  const bytes = Array.from(name, (byte) => (byte < 0x80 ? byte : 0xdc00 + byte));
  return String.fromCharCode(...bytes);
}

/** Where an entry is on the disk. */
export function locate(folder: string, path: string): string | Buffer {
  const place = `${folder}/${path}`;
  if (place.isWellFormed()) return place;
  const parts = place.split(/([\uDC80-\uDCFF])/u);
  return Buffer.concat(
    parts.map((part) =>
      part.isWellFormed() ? Buffer.from(part) : Buffer.of(part.charCodeAt(0) - 0xdc00),
    ),
  );
}
