/*
 * Applies text changes to files of one app, then has the cloud sandbox synced and commits what it
 * may. Each change is a function from the old text to the new, and returning the text as it was
 * means that nothing is to be done. A failed read or write throws with the path in its message,
 * whereas a failed commit is only logged.
 */
import { join } from "node:path";
import { errorMessage, externalError } from "#bridge/shared/errors.ts";
import { appOperationCoordinator } from "#host/apps/operation-coordinator.ts";
import { createLogger } from "#host/base/logging.ts";
import { readProjectText, writeProjectFile } from "#host/base/project-folder.ts";
import { gitCommit, gitIsPathClean, gitStageFile } from "#host/git/working-tree.ts";
import { scheduleCloudSandboxSync } from "#host/runner/cloud/sync.ts";

const logger = createLogger("supabase_files");

/** Gets what the file holds at that moment. */
export type TextChange = (text: string) => string;

/**
 * Changes files of an app, by their paths in it, and returns whether any was to be changed. Commits those
 * that had no other changes, which the commit would sweep in.
 */
export async function changeFiles(
  appPath: string,
  changes: readonly (readonly [filepath: string, change: TextChange])[],
  message: string,
): Promise<boolean> {
  return appOperationCoordinator.claimFiles(async () => {
    const changedPaths: string[] = [];
    const committed: string[] = [];
    for (const [filepath, change] of changes) {
      const fail = (verb: string) => (error: unknown) => {
        throw externalError(
          `Couldn't ${verb} ${join(appPath, filepath)}, which names the app's Supabase project: ${errorMessage(error)}`,
        );
      };
      // A read that yields no text counts as an empty file, so the change is still asked.
      const text = (await readProjectText(appPath, filepath).catch(fail("read"))) ?? "";
      const changed = change(text);
      if (changed === text) continue;
      // Has to be asked before the write, which would itself make the path unclean. If git cannot
      // tell, the file is changed all the same but left out of the commit.
      if (await gitIsPathClean({ path: appPath, filepath }).catch(() => false))
        committed.push(filepath);
      await writeProjectFile(appPath, filepath, changed).catch(fail("update"));
      changedPaths.push(filepath);
    }
    if (changedPaths.length > 0) scheduleCloudSandboxSync({ appPath, changedPaths });
    if (committed.length > 0) await commitFiles(appPath, committed, message);
    return changedPaths.length > 0;
  });
}

/**
 * Never throws: the files are already written by then, so the caller still learns that they
 * changed.
 */
async function commitFiles(path: string, paths: string[], message: string): Promise<void> {
  try {
    for (const filepath of paths) await gitStageFile({ path, filepath });
    await gitCommit({ path, message, paths });
  } catch (error) {
    logger.warn(`Changed ${paths.join(", ")} of ${path} but could not commit that:`, error);
  }
}
