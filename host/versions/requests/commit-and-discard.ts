import { gitContracts } from "#bridge/contracts/git.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import type { ContractInput } from "#bridge/shared/contract.ts";
import { conflictError } from "#bridge/shared/errors.ts";
import { loadApp } from "#host/apps/app-records.ts";
import { type KeptFiles, replaceFiles } from "#host/apps/changes/kept-files.ts";
import { keepStore } from "#host/apps/files/server-store.ts";
import { type FolderOperation, workInFolder, writeInFolder } from "#host/apps/work-in-folder.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { markDatabaseAfterCommit, markDatabaseBeforeChange } from "#host/cloud/neon/timestamps.ts";
import { assertNoConflicts } from "#host/git/conflict-markers.ts";
import {
  assertNoMergeOrRebase,
  gitConflictedFiles,
  gitForgetEmptyPick,
  gitMergeAbort,
  gitPutBackSetAside,
  gitRebaseAbort,
  gitRebaseContinue,
  isMergeInProgress,
  isMergeOrRebaseInProgress,
  isPickInProgress,
  isRebaseInProgress,
  isRebasePausedByUser,
  readRebasedAuthor,
  readSetAside,
} from "#host/git/merges.ts";
import { gitPutBack } from "#host/git/put-back.ts";
import { gitCurrentBranch, gitResolveRef } from "#host/git/refs.ts";
import { listOfOtherUsers } from "#host/git/replaceable.ts";
import { stagedOnlyForCommit, withOnlyStaged } from "#host/git/stage-paths.ts";
import { listUncommittedFiles, readFileState } from "#host/git/uncommitted.ts";
import { gitCommit, gitHasStagedChanges, gitStageAll } from "#host/git/working-tree.ts";
import { tellRunningApp } from "#host/runner/servers/tell-running-app.ts";
import { announceCodeReturn } from "../actor/presenter.ts";
import { afterVersion } from "../operations/data-return.ts";

export function registerCommitAndDiscard(): void {
  registerContractHandler(gitContracts.commitChanges, async (_event, request) => {
    const commit = await runGitChangeOperation(request.appId, "commit", async (path) => {
      const { message, isSafeguard, filesToStage } = request;
      if (isSafeguard) assertNoMergeOrRebase({ path }, "commit");
      await assertNoConflicts(path);
      await gitForgetEmptyPick({ path });
      const hasStopped = await isStoppedByConflict(path);
      const isRebased = hasStopped && isRebaseInProgress({ path });
      const author = isRebased ? await readRebasedAuthor({ path }) : [];
      const save = () => gitCommit({ path, message, byUser: !isSafeguard, author });
      if (filesToStage !== undefined && !filesToStage.some(isUnnamed) && !hasStopped)
        return withOnlyStaged({ path, filepaths: filesToStage }, async () =>
          // A new file that was staged and deleted since leaves nothing to commit.
          (await gitHasStagedChanges({ path })) ? save() : gitResolveRef({ path }),
        );
      // A merge is committed as a whole.
      const commitHash = await stagedOnlyForCommit(path, async () => {
        await gitStageAll({ path });
        // He may have committed in a terminal while he was asked what becomes of his work.
        const isKept = isSafeguard && !(await gitHasStagedChanges({ path }));
        return isKept ? gitResolveRef({ path }) : save();
      });
      if (hasStopped) await goOnWithRebase(path);
      return commitHash;
    });
    const marked = markDatabaseAfterCommit(loadApp(request.appId), commit);
    // The user is on his way to an older version, perhaps to the one that is marked.
    if (request.isSafeguard) await marked;
    return commit;
  });

  registerContractHandler(gitContracts.discardChanges, async (_event, { appId, files: shown }) => {
    const {
      result: { codeReturn, ...result },
    } = await runGitChangeOperation(appId, "discard changes", () =>
      writeInFolder(appId, "discard-changes", (path) =>
        replaceFiles(path, (kept) => discard(path, shown, kept)),
      ),
    );
    // The data stay, and belong to the version again once all its files are back.
    void markDatabaseBeforeChange(loadApp(appId));
    tellRunningApp({ appId, fullSync: true });
    announceCodeReturn(appId, codeReturn);
    return result;
  });
}

/** Git finds a file whose name is in an old encoding, but not by what is shown of that. */
const isUnnamed = (file: string) => file.includes("\uFFFD");

async function discard(
  path: string,
  shown: ContractInput<typeof gitContracts.discardChanges>["files"],
  { keepFiles, place }: KeptFiles,
) {
  const at = Date.now();
  const states = await mapConcurrently(shown, 32, (file) => readFileState(path, file.path));
  const paths = shown.map((file) => file.path);
  const ofOtherUsers = new Set(await listOfOtherUsers(path, paths));
  let files = shown.filter(
    (file, index) =>
      file.state === states[index] && !ofOtherUsers.has(file.path) && !isUnnamed(file.path),
  );
  const notDiscarded = shown.filter((file) => !files.includes(file)).map((file) => file.path);
  let branch: string | null = null;
  const setAside = await readSetAside({ path });
  const isPick = isPickInProgress({ path });
  if (isPick || (await isStoppedByConflict(path))) {
    if (isPick || isMergeInProgress({ path })) await gitMergeAbort({ path, keepFiles });
    else branch = await gitRebaseAbort({ path, keepFiles });
    // What was changed beside it is left. Git has also put edits back that it had set aside before, and nobody was shown.
    const left = new Map((await listUncommittedFiles({ path })).map((file) => [file.path, file]));
    files = files.filter((file) => left.get(file.path)?.state === file.state);
  }
  const describeStore = await keepStore(path);
  const stillIgnored = await gitPutBack({
    path,
    files: files.flatMap(({ path: file, oldPath }) => (oldPath ? [file, oldPath] : [file])),
    keepFiles,
  });
  // They could not come back as long as these files were in their place.
  await gitPutBackSetAside({ path, setAside });
  const isBack = notDiscarded.length < shown.length && (await gitCurrentBranch({ path })) !== null;
  const since = isBack && (await afterVersion(path, "HEAD"));
  const codeReturn = since ? { since, isRedo: false, at } : null;
  const storeNote = await describeStore();
  return { keptIn: place(), branch, notDiscarded, stillIgnored, storeNote, codeReturn };
}

/** A rebase that its user has paused himself is his to continue: there a commit or a discard is only that. */
const isStoppedByConflict = async (path: string) =>
  isMergeOrRebaseInProgress({ path }) && !(await isRebasePausedByUser({ path }));

/** Up to the next conflict, or to where its user wanted it to stop. */
async function goOnWithRebase(path: string): Promise<void> {
  try {
    if (isRebaseInProgress({ path })) await gitRebaseContinue({ path });
  } catch (error) {
    const files = await gitConflictedFiles({ path });
    if (files.length === 0) throw error;
    const message = `The rebase goes on with conflicts in ${files.join(", ")}. Resolve them, then commit again.`;
    throw conflictError(message, error);
  }
}

/**
 * GitHub's panel leads out of an unfinished merge or rebase. An app without it has only this: a commit
 * finishes it, and a discard takes it back.
 */
function runGitChangeOperation<T>(
  appId: number,
  action: string,
  work: (path: string) => Promise<T>,
): Promise<T> {
  const request: FolderOperation = {
    operation: `git:${action}`,
    resources: ["repository", "files"],
    refuseWhenRecording: action,
  };
  return workInFolder(appId, request, (path, app) => {
    if (app.githubRepo) assertNoMergeOrRebase({ path }, action);
    return work(path);
  });
}
