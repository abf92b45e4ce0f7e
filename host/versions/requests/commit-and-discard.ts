import { gitContracts } from "#bridge/contracts/git.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { folderOfApp } from "#host/apps/app-records.ts";
import { ensureAppDataDirsGitignored } from "#host/apps/files/gitignore.ts";
import {
  type AppOperationRequest,
  appOperationCoordinator,
  readResourceClaim,
} from "#host/apps/operation-coordinator.ts";
import { writeBesideTurns } from "#host/apps/turn-files.ts";
import {
  assertNoConflictMarkers,
  assertNoMergeOrRebase,
  gitDiscardAll,
  gitService,
} from "#host/git/index.ts";
import { scheduleCloudSandboxSync } from "#host/runner/cloud/sync.ts";
import type { VersionPreviewCoordinator } from "../actor/coordinator.ts";

export function registerCommitAndDiscard(previews: VersionPreviewCoordinator): void {
  registerContractHandler(
    gitContracts.commitChanges,
    async (_event, { appId, message, isSafeguard }) => {
      const commitHash = await runGitChangeOperation(appId, "commit", async (path) => {
        if (!isSafeguard) await assertNoConflictMarkers(path);
        await ensureAppDataDirsGitignored(path);
        return gitService.stageAllAndCommit({ path, message, byUser: !isSafeguard });
      });
      previews.recheckInterruptedRestore(appId);
      return commitHash;
    },
  );

  registerContractHandler(gitContracts.discardChanges, async (_event, { appId }) => {
    const stillIgnored = await runGitChangeOperation(appId, "discard changes", () =>
      writeBesideTurns(appId, "discard-changes", (path) => gitDiscardAll({ path })),
    );
    scheduleCloudSandboxSync({ appId, fullSync: true });
    previews.recheckInterruptedRestore(appId);
    return { stillIgnored };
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
