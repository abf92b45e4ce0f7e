/*
 * Shows an app that is linked to a Vercel project: links to the project and the live address,
 * buttons to refresh and disconnect, and the deployments. The names and the address come from
 * `app`, while the rows come from the deployments query, whose hook also supplies the two
 * mutations. What is shown depends on whether that query has no data yet, an empty list or some
 * rows.
 */
import { ArrowUpRight } from "lucide-react";
import type { AppDetails } from "#bridge/contracts/app.ts";
import type { VercelDeployment } from "#bridge/contracts/vercel.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { WebLink } from "#ui/shared/web-link.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { DeployButton } from "./deploy-button.tsx";
import { VercelFailure } from "./failure.tsx";
import { vercelPageUrl } from "./site.ts";
import { useVercelDeployments } from "./use-vercel-deployments.ts";

export function VercelConnectedProject({ app }: { app: AppDetails }) {
  const { t } = useTranslator("home");
  const { deployments, refresh, disconnect } = useVercelDeployments(app.id);
  // The link to the project needs both names: team `acme` and project `shop` give the path
  // `acme/shop`. If either is missing it leads to the dashboard instead.
  const { vercelTeamSlug: team, vercelProjectName: project, vercelDeploymentUrl: liveUrl } = app;
  // `isLoading` covers a fetch that has no data to show yet, and `refresh.isPending` a press on
  // the button. A refetch in the background, such as after an invalidation, leaves the button as
  // it is.
  const isRefreshing = deployments.isLoading || refresh.isPending;
  // Vercel may have refused the first one, and then the address leads nowhere.
  const isNeverDeployed = deployments.data?.length === 0;

  // While `deployments.data` is undefined, neither the list nor the deploy button appears, and the
  // live address stays visible. An empty list hides the address and offers a first deployment; one
  // row or more shows the list. A refetch that fails keeps the former data, so the error can stand
  // above older rows.
  return (
    <div className="flex flex-col gap-3">
      <div>
        <p className="flex flex-wrap items-baseline gap-x-1.5 text-2">
          {t("integrations.vercel.connectedToProject")}
          <WebLink
            url={team && project ? vercelPageUrl(team, project) : vercelPageUrl("dashboard")}
          >
            {project}
          </WebLink>
        </p>
        {liveUrl && !isNeverDeployed && (
          <p className="flex flex-wrap items-baseline gap-x-1.5 text-2">
            {t("integrations.vercel.liveUrl")}
            <WebLink url={liveUrl} className="font-mono text-code">
              {liveUrl}
            </WebLink>
          </p>
        )}
      </div>
      <div className="flex flex-wrap gap-2">
        <Button variant="ink" busy={isRefreshing} onClick={() => refresh.mutate()}>
          {t(
            isRefreshing
              ? "integrations.vercel.refreshing"
              : "integrations.vercel.refreshDeployments",
          )}
        </Button>
        <Button busy={disconnect.isPending} onClick={() => disconnect.mutate()}>
          {t(
            disconnect.isPending
              ? "common:disconnecting"
              : "integrations.vercel.disconnectFromProject",
          )}
        </Button>
      </div>
      {isNeverDeployed && (
        <div className="flex items-center gap-3">
          <p className="text-small text-2">{t("integrations.vercel.neverDeployed")}</p>
          <DeployButton appId={app.id} />
        </div>
      )}
      <VercelFailure error={deployments.error} />
      {deployments.data && deployments.data.length > 0 && (
        <div>
          <h3 className="mb-1 text-small font-medium text-3">
            {t("integrations.vercel.recentDeployments")}
          </h3>
          <ul className="divide-y border-t">
            {deployments.data.map((deployment) => (
              <DeploymentRow key={deployment.uid} deployment={deployment} />
            ))}
          </ul>
        </div>
      )}
      {disconnect.error && <Banner variant="danger">{disconnect.error.message}</Banner>}
    </div>
  );
}

/**
 * A state that is not listed gives undefined, and the badge then falls back to its plain look. The
 * state itself is still shown as text, so a new one needs no entry here to be readable.
 */
const badgeVariants: Partial<Record<string, "ok" | "warn">> = { READY: "ok", BUILDING: "warn" };

function DeploymentRow({
  deployment: { readyState, createdAt, url },
}: {
  deployment: VercelDeployment;
}) {
  const { t, format } = useTranslator("home");
  return (
    <li className="flex h-8 items-center gap-3">
      <Badge variant={badgeVariants[readyState]}>{readyState}</Badge>
      <span className="flex-1 truncate text-small text-2">{format.date(new Date(createdAt))}</span>
      <WebLink url={`https://${url}`} className="flex items-center gap-1 text-small icon-12">
        {t("integrations.vercel.view")}
        <ArrowUpRight />
      </WebLink>
    </li>
  );
}
