import { readGit } from "#host/git/run.ts";
import { gitStagePaths } from "#host/git/stage-paths.ts";
import { gitCommit } from "#host/git/working-tree.ts";
import { appOperationCoordinator } from "./operation-coordinator.ts";

/**
 * Commits these files and folders alone; what the user has staged stays staged. A project may keep some of them
 * from git, such as its lock file, or have none.
 */
export async function commitFiles(path: string, paths: string[], message: string): Promise<void> {
  // Without any, git would list all that the user has staged.
  if (paths.length === 0) return;
  await appOperationCoordinator.claimFiles(async () => {
    await gitStagePaths({ path, filepaths: paths });
    const args = [
      "diff",
      "--cached",
      "--name-only",
      "--no-renames",
      "--relative",
      "-z",
      "--",
      ...paths,
    ];
    const staged = (await readGit(args, path, "Failed to list staged files")).split("\0");
    const changed = staged.filter(Boolean);
    if (changed.length > 0) await gitCommit({ path, message, paths: changed });
  });
}
