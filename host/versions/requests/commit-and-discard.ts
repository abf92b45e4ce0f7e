import { gitContracts } from "#bridge/contracts/git.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import type { ContractInput } from "#bridge/shared/contract.ts";
import { conflictError } from "#bridge/shared/errors.ts";
import { ensureAppDataDirsGitignored } from "#host/apps/files/gitignore.ts";
import { type KeptFiles, replaceFiles } from "#host/apps/changes/kept-files.ts";
import { type FolderOperation, workInFolder, writeInFolder } from "#host/apps/work-in-folder.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { assertNoConflictMarkers } from "#host/git/conflict-markers.ts";
import {
  assertNoMergeOrRebase,
  gitConflictedFiles,
  gitMergeAbort,
  gitRebaseAbort,
  gitRebaseContinue,
  isMergeInProgress,
  isMergeOrRebaseInProgress,
  isRebaseInProgress,
} from "#host/git/merges.ts";
import { gitPutBack } from "#host/git/put-back.ts";
import { gitStageOnly } from "#host/git/stage-paths.ts";
import { readFileState } from "#host/git/uncommitted.ts";
import { gitCommit, gitIsPathClean, gitStageAll } from "#host/git/working-tree.ts";
import { installMissingPackages } from "#host/runner/app-run/missing-packages.ts";
import { scheduleCloudSandboxSync } from "#host/runner/cloud/sync.ts";

const ignoreFile = ".gitignore";

export function registerCommitAndDiscard(): void {
  registerContractHandler(gitContracts.commitChanges, (_event, request) =>
    runGitChangeOperation(request.appId, "commit", async (path) => {
      const { message, isSafeguard, filesToStage } = request;
      if (isSafeguard) assertNoMergeOrRebase({ path }, "commit");
      else await assertNoConflictMarkers(path);
      const ours = (await gitIsPathClean({ path, filepath: ignoreFile })) ? [ignoreFile] : [];
      await ensureAppDataDirsGitignored(path);
      // A merge is committed as a whole.
      if (filesToStage === undefined || isMergeOrRebaseInProgress({ path }))
        await gitStageAll({ path });
      else await gitStageOnly({ path, filepaths: [...filesToStage, ...ours] });
      const commitHash = await gitCommit({ path, message, byUser: !isSafeguard });
      await finishRebase(path);
      return commitHash;
    }),
  );

  registerContractHandler(gitContracts.discardChanges, async (_event, { appId, files: shown }) => {
    const { result } = await runGitChangeOperation(appId, "discard changes", () =>
      writeInFolder(appId, "discard-changes", (path) =>
        replaceFiles(path, (kept) => discard(path, shown, kept)),
      ),
    );
    scheduleCloudSandboxSync({ appId, fullSync: true });
    void installMissingPackages(appId);
    return result;
  });
}

async function discard(
  path: string,
  shown: ContractInput<typeof gitContracts.discardChanges>["files"],
  { keepFiles, place }: KeptFiles,
) {
  if (isMergeOrRebaseInProgress({ path })) {
    const abort = isMergeInProgress({ path }) ? gitMergeAbort : gitRebaseAbort;
    await abort({ path, keepFiles });
    return { keptIn: place(), changedSince: [], stillIgnored: [] };
  }
  const states = await mapConcurrently(shown, 32, (file) => readFileState(path, file.path));
  const isAsShown = shown.map(({ state }, index) => state === states[index]);
  const files = shown.filter((_, index) => isAsShown[index]);
  const stillIgnored = await gitPutBack({
    path,
    files: files.flatMap(({ path: file, oldPath }) => (oldPath ? [file, oldPath] : [file])),
    keepFiles,
  });
  const changedSince = shown.filter((_, index) => !isAsShown[index]).map((file) => file.path);
  return { keptIn: place(), changedSince, stillIgnored };
}

/** It may stop at each of its commits, where there may be nothing to commit. */
async function finishRebase(path: string): Promise<void> {
  try {
    while (isRebaseInProgress({ path })) await gitRebaseContinue({ path });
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
