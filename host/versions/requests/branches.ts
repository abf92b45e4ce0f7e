import { githubContracts } from "#bridge/contracts/github.ts";
import { versionContracts } from "#bridge/contracts/version.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { noBranch } from "#bridge/shared/git-ref.ts";
import { gitCurrentBranch, gitListLocalBranches, gitListRemoteBranches } from "#host/git/index.ts";
import { appFolder, hasRepository } from "../repository.ts";

export function registerBranchQueries(): void {
  registerContractHandler(versionContracts.getCurrentBranch, async (_event, { appId }) => {
    const path = appFolder(appId);
    const branch = hasRepository(path) ? await gitCurrentBranch({ path }) : null;
    return { branch: branch ?? noBranch };
  });

  registerContractHandler(githubContracts.listLocalBranches, async (_event, { appId }) => {
    const path = appFolder(appId);
    const [branches, current] = await Promise.all([
      gitListLocalBranches({ path }),
      gitCurrentBranch({ path }),
    ]);
    return { branches, current };
  });

  registerContractHandler(githubContracts.listRemoteBranches, (_event, { appId, remote }) =>
    gitListRemoteBranches({ path: appFolder(appId), remote }),
  );
}
