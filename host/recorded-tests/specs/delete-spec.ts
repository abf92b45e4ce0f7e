/*
 * Deletes one spec file of an app and reports whether the deletion was committed. The path is
 * checked before any work is queued; the rest runs inside `changeTestFiles`, where git removes a
 * tracked file and an untracked one is taken from the disk. The cloud sandbox is told last, once
 * the file is gone.
 */
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { loadApp } from "#host/apps/app-records.ts";
import { locateEntry, removeProjectEntry } from "#host/base/project-folder.ts";
import { findEntry } from "#host/base/safe-paths.ts";
import { gitService } from "#host/git/git-service.ts";
import { scheduleCloudSandboxSync } from "#host/runner/cloud/sync.ts";
import { invalidTestFile, normalizeSpecPath } from "./paths.ts";
import { changeTestFiles } from "./test-files.ts";

/** A tracked spec is deleted in a commit of its own, so that it can be restored. */
export async function deleteSpec(appId: number, testFile: string) {
  loadApp(appId);
  const file = normalizeSpecPath(testFile);
  if (!file) throw new VelkrinStudioError(invalidTestFile(testFile), ErrorKind.Validation);

  const request = { appId, operation: "delete-app-test", refuseWhenRecording: "delete a test" };
  return changeTestFiles(request, async (appPath) => {
    // A spec that is a symbolic link is located as the link, not as the file it points to.
    const { fullPath } = await locateEntry(appPath, file, { followFinalSymlink: false });
    if (!(await findEntry(fullPath)))
      throw new VelkrinStudioError(`Test file not found: ${file}`, ErrorKind.NotFound);
    const { commitHash, uncommittedReason } = await gitService.removeFileAndCommit({
      path: appPath,
      filepath: file,
      message: `delete test ${file}`,
    });
    // Git has no version of an untracked file to remove, so there is no commit and no way to
    // restore it from one.
    if (uncommittedReason === "untracked") await removeProjectEntry(appPath, file);
    scheduleCloudSandboxSync({ appId, deletedPaths: [file] });
    return { file, committed: commitHash !== null, uncommittedReason };
  });
}
