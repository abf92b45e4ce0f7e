/*
 * Lists the collections that match the search, or shows a single one in `CollectionDetailView`
 * when `openId` names it. The parent owns the search text and the open id, while this component
 * owns the state of the create, rename and delete dialogs. The cards set that state and the
 * dialogs at the bottom read it.
 */
import { Folder, Plus } from "lucide-react";
import { useState } from "react";
import type { AppCollection } from "#bridge/contracts/app-collection.ts";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { LoadFailure } from "#ui/kit/load-failure.tsx";
import { Status } from "#ui/kit/status.tsx";
import { CollectionFormDialog } from "../collections/collection-form-dialog.tsx";
import { DeleteCollectionDialog } from "../collections/delete-collection-dialog.tsx";
import { useAppCollections } from "../collections/use-app-collections.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { matchesName } from "../dialogs/matches-name.ts";
import { cardGrid } from "./app-grid.tsx";
import { CollectionDetailView } from "./collection-detail-view.tsx";
import { CollectionFolderCard } from "./collection-folder-card.tsx";

interface CollectionsTabProps {
  search: string;
  /** The collection whose apps are shown in place of all collections. */
  openId: number | null;
  onOpenIdChange: (collectionId: number | null) => void;
}

export function CollectionsTab({ search, openId, onOpenIdChange }: CollectionsTabProps) {
  const { t } = useTranslator("home");
  const { apps } = useApps();
  const { collections, isLoading, error, refetch } = useAppCollections();
  // A null `collection` makes the form create one, otherwise it edits the given one. Closing
  // changes `open` alone, so the form keeps its collection until it is next opened.
  const [form, setForm] = useState<{ open: boolean; collection: AppCollection | null }>({
    open: false,
    collection: null,
  });
  // Doubles as the open state of the delete dialog: null means closed.
  const [toDelete, setToDelete] = useState<AppCollection | null>(null);
  // Looked up by id on every render, so a renamed or regrouped collection shows its new data. An
  // id that isn't found, for example after a deletion or before loading ends, falls through to the
  // list.
  const opened = collections.find(({ id }) => id === openId);
  // This early return has to stay below the hooks, as React needs the same hooks in the same order
  // on each render.
  if (opened) {
    return (
      <CollectionDetailView
        collection={opened}
        apps={apps}
        collections={collections}
        onBack={() => onOpenIdChange(null)}
      />
    );
  }

  const shown = collections.filter(matchesName(search));
  // The button can appear twice, above the list and in the empty state. Just the upper one passes
  // a test id, which keeps that id unique.
  const addButton = (testId?: string) => (
    <Button data-testid={testId} onClick={() => setForm({ open: true, collection: null })}>
      <Plus />
      {t("navigation.appsGallery.addCollection")}
    </Button>
  );
  // The order of the checks matters. Loading comes first, so an empty list isn't taken for a
  // result too early. Collections at hand are shown even if there is an error as well.
  const renderCollections = () => {
    if (isLoading)
      return <Status variant="busy">{t("navigation.appsGallery.loadingCollections")}</Status>;
    if (shown.length > 0)
      return (
        <div data-testid="collections-grid" className={cardGrid}>
          {shown.map((collection) => (
            <CollectionFolderCard
              key={collection.id}
              collection={collection}
              onOpen={() => onOpenIdChange(collection.id)}
              onRename={() => setForm({ open: true, collection })}
              onDelete={() => setToDelete(collection)}
            />
          ))}
        </div>
      );
    // Comes before both empty states, so that a failed load isn't reported as having no
    // collections.
    if (error)
      return (
        <LoadFailure
          title={t("navigation.appsGallery.errorLoadingCollections")}
          error={error}
          onRetry={refetch}
        />
      );
    // Tells a search without matches from having no collections at all; the second case offers the
    // button to create one.
    if (search) return <EmptyState title={t("navigation.appsGallery.noCollectionsMatchSearch")} />;
    return (
      <EmptyState
        icon={<Folder />}
        title={t("navigation.appsGallery.noCollectionsYetCreate")}
        action={addButton()}
      />
    );
  };
  return (
    <>
      <div className="py-3">{addButton("add-collection-button")}</div>
      {renderCollections()}
      <CollectionFormDialog
        open={form.open}
        onOpenChange={(open) => setForm({ ...form, open })}
        collection={form.collection}
        allApps={apps}
        collections={collections}
      />
      <DeleteCollectionDialog
        open={toDelete !== null}
        onOpenChange={(open) => !open && setToDelete(null)}
        collection={toDelete}
      />
    </>
  );
}
