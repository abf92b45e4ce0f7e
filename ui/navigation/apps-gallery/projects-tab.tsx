/*
 * Shows the apps as a grid, favourites first and narrowed by the search text, with a toolbar above
 * it while apps are being selected. The selection belongs to the parent: a toggle builds a changed
 * set and hands it up. Grid and toolbar work from the same filtered list, so what the toolbar
 * calls visible is what the grid draws.
 */
import { useNavigate } from "@tanstack/react-router";
import { SquareStack } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { LoadFailure } from "#ui/kit/load-failure.tsx";
import { Skeleton } from "#ui/kit/skeleton.tsx";
import { withMember, withoutMember } from "#ui/base/state/collections.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { matchesName } from "../dialogs/matches-name.ts";
import { AppGrid, cardGrid } from "./app-grid.tsx";
import { SelectionBar } from "./selection-bar.tsx";
import { sortAppsFavoritesFirst } from "./sort-apps.ts";

interface ProjectsTabProps {
  search: string;
  /** The ids of the selected apps; null while a click opens an app. */
  selection: ReadonlySet<number> | null;
  onSelectionChange: (selection: ReadonlySet<number> | null) => void;
}

export function ProjectsTab({ search, selection, onSelectionChange }: ProjectsTabProps) {
  const { t } = useTranslator("home");
  const { apps, loading, error, refreshApps } = useApps();
  const navigate = useNavigate();
  // Default chat projects drop out before the search is applied, so no search text can bring them
  // up.
  const projects = sortAppsFavoritesFirst(apps.filter((app) => !app.isDefaultChatProject));
  const shown = projects.filter(matchesName(search));
  const toggle = (appId: number) => {
    // Null means that nothing is being selected. An empty set is truthy and passes, so the first
    // app can be added to it.
    if (!selection) return;
    // With 3 and 5 selected, toggling 5 takes withoutMember and toggling 7 takes withMember.
    const change = selection.has(appId) ? withoutMember : withMember;
    onSelectionChange(change(selection, appId));
  };

  // The order of the checks matters. Apps that are there win over an error, so a failed refresh
  // does not hide them, and an error wins over the empty texts, so a failure is not told as having
  // no apps.
  const renderApps = () => {
    if (loading) return <LoadingApps />;
    if (shown.length > 0)
      return (
        <AppGrid
          apps={shown}
          selection={selection}
          onToggleSelect={toggle}
          data-testid="apps-grid"
        />
      );
    if (error)
      return (
        <LoadFailure
          title={t("navigation.appsGallery.errorLoadingApps")}
          error={error}
          onRetry={refreshApps}
        />
      );
    if (search) return <EmptyState title={t("navigation.appsGallery.noAppsMatchSearch")} />;
    return (
      <EmptyState
        icon={<SquareStack />}
        title={t("navigation.appsGallery.haventCreatedAnyApps")}
        action={
          <Button size="sm" onClick={() => void navigate({ to: "/" })}>
            {t("navigation.appsGallery.createFirstApp")}
          </Button>
        }
      />
    );
  };
  // An empty set keeps the toolbar in place; only null swaps it for the spacer.
  return (
    <>
      {selection ? (
        <SelectionBar
          selection={selection}
          visibleIds={shown.map(({ id }) => id)}
          onSelectionChange={onSelectionChange}
        />
      ) : (
        <div className="h-4" />
      )}
      {renderApps()}
    </>
  );
}

function LoadingApps() {
  const { t } = useTranslator("home");
  return (
    <div role="status" className={cardGrid}>
      <span className="sr-only">{t("navigation.appsGallery.loadingApps")}</span>
      {Array.from({ length: 8 }, (_, at) => (
        <Skeleton key={at} className="aspect-picture h-auto rounded-2" />
      ))}
    </div>
  );
}
