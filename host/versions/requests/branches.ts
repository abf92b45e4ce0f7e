import { githubContracts } from "#bridge/contracts/github.ts";
import { versionContracts } from "#bridge/contracts/version.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { noBranch } from "#bridge/shared/git-ref.ts";
import { folderOfApp } from "#host/apps/app-records.ts";
import { gitListLocalBranches, gitListRemoteBranches } from "#host/git/branches.ts";
import { gitCurrentBranch, gitResolveRef } from "#host/git/refs.ts";
import type { VersionPreviewCoordinator } from "../actor/coordinator.ts";
import { repositoryScopes } from "../actor/presenter.ts";
import { hasRepository } from "../repository.ts";
import { noticeChange } from "./outside-changes.ts";

/** Git makes a branch of the same name for one that only the remote has. */
async function hasMain(path: string): Promise<boolean> {
  const branches = await Promise.all([
    gitListLocalBranches({ path }),
    gitListRemoteBranches({ path }),
  ]);
  return branches.flat().includes("main");
}

export function registerBranchQueries(previews: VersionPreviewCoordinator): void {
  registerContractHandler(versionContracts.getCurrentBranch, async (_event, { appId }) => {
    const path = folderOfApp(appId);
    const isVersioned = hasRepository(path);
    const branch = isVersioned ? await previews.followBranch(appId, path) : null;
    if (isVersioned) {
      const commit = await gitResolveRef({ path }).catch(() => null);
      // A commit leaves the files, and with them the problems, as they are.
      const scopes = repositoryScopes(appId).filter(({ family }) => family !== "problems");
      noticeChange(`head ${appId}`, `${branch} ${commit}`, scopes);
    }
    // Each window that shows an app asks every few seconds.
    const isMain = branch === "main";
    return {
      branch: branch ?? noBranch,
      hasMain: isMain || (branch !== null && (await hasMain(path))),
    };
  });

  registerContractHandler(githubContracts.listLocalBranches, async (_event, { appId }) => {
    const path = folderOfApp(appId);
    const [branches, current] = await Promise.all([
      gitListLocalBranches({ path }),
      gitCurrentBranch({ path }),
    ]);
    return { branches, current };
  });

  registerContractHandler(githubContracts.listRemoteBranches, (_event, { appId, remote }) =>
    gitListRemoteBranches({ path: folderOfApp(appId), remote }),
  );
}
