/*
 * Answers which commit an app is on and renames its branches. A rename first leaves any preview,
 * then claims the repository through workInFolder, and only then checks the names and calls Git.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { errorMessage, notFoundError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { gitListLocalBranches, gitRenameBranch } from "#host/git/branches.ts";
import { gitResolveRef } from "#host/git/refs.ts";
import { folderOfApp } from "../app-records.ts";
import type { AppServices } from "../services.ts";
import { type FolderOperation, workInFolder } from "../work-in-folder.ts";

const log = createLogger("app_handlers");

export function registerBranches({ returnToBranch }: AppServices): void {
  registerContractHandler(appContracts.getCurrentCommitHash, async (_event, { appId }) => {
    const path = folderOfApp(appId);
    // Without a commit to resolve, the answer is null and not an error. An error from folderOfApp
    // still reaches the caller, since it is thrown before this catch.
    return { commitHash: await gitResolveRef({ path }).catch(() => null) };
  });

  registerContractHandler(appContracts.renameBranch, async (_event, input) => {
    const { appId, oldBranchName: from, newBranchName: to } = input;
    const request: FolderOperation = {
      operation: "rename-branch",
      resources: ["repository"],
      refuseWhenRecording: "rename this branch",
    };
    // A preview would look for the branch by its old name.
    await returnToBranch(appId);
    // The names are checked inside this claim, so other work that claims the repository can't
    // change the branches between check and rename.
    return workInFolder(appId, request, async (path) => {
      try {
        await renameBranch(path, from, to);
        log.info(`Branch renamed from '${from}' to '${to}' for app ${appId}`);
      } catch (error) {
        log.error(`Failed to rename branch for app ${appId}: ${errorMessage(error)}`);
        // The caller gets this wording for a refused name as well as for a failure of Git, with
        // the first error kept as the cause.
        const message = `Failed to rename branch '${from}' to '${to}': ${errorMessage(error)}`;
        throw new Error(message, { cause: error });
      }
    });
  });
}

async function renameBranch(path: string, from: string, to: string): Promise<void> {
  const branches = await gitListLocalBranches({ path });
  if (!branches.includes(from)) throw notFoundError(`Branch '${from}' not found.`);
  // Renaming "main" to "main" ends here too, because the old name is itself in the list.
  if (branches.includes(to)) throw new Error(`Branch '${to}' already exists. Cannot rename.`);
  await gitRenameBranch({ path, oldBranch: from, newBranch: to });
}
