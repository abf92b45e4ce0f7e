import { gitContracts } from "#bridge/contracts/git.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { folderOfApp } from "#host/apps/app-records.ts";
import { ensureAppDataDirsGitignored } from "#host/apps/files/gitignore.ts";
import {
  type AppOperationRequest,
  appOperationCoordinator,
  readResourceClaim,
} from "#host/apps/operation-coordinator.ts";
import { keepFilesOf } from "#host/apps/changes/kept-files.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import {
  assertNoConflictMarkers,
  assertNoMergeOrRebase,
  gitPutBack,
  gitService,
  readFileState,
} from "#host/git/index.ts";
import { scheduleCloudSandboxSync } from "#host/runner/cloud/sync.ts";

export function registerCommitAndDiscard(): void {
  registerContractHandler(gitContracts.commitChanges, (_event, { appId, message, isSafeguard }) =>
    runGitChangeOperation(appId, "commit", async (path) => {
      if (!isSafeguard) await assertNoConflictMarkers(path);
      await ensureAppDataDirsGitignored(path);
      return gitService.stageAllAndCommit({ path, message, byUser: !isSafeguard });
    }),
  );

  registerContractHandler(gitContracts.discardChanges, async (_event, { appId, files: shown }) => {
    const result = await runGitChangeOperation(appId, "discard changes", () =>
      writeInFolder(appId, "discard-changes", async (path) => {
        const states = await mapConcurrently(shown, 32, (file) => readFileState(path, file.path));
        const isAsShown = shown.map(({ state }, index) => state === states[index]);
        const files = shown.filter((_, index) => isAsShown[index]);
        const kept = keepFilesOf(path);
        const stillIgnored = await gitPutBack({
          path,
          files: files.flatMap(({ path: file, oldPath }) => (oldPath ? [file, oldPath] : [file])),
          keepFiles: kept.keepFiles,
        });
        const changedSince = shown.filter((_, index) => !isAsShown[index]).map((file) => file.path);
        return { keptIn: kept.place(), changedSince, stillIgnored };
      }),
    );
    scheduleCloudSandboxSync({ appId, fullSync: true });
    return result;
  });
}

function runGitChangeOperation<T>(
  appId: number,
  action: string,
  work: (path: string) => Promise<T>,
): Promise<T> {
  const request: AppOperationRequest = {
    appId,
    operation: `git:${action}`,
    resources: [readResourceClaim("app-path"), "repository", "files"],
    refuseWhenRecording: action,
  };
  return appOperationCoordinator.run(request, () => {
    const path = folderOfApp(appId);
    assertNoMergeOrRebase({ path }, action);
    return work(path);
  });
}
