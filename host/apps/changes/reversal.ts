import { randomUUID } from "node:crypto";
import { lstatSync, rmSync } from "node:fs";
import { chmod, link, lstat, lutimes, mkdir, readlink, rm, rmdir, symlink } from "node:fs/promises";
import { posix } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { mergeTexts } from "#bridge/shared/merge-texts.ts";
import { createLogger } from "#host/base/logging.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { renamePath, renamePathSync, whenReleased } from "#host/base/rename.ts";
import { isUnchanged } from "#host/base/write-whole-file.ts";
import {
  copyContent,
  keepBytes,
  keepFromRepository,
  listMissing,
  readContent,
} from "./contents.ts";
import {
  type EntryChange,
  type EntryState,
  foldersAbove,
  hasContent,
  isFile,
  isFolder,
  isSameEntry,
  keepContent,
  keepEntries,
  locate,
  statusOf,
} from "./entries.ts";

const log = createLogger("changes");

interface Step {
  path: string;
  /** What is there now, and what is to be there; null for nothing. */
  present: EntryState | null;
  target: EntryState | null;
}

/** How a project's files have to change for what a record holds to be taken back. */
export interface Reversal {
  steps: Step[];
  /** Files of which later changes in the same places would be lost. */
  overlapping: string[];
  /** Files that stay, since their former content was too large to be kept, or was cleared away. */
  lost: string[];
}

/** Whether two entries hold the same content; rights may differ. */
const isAlike = (a: EntryState | null, b: EntryState | null) =>
  a?.id === b?.id && isFolder(a) === isFolder(b);

/** The texts of these files, whatever their encoding: each byte is a letter here. Null if one has no lines. */
async function readTexts(...states: (EntryState | null | undefined)[]): Promise<string[] | null> {
  if (!states.every((state) => isFile(state ?? null))) return null;
  const contents = await Promise.all(states.map((state) => readContent(state!.id)));
  const texts = contents.flatMap((content) => content?.toString("latin1") ?? []);
  const isText = texts.length === states.length && !texts.some((text) => text.includes("\0"));
  return isText ? texts : null;
}

/** Undefined for a text that mixes them, or has none. */
function lineEndOf(text: string): string | undefined {
  const [end, ...others] = new Set(text.match(/\r?\n/g));
  return others.length === 0 ? end : undefined;
}

/**
 * Git gives a text the line ends of the project when it brings it back, as after a look at an older version. So what
 * `base` and `next` differ in is told in those that `present` has.
 */
function withLineEndsOf(present: string, base: string, next: string): [string, string] {
  const end = lineEndOf(present);
  if (end === undefined || end === lineEndOf(base)) return [base, next];
  return [base.replaceAll(/\r?\n/g, end), next.replaceAll(/\r?\n/g, end)];
}

async function haveSameLines(a: EntryState | null, b: EntryState | null): Promise<boolean> {
  const [one = "", other = ""] = (await readTexts(a, b)) ?? [];
  return one !== "" && withLineEndsOf(one, other, "")[0] === one;
}

/**
 * Changes of one entry that nobody else has come between count as one. So lines that were written and removed
 * again, as to look for a fault, touch nothing that was changed there since.
 */
function joinChanges(changes: readonly EntryChange[]): EntryChange[] {
  const joined: EntryChange[] = [];
  const last = new Map<string, EntryChange>();
  for (const change of changes) {
    const former = last.get(change.path);
    if (former && isSameEntry(former.after, change.before)) former.after = change.after;
    else {
      const copy = { ...change };
      last.set(change.path, copy);
      joined.push(copy);
    }
  }
  return joined.filter(({ before, after }) => !isSameEntry(before, after));
}

/**
 * Goes through the changes from the last to the first. What is still as a change has left it gets
 * its former state; a text that was changed since in other places keeps that.
 */
export async function planReversal(
  folder: string,
  steps: readonly EntryChange[],
): Promise<Reversal> {
  const changes = joinChanges(steps);
  const paths = [...new Set(changes.map(({ path }) => path))];
  const states = await keepEntries(folder, paths, { mustKeepAll: false });
  const present = (path: string) => states.get(path) ?? null;
  const targets = new Map(paths.map((path) => [path, present(path)]));
  const overlapping = new Set<string>();
  // A merge reads what a change has left.
  const isChangedSince = ({ path, after }: EntryChange) => !isAlike(present(path), after);
  await keepFromRepository(
    folder,
    changes.filter(isChangedSince).flatMap(({ after }) => after?.id || []),
  );
  const missing = await listMissing(changes.flatMap(({ before }) => before?.id || []));
  const lost = new Set<string>();
  for (const { path, before, after } of changes.toReversed()) {
    const current = targets.get(path) ?? null;
    const isAsLeft = isAlike(current, after);
    if (!isAsLeft && isAlike(current, before)) continue;
    if (before && missing.has(before.id)) {
      lost.add(path);
      continue;
    }
    const isUntouched = isAsLeft || (await haveSameLines(current, after));
    const merged = isUntouched ? undefined : await merge([current, after, before]);
    if (merged === null) overlapping.add(path);
    // Rights that somebody has changed since stay.
    const { mode } = (before?.mode === after?.mode && current) || before || {};
    targets.set(path, before && { ...before, mode: mode ?? before.mode, id: merged ?? before.id });
  }
  const plan = Array.from(targets, ([path, target]) => ({ path, target, present: present(path) }));
  return {
    steps: plan.filter((step) => !isSameEntry(step.present, step.target)),
    overlapping: [...overlapping],
    lost: [...lost],
  };
}

/**
 * Changes a text as another one has to change to go from `after` to `before`, and returns the name of the result. Null
 * when both sides have changed the same lines, or when there are no lines.
 */
export async function merge([current, after, before]: (EntryState | null)[]): Promise<
  string | null
> {
  const texts = await readTexts(current, after, before);
  if (!texts) return null;
  const [present, base, next] = texts as [string, string, string];
  const [from, to] = withLineEndsOf(present, base, next);
  const merged = mergeTexts(from, present, to);
  return merged === null ? null : keepBytes(Buffer.from(merged, "latin1"));
}

/** Returns the paths that it has changed, and those that another program has changed meanwhile. */
export async function carryOut(folder: string, { steps }: Pick<Reversal, "steps">) {
  const changed: string[] = [];
  const busy: string[] = [];
  const attempt = async (step: Step, change: () => Promise<unknown>) => {
    const failure = await change().then(
      (isDone) => isDone === false && "another program has changed it",
      errorMessage,
    );
    if (failure) log.warn(`${step.path} stays as it is: ${failure}`);
    (failure ? busy : changed).push(step.path);
  };
  const parentsFirst = steps.toSorted((a, b) => (a.path < b.path ? -1 : 1));
  const replace = (some: Step[]) =>
    mapConcurrently(some, 32, (step) => attempt(step, () => replaceFile(folder, step)));

  // A folder can go when it is empty, and only then a file can take its place.
  await replace(
    parentsFirst.filter(({ present, target }) => hasContent(present) && !hasContent(target)),
  );
  for (const step of parentsFirst.toReversed())
    if (isFolder(step.present)) await rmdir(locate(folder, step.path)).catch(() => {});
  for (const step of parentsFirst) {
    if (!isFolder(step.target)) continue;
    // What was closed to other users stays so, and the files have to come back into it.
    const mode = step.target!.mode | 0o700;
    await attempt(step, () => mkdir(locate(folder, step.path), { recursive: true, mode }));
  }
  await replace(parentsFirst.filter(({ target }) => hasContent(target)));
  return { changed, busy };
}

/**
 * What another program has saved a moment ago stays. The file is there until the other one takes its place:
 * after a kill in between it would be missing. Returns whether the change was made.
 */
async function replaceFile(folder: string, { path, present, target }: Step): Promise<boolean> {
  for (const above of foldersAbove(path))
    if (statusOf(folder, above)?.isSymbolicLink())
      throw new Error("a folder above it is a link by now");
  const place = locate(folder, path);
  const next = locate(folder, posix.join(posix.dirname(path), `.${randomUUID()}.tmp`));
  try {
    if (hasContent(target)) {
      await mkdir(locate(folder, posix.dirname(path)), { recursive: true });
      await writeKept(next, target);
      // People find their photos and letters by these dates. What takes the place of other contents is new to builds.
      if (!hasContent(present) && target.savedAt !== undefined)
        await lutimes(next, new Date(), new Date(target.savedAt));
    }
    if (!hasContent(present)) return await putInFreePlace(next, place);
    const read = await lstat(place);
    if ((await keepContent(place, read)) !== present.id) return false;
    return await whenReleased(() => {
      // Nothing may come between these steps.
      if (!isUnchanged(lstatSync(place), read)) return false;
      if (hasContent(target)) renamePathSync(next, place, { patienceMs: 0 });
      else rmSync(place);
      return true;
    });
  } finally {
    await rm(next, { force: true });
  }
}

/** Writes what was kept of a file or link to a free place. */
export async function writeKept(file: string | Buffer, state: EntryState): Promise<void> {
  if (isFile(state)) {
    await copyContent(state.id, file);
    await chmod(file, state.mode & 0o7777);
  } else await symlink((await readContent(state.id))!, file);
}

/** Returns false when something is there by now. */
async function putInFreePlace(file: string | Buffer, place: string | Buffer): Promise<boolean> {
  try {
    if ((await lstat(file)).isSymbolicLink()) await symlink(await readlink(file, "buffer"), place);
    else await link(file, place);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    // This disk has no hard links.
    await renamePath(file, place);
  }
  return true;
}
