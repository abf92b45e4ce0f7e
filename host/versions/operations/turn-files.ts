// The files of a turn that is undone or redone.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { conflictError } from "#bridge/shared/errors.ts";
import { nameSome } from "#bridge/shared/name-some.ts";
import { hasVersions } from "#host/apps/app-records.ts";
import { changesBetween } from "#host/apps/changes/commits.ts";
import { keepFromRepository, listMissing, locateContent } from "#host/apps/changes/contents.ts";
import { type EntryChange, isFile, isSameEntry, keepEntries } from "#host/apps/changes/entries.ts";
import { replaceFiles } from "#host/apps/changes/kept-files.ts";
import { readFoundFiles, readRecord, recordChange } from "#host/apps/changes/record.ts";
import { carryOut, planReversal, type Reversal } from "#host/apps/changes/reversal.ts";
import { missesEntries } from "#host/apps/changes/missing-entries.ts";
import { isStoredByServer, keepStore } from "#host/apps/files/server-store.ts";
import { listRespelled } from "#host/base/spelling.ts";
import type { MessageRow } from "#host/core/database/index.ts";
import { isIgnoreFile } from "#host/git/ignored-files.ts";
import { gitListCommitted } from "#host/git/contents.ts";
import { withoutFormerLogs } from "#host/git/database-logs.ts";
import { keepingIgnored, selectIgnored } from "#host/git/keep-ignored.ts";
import { gitReopenConflicts } from "#host/git/conflict-markers.ts";
import { gitListBranchesWith } from "#host/git/branches.ts";
import { gitCurrentBranch, gitParentCommit, gitResolveRef } from "#host/git/refs.ts";
import { gitCloseMerge, gitReopenMerge } from "#host/git/reopened-merges.ts";
import { assertCanReplace, listOfOtherUsers } from "#host/git/replaceable.ts";
import { gitRevertCommit, gitUnstageMissing, gitUnstagePaths } from "#host/git/revert-commit.ts";
import { gitListStaged } from "#host/git/staged.ts";
import { listUncommittedPaths } from "#host/git/uncommitted.ts";
import { gitIsBackAt, gitIsClean } from "#host/git/working-tree.ts";
import { describeStaying } from "./records.ts";
import { recordOf, type UndoneTurn } from "./undone-turns.ts";

/** What is to be taken back. */
interface Undoable {
  changes: EntryChange[];
  /** The commit that holds them, if they were committed. */
  commit: string | null;
  /** The version upon which they were made. */
  source?: string | null;
  /** Files that a command has changed by a pull, a merge or a checkout: their commits stay, too. */
  moved?: string[];
  /** Changes in a folder that the project has had before. */
  elsewhere?: EntryChange[];
}

/** Returns null when it is not known what the answer has changed. */
export async function findChangesOfAnswer(
  path: string,
  answer: MessageRow,
): Promise<Undoable | null> {
  // A prompt whose turn ended before there was an answer, as by a kill.
  if (answer.role === "user") return { changes: [], commit: null };
  const { commitHash: commit, sourceCommitHash: source } = answer;
  const changes = await readRecord(recordOf(answer));
  if (changes) {
    const own = listOwn(changes);
    if (own.length > 0) own.push(...(await findStored(path, answer, changes)));
    const files = new Set(own.map((change) => change.path));
    const first = new Map(changes.toReversed().map(({ path: file, before }) => [file, before]));
    const last = new Map(changes.map(({ path: file, after }) => [file, after]));
    const moved = [...first].flatMap(([file, before]) =>
      files.has(file) || isSameEntry(before, last.get(file) ?? null) ? [] : file,
    );
    return { changes: own, commit, source, moved: moved.toReversed() };
  }
  // An answer of long ago.
  const parent = commit && (await gitParentCommit({ path, commitHash: commit }));
  if (parent) return { changes: await changesBetween(path, parent, commit), commit, source };
  const isUnchanged = source === (await gitResolveRef({ path })) && (await gitIsClean({ path }));
  return isUnchanged ? { changes: [], commit } : null;
}

/**
 * What the app's server had stored, where entries of that are missing now. The answer's code may have done that, as by a
 * new table in the place of a full one, or whoever uses the app: nobody knows, so an undo asks.
 */
async function findStored(
  path: string,
  answer: MessageRow,
  known: EntryChange[] = [],
): Promise<EntryChange[]> {
  const { sourceCommitHash: commit } = answer;
  const committed = commit ? await gitListCommitted({ path, commit }) : new Map<string, string>();
  const found = await readFoundFiles(recordOf(answer));
  const before = new Map([
    ...committed,
    ...found.map(([file, state]) => [file, state?.id ?? ""] as const),
  ]);
  for (const { path: file } of known) before.delete(file);
  // What was too large to be kept can't come back.
  const isKept = (id: string) => /^\w+$/.test(id);
  const files = [...before].flatMap(([file, id]) =>
    isStoredByServer(file) && isKept(id) ? file : [],
  );
  const present = await keepEntries(path, files, { mustKeepAll: false });
  const changes = files.flatMap((file): EntryChange | [] => {
    const after = present.get(file) ?? null;
    const id = before.get(file)!;
    if (after?.id === id || (after && !isFile(after))) return [];
    return { path: file, before: { mode: 0o100644, ...after, id }, after, isDoubtful: true };
  });
  const ids = changes.flatMap(({ before: former, after }) => [former!.id, after?.id ?? []].flat());
  await keepFromRepository(path, ids);
  const unkept = await listMissing(ids);
  return changes.filter(({ path: file, before: former, after }) => {
    if (unkept.has(former!.id) || (after && unkept.has(after.id))) return false;
    return !after || missesEntries(file, locateContent(former!.id), locateContent(after.id));
  });
}

/** No version holds what the app's server stores, so it does not come back with the code from before these messages. */
export async function describeLostStore(
  path: string,
  laterMessages: MessageRow[],
  wayBack: string,
): Promise<string | null> {
  const answer = laterMessages.find(({ role }) => role === "assistant");
  const files = answer ? (await findStored(path, answer)).map((change) => change.path) : [];
  return files.length > 0
    ? `Entries that the app had at that time are missing in ${nameSome(files)}. ${wayBack}`
    : null;
}

/** Without what came with commits of others, and without what was done to their conflicts. */
function listOwn(changes: EntryChange[]): EntryChange[] {
  /** By file, what it held before its conflict: it holds that again once the merge is aborted. */
  const merged = new Map<string, string | undefined>();
  /** What the answer has taken out of the project may be back in another place: an undo needs no second copy. */
  const takenOut = new Set<string>();
  const own = changes.filter(({ path, before, after, isMoved, isConflict }) => {
    if (isMoved && !before && after && takenOut.has(after.id)) return true;
    if (!isMoved && isFile(before) && !after) takenOut.add(before!.id);
    const isMerged = merged.has(path);
    if (isConflict && !isMerged) merged.set(path, before?.id);
    else if (!isConflict && isMerged && merged.get(path) === after?.id) merged.delete(path);
    return !isMoved && !isConflict && !isMerged;
  });
  return own.filter(({ path }) => !merged.has(path));
}

export async function findChangesOfUndo(path: string, undone: UndoneTurn): Promise<Undoable> {
  const { record, filesBefore, filesAfter, revertCommit } = undone;
  const changes =
    filesBefore && filesAfter
      ? await changesBetween(path, filesBefore, filesAfter)
      : record && (await readRecord(record));
  return { changes: changes || [], commit: revertCommit };
}

/**
 * Of a chat project, whose files stay where they are when the user chooses another folder for it: there, a file of the
 * same name is not the answer's. If the former folder is gone, it was moved.
 */
export function separateElsewhere(path: string, undoable: Undoable): Undoable {
  const isElsewhere = ({ folder = path }: EntryChange) => folder !== path && existsSync(folder);
  const { changes } = undoable;
  return {
    ...undoable,
    changes: changes.filter((change) => !isElsewhere(change)),
    elsewhere: changes.filter(isElsewhere),
  };
}

/**
 * Leaves the files that are as an earlier version has them which the user has restored since: the answer's changes
 * are gone, and what was there before them may not fit the other files.
 */
async function planTakingBack(path: string, { changes, source }: Undoable) {
  const reversal = await planReversal(path, changes);
  const files = reversal.steps.map((step) => step.path);
  if (!source || files.length === 0 || !(await gitIsBackAt({ path, commit: source })))
    return { ...reversal, restored: [] };
  const later = new Set([
    ...(await listUncommittedPaths({ path })),
    ...(await selectIgnored(path, files)),
  ]);
  const restored = files.filter((file) => !later.has(file));
  const others = changes.filter((change) => !restored.includes(change.path));
  return { ...(await planReversal(path, others)), restored };
}

/** What `takeBackFiles` would replace. */
export async function findReplacedFiles(path: string, undoable: Undoable) {
  const { overlapping, restored } = await planTakingBack(path, undoable);
  const doubtful = listDoubtful(path, undoable.changes);
  return {
    files: overlapping.filter((file) => !doubtful.includes(file)),
    doubtful: doubtful.filter((file) => !restored.includes(file)),
  };
}

/** Files that may hold the user's work. */
function listDoubtful(path: string, changes: EntryChange[]): string[] {
  const mayBeOfUser = ({ path: file, after, isDoubtful }: EntryChange) =>
    isDoubtful && (!after || existsSync(join(path, file)));
  return [...new Set(changes.filter(mayBeOfUser).map((change) => change.path))].toSorted();
}

/** What the answer has changed in other lines of these files is taken back. Where both touch, the file stays. */
async function leaveDoubtful(path: string, changes: EntryChange[]): Promise<EntryChange[]> {
  const doubtful = new Set(listDoubtful(path, changes));
  const others = changes.filter((change) => !change.isDoubtful || !doubtful.has(change.path));
  const own = others.filter((change) => doubtful.has(change.path));
  const { overlapping } = await planReversal(path, own);
  return others.filter((change) => !overlapping.includes(change.path));
}

export interface FileChoices {
  /** Also replaces what has been changed in the same places since. */
  overwrite: boolean;
  /** Leaves what somebody else may have saved during a command. */
  leavesDoubtful?: boolean | undefined;
}

/** With `record`, what it changes is kept under that name. */
export async function takeBackFiles(
  path: string,
  { appId, overwrite, leavesDoubtful }: FileChoices & { appId: number },
  { changes, commit, source, moved = [], elsewhere = [] }: Undoable,
  record?: string,
) {
  const chosen = leavesDoubtful ? await leaveDoubtful(path, changes) : changes;
  const reversal = await planTakingBack(path, { changes: chosen, commit, source });
  const { steps, overlapping, lost, restored } = reversal;
  const doubtful = listDoubtful(path, changes).filter((file) => !restored.includes(file));
  const replaced = [...new Set([...overlapping, ...(leavesDoubtful ? [] : doubtful)])];
  if (replaced.length > 0 && !overwrite) {
    const message = `These files were changed a moment ago: ${replaced.join(", ")}. Please try again.`;
    throw conflictError(message);
  }
  const places = steps.map((step) => step.path);
  const isVersioned = hasVersions(appId, path);
  /** Returns what it has changed. What another program has saved meanwhile is added to `others`. */
  const carry = async (plan: Pick<Reversal, "steps">, others: string[]) => {
    const files = plan.steps.map((step) => step.path);
    let changed: string[] = [];
    const work = async () => {
      const end = await withoutFormerLogs(path, () => carryOut(path, plan), files);
      others.push(...end.busy);
      changed = end.changed;
    };
    const begin = async () => {
      await (isVersioned && files.some(isIgnoreFile) ? keepingIgnored(path, work) : work());
    };
    await (record ? recordChange({ folder: path, record, others }, files, begin) : begin());
    return changed;
  };
  let busy: string[] = [];
  // A workbook that is open elsewhere would keep what the answer did, and no other undo would come for it.
  const ofOtherUsers = new Set(await listOfOtherUsers(path, places));
  await assertCanReplace(
    path,
    places.filter((file) => !ofOtherUsers.has(file)),
  );
  const describeStore = await keepStore(path);
  const uncommitted = new Set(isVersioned && commit ? await listUncommittedPaths({ path }) : []);
  // Whoever stages what he approves of, and undoes the next answer, commits the former later. Only what
  // is staged of the undone answer goes with it.
  const except = changes.map(({ path: file, after }) => ({ path: file, blob: after?.id }));
  const staged = isVersioned
    ? await gitListStaged({ path, except: record ? except : undefined })
    : new Set<string>();
  const { result, warning } = await replaceFiles(path, async ({ keepFiles, forget }) => {
    await keepFiles(replaced);
    const files = await carry(reversal, busy);
    if (busy.length > 0) {
      // Who has saved such a file once has his text merged, as if he had saved it before.
      const left = chosen.filter((change) => busy.includes(change.path));
      const { steps: again, overlapping: touched } = await planReversal(path, left);
      busy = [...touched];
      const isFree = (step: { path: string }) => !touched.includes(step.path);
      files.push(...(await carry({ steps: again.filter(isFree) }, busy)));
    }
    forget(busy);
    const takenBack = files.filter((file) => !uncommitted.has(file));
    // The version that a redo brings back may hold drafts of the user, who has thrown them away since.
    const own = record ? undefined : new Set(changes.map((change) => change.path));
    const reverted =
      isVersioned && commit && restored.length === 0
        ? await gitRevertCommit({ path, commit, takenBack, own })
        : null;
    if (isVersioned) {
      const respelled = listRespelled(files);
      const isToUnstage = (file: string) => !staged.has(file) || respelled.includes(file);
      const changed = new Set(files);
      // The version may also have held drafts of the user, which he stages in parts.
      const committed = (reverted?.files ?? []).filter(
        (file) => changed.has(file) || isToUnstage(file),
      );
      const toUnstage = [...committed, ...files.filter(isToUnstage)];
      await gitUnstagePaths({ path, files: [...new Set(toUnstage)] });
      await gitUnstageMissing({ path, files });
      if (!record && commit) await gitCloseMerge({ path, merge: commit });
    }
    const reopened =
      isVersioned && record && source ? await gitReopenMerge({ path, source, files }) : null;
    if (isVersioned && !reopened) await gitReopenConflicts(path, files);
    return { files, revertCommit: reverted?.commit ?? reopened };
  });
  const { files, revertCommit } = result;
  const notes = [
    warning,
    isVersioned && commit ? await describeOtherBranch(path, commit, record !== undefined) : null,
    describeStaying("too large to be kept, or kept too long ago", lost),
    describeStaying("saved by another program meanwhile, or another user's", busy),
    describeStaying("you have restored another version since", restored),
    describeStaying("they came from another folder or branch, or with commits of others", moved),
    describeStaying(`they are in ${elsewhere[0]?.folder}`, [
      ...new Set(elsewhere.map((change) => change.path)),
    ]),
    await describeStore(),
  ];
  return { files, busy, notes, revertCommit };
}

/** The files that are here say nothing of the branch on which the answer was given, or undone. */
async function describeOtherBranch(
  path: string,
  commit: string,
  isUndo: boolean,
): Promise<string | null> {
  const branches = await gitListBranchesWith({ path, commit });
  const current = await gitCurrentBranch({ path });
  if (branches.length === 0 || branches.includes(current ?? "")) return null;
  return `This answer ${isUndo ? "stays" : "is still undone"} on the branch ${branches[0]}.`;
}
