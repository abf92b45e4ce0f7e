/*
 * Lays out what the selected app needs for publishing, from top to bottom: database, GitHub
 * repository, Vercel project. The selected id comes from a shared atom, is resolved to an app
 * here, and the app is then passed down as a prop, so the sections never read the selection
 * themselves. Vercel's section depends on the one above it: until the app has both a GitHub
 * organization and a repository, a warning takes its place.
 */
import { useAtomValue } from "jotai";
import { Globe } from "lucide-react";
import type { AppDetails } from "#bridge/contracts/app.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { WebLink } from "#ui/shared/web-link.tsx";
import { useApp } from "#ui/base/data/use-apps.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { GitHubRepoPanel } from "../github/repo-panel.tsx";
import { TemplateDatabaseMigrationPanel } from "../migration/template-migration-panel.tsx";
import { IntegrationCard } from "../integration-card.tsx";
import { VercelProjectSection } from "../vercel/project-section.tsx";
import { vercelPageUrl } from "../vercel/site.ts";
import { DatabaseBranchSelector } from "./database-branch-selector.tsx";

/** All that the selected app needs to go online: its database, its repository and its hosting. */
export function PublishPanel() {
  const { t } = useTranslator("home");
  const { app, loading } = useApp(useAtomValue(selectedAppIdAtom));
  if (loading)
    return <EmptyState className="h-full" icon={<Spinner />} title={t("common:loading")} />;
  if (!app) {
    return (
      <EmptyState
        className="h-full"
        icon={<Globe />}
        title={t("preview.publish_panel.noAppSelectedTitle")}
      >
        {t("preview.publish_panel.noAppSelectedDescription")}
      </EmptyState>
    );
  }
  // The key remounts the whole tree when another app is selected, so local state inside the
  // sections can't carry over from one app to the next.
  return (
    <div key={app.id} className="h-full overflow-y-auto">
      <div className="mx-auto flex max-w-3xl flex-col gap-4 p-4">
        <h1 className="text-display">{t("preview.publish_panel.publishApp")}</h1>
        <DatabaseSection app={app} />
        <IntegrationCard title="GitHub" description={t("preview.publish_panel.githubDescription")}>
          <GitHubRepoPanel app={app} folderName={app.name} expanded />
        </IntegrationCard>
        <IntegrationCard
          title={
            <WebLink url={vercelPageUrl("dashboard")} className="text-1">
              Vercel
            </WebLink>
          }
          description={t("preview.publish_panel.vercelDescription")}
        >
          {app.githubOrg && app.githubRepo ? (
            <VercelProjectSection app={app} />
          ) : (
            <Banner variant="warn" title={t("preview.publish_panel.githubRequiredForVercel")}>
              {t("preview.publish_panel.githubRequiredDescription")}
            </Banner>
          )}
        </IntegrationCard>
      </div>
    </div>
  );
}

function DatabaseSection({ app }: { app: AppDetails }) {
  if (!app.neonProjectId) return null;
  // Either branch id is enough to show the selector. A Neon project with neither falls through to
  // the template check.
  if (app.neonActiveBranchId || app.neonDevelopmentBranchId)
    return <DatabaseBranchSelector app={app} />;
  // Without the Payload configuration file this is `false`, which React renders as nothing, just
  // like the `null` above.
  return (
    app.files.includes("payload.config.ts") && <TemplateDatabaseMigrationPanel appId={app.id} />
  );
}
