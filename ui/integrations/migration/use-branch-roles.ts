/*
 * Works out, from the app's stored branch ids and the project's branch list, the names a migration
 * shows and whether production is in use.
 */
import type { AppDetails } from "#bridge/contracts/app.ts";
import { useNeonConnection } from "#ui/base/data/use-neon-connection.ts";

/** Which of the Neon project's branches the app is built on, and which one is production. */
export function useBranchRoles(app: AppDetails) {
  const { branches, projectInfo, isLoadingBranches, branchesError, refetchBranches } =
    useNeonConnection(app.id);
  const production = branches.find(({ type }) => type === "production");
  // Without an active branch the development branch counts as the one in use.
  const activeId = app.neonActiveBranchId ?? app.neonDevelopmentBranchId;
  // If no production branch is listed, isProductionActive is false and targetBranchName undefined.
  return {
    isLoadingBranches,
    branchesError,
    refetchBranches,
    isProductionActive: production !== undefined && production.branchId === activeId,
    projectName: projectInfo?.projectName ?? app.neonProjectId,
    sourceBranchName: branches.find(({ branchId }) => branchId === app.neonActiveBranchId)
      ?.branchName,
    targetBranchName: production?.branchName,
  };
}
