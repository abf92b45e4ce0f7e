import type { NeonBranchInfo } from "#bridge/contracts/neon.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { useNeonConnection } from "#ui/base/data/use-neon-connection.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { FactList } from "../configure/fact-list.tsx";
import { IntegrationCard } from "../integration-card.tsx";
import { BranchBadge } from "./branch-badge.tsx";
import { NeonDisconnectButton } from "./disconnect-button.tsx";

/** The app's Neon project with all its branches; nothing for an app without one. */
export function NeonProjectInfo({ appId }: { appId: number }) {
  const { app } = useApp(appId);
  const { projectInfo, branches, branchesError, isLoadingBranches } = useNeonConnection(appId);
  if (!app?.neonProjectId) return null;
  return (
    <IntegrationCard title="Neon Database" actions={<NeonDisconnectButton />}>
      {isLoadingBranches && <p className="text-2">Loading Neon project information...</p>}
      {branchesError && (
        <Banner variant="danger">Error loading Neon project: {branchesError.message}</Banner>
      )}
      {projectInfo && !branchesError && (
        <>
          <h3 className="font-medium">Project Information</h3>
          <FactList
            facts={{
              "Project Name:": projectInfo.projectName,
              "Project ID:": projectInfo.projectId,
              "Organization:": projectInfo.orgId,
            }}
          />
          <h3 className="font-medium">Branches ({branches.length})</h3>
          <ul className="divide-y rounded-2 border">
            {branches.map((branch) => (
              <BranchRow key={branch.branchId} branch={branch} />
            ))}
          </ul>
        </>
      )}
    </IntegrationCard>
  );
}

function BranchRow({ branch }: { branch: NeonBranchInfo }) {
  return (
    <li className="px-3 py-2">
      <div className="flex items-center gap-2">
        <span className="truncate font-medium">{branch.branchName}</span>
        <BranchBadge type={branch.type} />
      </div>
      <div className="flex flex-wrap gap-x-3 text-small text-3">
        <span>ID: {branch.branchId}</span>
        {branch.parentBranchName && (
          <span className="max-w-48 truncate">Parent: {branch.parentBranchName}</span>
        )}
        <span>Updated: {new Date(branch.lastUpdated).toLocaleString()}</span>
      </div>
    </li>
  );
}
