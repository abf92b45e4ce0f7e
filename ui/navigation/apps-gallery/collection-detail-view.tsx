/*
 * Shows one collection with its name, app count and grid of apps, or an empty state when it has
 * none. Membership is worked out from `collection.appIds` and the full list of apps, so new props
 * are enough to update the view. The button in the header and the one in the empty state open the
 * same `ChooseAppsDialog`.
 */
import { ArrowLeft, Plus } from "lucide-react";
import { useState } from "react";
import type { AppCollection } from "#bridge/contracts/app-collection.ts";
import type { AppListItem } from "#bridge/contracts/app.ts";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ChooseAppsDialog } from "../collections/choose-apps-dialog.tsx";
import { AppGrid } from "./app-grid.tsx";
import { sortAppsFavoritesFirst } from "./sort-apps.ts";

interface CollectionDetailViewProps {
  collection: AppCollection;
  /**
   * All apps, not just the members: the dialog needs the others to offer them.
   */
  apps: readonly AppListItem[];
  /**
   * Passed on to the dialog; the view itself doesn't read it.
   */
  collections: readonly AppCollection[];
  onBack: () => void;
}

/** The apps of one collection. */
export function CollectionDetailView({
  collection,
  apps,
  collections,
  onBack,
}: CollectionDetailViewProps) {
  const { t } = useTranslator("home");
  const [isAdding, setAdding] = useState(false);
  // An id without an app in the list drops out: with `appIds` 1, 2 and 9 and the apps 1, 2 and 3,
  // the members are 1 and 2, and the header counts 2. The favorites come first by way of the
  // sorting helper.
  const members = sortAppsFavoritesFirst(apps.filter(({ id }) => collection.appIds.includes(id)));
  return (
    <div data-testid={`collection-detail-${collection.id}`}>
      <div className="flex flex-wrap items-center gap-2 py-3">
        <Button
          variant="ghost"
          data-testid="collection-detail-back-button"
          onClick={onBack}
          className="-ml-2.5"
        >
          <ArrowLeft />
          {t("common:back")}
        </Button>
        <h2 className="min-w-0 truncate font-semibold">{collection.name}</h2>
        <span className="flex-1 text-small whitespace-nowrap text-3">
          {t("navigation.appsGallery.appCount", { count: members.length })}
        </span>
        <Button data-testid="collection-detail-add-apps-button" onClick={() => setAdding(true)}>
          <Plus />
          {t("navigation.appsGallery.addApps")}
        </Button>
      </div>
      {members.length > 0 ? (
        <AppGrid apps={members} data-testid="collection-apps-grid" />
      ) : (
        <EmptyState
          title={t("navigation.appsGallery.noAppsInCollection")}
          action={
            <Button size="sm" onClick={() => setAdding(true)}>
              {t("navigation.appsGallery.addApps")}
            </Button>
          }
        />
      )}
      <ChooseAppsDialog
        open={isAdding}
        onOpenChange={setAdding}
        collection={collection}
        allApps={apps}
        collections={collections}
      />
    </div>
  );
}
