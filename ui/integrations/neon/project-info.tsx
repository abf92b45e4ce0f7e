/*
 * Shows a read-only card about the Neon project of an app: its name, id and organization, then a
 * row for each branch. The app record decides whether there is a card at all, and
 * useNeonConnection supplies the contents. Loading, failure and contents are separate conditions
 * inside one card, so the disconnect button in its header stays available in each of these states.
 */
import type { NeonBranchInfo } from "#bridge/contracts/neon.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { useNeonConnection } from "#ui/base/data/use-neon-connection.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { FactList } from "../configure/fact-list.tsx";
import { IntegrationCard } from "../integration-card.tsx";
import { BranchBadge } from "./branch-badge.tsx";
import { NeonDisconnectButton } from "./disconnect-button.tsx";

/** The app's Neon project with all its branches; nothing for an app without one. */
export function NeonProjectInfo({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const { app } = useApp(appId);
  const { projectInfo, branches, branchesError, isLoadingBranches } = useNeonConnection(appId);
  // This return has to come after the hooks, since React needs them to run in the same order on
  // each render. It also covers the time in which the app is not loaded yet.
  if (!app?.neonProjectId) return null;
  // An error hides the project details even if projectInfo still holds earlier data, so a failure
  // is not shown beside a list that may be stale. The facts are keyed by their translated labels,
  // so two labels with the same text would merge into one entry.
  return (
    <IntegrationCard title={t("integrations.neon.neonDatabase")} actions={<NeonDisconnectButton />}>
      {isLoadingBranches && (
        <p className="text-2">{t("integrations.neon.loadingNeonProjectInformation")}</p>
      )}
      {branchesError && (
        <Banner variant="danger">
          {t("integrations.neon.errorLoadingNeonProject", { message: branchesError.message })}
        </Banner>
      )}
      {projectInfo && !branchesError && (
        <>
          <h3 className="font-medium">{t("integrations.neon.projectInformation")}</h3>
          <FactList
            facts={{
              [t("integrations.neon.projectNameLabel")]: projectInfo.projectName,
              [t("integrations.neon.projectId")]: projectInfo.projectId,
              [t("integrations.neon.organization")]: projectInfo.orgId,
            }}
          />
          <h3 className="font-medium">
            {t("integrations.neon.branches", { count: branches.length })}
          </h3>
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

/**
 * Long branch names are truncated to keep the badge on the same line. The parent appears just for
 * a branch that names one, so a root branch shows its id and the time of its last update.
 */
function BranchRow({ branch }: { branch: NeonBranchInfo }) {
  const { t, format } = useTranslator("home");
  return (
    <li className="px-3 py-2">
      <div className="flex items-center gap-2">
        <span className="truncate font-medium">{branch.branchName}</span>
        <BranchBadge type={branch.type} />
      </div>
      <div className="flex flex-wrap gap-x-3 text-small text-3">
        <span>ID: {branch.branchId}</span>
        {branch.parentBranchName && (
          <span className="max-w-menu truncate">
            {t("integrations.neon.parent", { parentBranchName: branch.parentBranchName })}
          </span>
        )}
        <span>
          {t("integrations.neon.updated", { date: format.date(new Date(branch.lastUpdated)) })}
        </span>
      </div>
    </li>
  );
}
