/*
 * Turns the buttons of the selection toolbar into changed selections or opened dialogs. The
 * selection is owned by the caller and may hold apps that the search has hidden. The first button
 * touches visible apps only, whereas the count, the adding and the deleting take the whole
 * selection. Adding to a collection ends the selecting; a deletion ends it only if nothing failed,
 * and otherwise leaves the failed apps selected for another try.
 */
import { FolderPlus, Trash2 } from "lucide-react";
import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { keepMembers } from "#ui/base/state/collections.ts";
import { useAppCollections } from "../collections/use-app-collections.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ChooseCollectionDialog } from "../dialogs/choose-collection-dialog.tsx";
import { DeleteAppsDialog } from "./delete-apps-dialog.tsx";

interface SelectionBarProps {
  selection: ReadonlySet<number>;
  /** The apps that the search has left. */
  visibleIds: readonly number[];
  /** Null ends the selecting. */
  onSelectionChange: (selection: ReadonlySet<number> | null) => void;
}

/** What can be done with the selected apps. */
export function SelectionBar({ selection, visibleIds, onSelectionChange }: SelectionBarProps) {
  const { t } = useTranslator("home");
  const { apps } = useApps();
  const { collections } = useAppCollections();
  // Both dialogs are rendered all the time and follow these two flags.
  const [isAdding, setAdding] = useState(false);
  const [isDeleting, setDeleting] = useState(false);
  const isNoneSelected = selection.size === 0;
  // The length check is needed because every() is true for an empty list, and a search without
  // hits would then offer to clear. With 2 and 3 visible, a selection of 1, 2 and 3 counts as all
  // selected, one of 1 and 2 does not.
  const isAllSelected = visibleIds.length > 0 && visibleIds.every((id) => selection.has(id));
  // The first button adds or removes the visible ids and leaves hidden ones alone. With 1 and 2
  // selected and 2 and 3 visible, it passes on 1, 2 and 3, the set dropping the second 2. Pressed
  // again, its filter holds only for 1. The apps handed to the collection dialog are looked up by
  // id, so an id without a loaded app is left out there, while the delete dialog gets the bare
  // ids.
  return (
    <div
      data-testid="apps-gallery-selection-toolbar"
      className="sticky -top-3 z-1 -mx-1 flex flex-wrap items-center gap-2 mb-1 bg-paper px-1 pt-3 pb-2"
    >
      <span className="flex-1 font-semibold whitespace-nowrap tabular-nums">
        {richText(t("navigation.appsGallery.selectedCount", { count: selection.size }), {
          count: <span data-testid="apps-gallery-selection-count" />,
        })}
      </span>
      <Button
        // The button that had the focus has made way for this bar.
        autoFocus
        variant="ghost"
        disabled={visibleIds.length === 0}
        data-testid="apps-gallery-select-all-button"
        onClick={() =>
          onSelectionChange(
            isAllSelected
              ? keepMembers(selection, (id) => !visibleIds.includes(id))
              : new Set([...selection, ...visibleIds]),
          )
        }
      >
        {isAllSelected
          ? t("navigation.appsGallery.clearVisible")
          : t("navigation.appsGallery.selectAllVisible")}
      </Button>
      <Button
        variant="ghost"
        data-testid="apps-gallery-cancel-select-button"
        onClick={() => onSelectionChange(null)}
      >
        {t("common:cancel")}
      </Button>
      <Button
        disabled={isNoneSelected}
        data-testid="apps-gallery-bulk-add-to-collection-button"
        onClick={() => setAdding(true)}
      >
        <FolderPlus />
        {t("navigation.appsGallery.addCollection2", { size: selection.size })}
      </Button>
      <Button
        variant="danger-line"
        disabled={isNoneSelected}
        data-testid="apps-gallery-bulk-delete-button"
        onClick={() => setDeleting(true)}
      >
        <Trash2 />
        {t("navigation.appsGallery.delete3", { size: selection.size })}
      </Button>
      <ChooseCollectionDialog
        open={isAdding}
        onOpenChange={setAdding}
        apps={apps.filter(({ id }) => selection.has(id))}
        collections={collections}
        onAssigned={() => onSelectionChange(null)}
      />
      <DeleteAppsDialog
        open={isDeleting}
        onOpenChange={setDeleting}
        selection={selection}
        onDeleted={(failed) => onSelectionChange(failed.size > 0 ? failed : null)}
      />
    </div>
  );
}
