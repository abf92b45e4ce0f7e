/*
 * Answers what windows ask about an app's branches: the current one, the local and remote ones,
 * and the commits that one branch alone has. Each handler looks up the app's folder and puts its
 * question to git there.
 */
import { githubContracts } from "#bridge/contracts/github.ts";
import { versionContracts } from "#bridge/contracts/version.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { noBranch } from "#bridge/shared/git-ref.ts";
import { folderOfApp } from "#host/apps/app-records.ts";
import { gitListLocalBranches, gitListOnlyOn, gitListRemoteBranches } from "#host/git/branches.ts";
import { gitCurrentBranch } from "#host/git/refs.ts";
import { remoteOfApp } from "#host/github/repository/link.ts";
import { hasRepository } from "../repository.ts";

/** Whether the user can go to "main" from this branch. */
async function hasMain(path: string, branch: string): Promise<boolean> {
  // A local main settles it, so the remote branches are not read in that case.
  if ((await gitListLocalBranches({ path })).includes("main")) return true;
  // Git makes a branch of the same name for one that only the remote has. "master" can take that name.
  return branch !== "master" && (await gitListRemoteBranches({ path })).includes("main");
}

export function registerBranchQueries(): void {
  registerContractHandler(versionContracts.getCurrentBranch, async (_event, { appId }) => {
    const path = folderOfApp(appId);
    const isRepository = hasRepository(path);
    const branch = isRepository ? await gitCurrentBranch({ path }) : null;
    // Null stands for two cases: there is no repository, or its HEAD is on no branch, as during a
    // rebase. The second alone gets isDetached.
    if (branch === null)
      return { branch: noBranch, hasMain: false, ...(isRepository && { isDetached: true }) };
    return { branch, hasMain: await hasMain(path, branch) };
  });

  registerContractHandler(githubContracts.listLocalBranches, async (_event, { appId }) => {
    const path = folderOfApp(appId);
    const [branches, current] = await Promise.all([
      gitListLocalBranches({ path }),
      gitCurrentBranch({ path }),
    ]);
    return { branches, current };
  });

  registerContractHandler(githubContracts.listCommitsOnlyOn, async (_event, { appId, branch }) => {
    const path = folderOfApp(appId);
    // A name that is no local branch, such as one deleted since the window listed it, gets an
    // empty list instead of an error from git.
    const isHere = (await gitListLocalBranches({ path })).includes(branch);
    return isHere ? gitListOnlyOn({ path, branch }) : [];
  });

  registerContractHandler(githubContracts.listRemoteBranches, async (_event, { appId, remote }) =>
    gitListRemoteBranches({
      path: folderOfApp(appId),
      remote: remote ?? (await remoteOfApp(appId)),
    }),
  );
}
