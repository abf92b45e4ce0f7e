/*
 * Draws a collection as a wide button that opens it, with a menu for renaming and deleting in its
 * corner. The card changes nothing itself: each action calls back to the parent, which opens the
 * fitting dialog or view.
 */
import { Ellipsis, Folder, Pencil, Trash2 } from "lucide-react";
import type { AppCollection } from "#bridge/contracts/app-collection.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Menu, MenuItem, MenuSeparator } from "#ui/kit/menu.tsx";
import { Tile } from "#ui/kit/tile.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * The callbacks take no arguments, so the parent has to bind the collection to them for each card.
 */
interface CollectionFolderCardProps {
  collection: AppCollection;
  onOpen: () => void;
  onRename: () => void;
  onDelete: () => void;
}

/**
 * The menu is a sibling of the large button, not its child, since HTML allows no button within a
 * button and a click on the menu would also reach `onOpen`. The count is the number of stored ids;
 * the apps aren't looked up.
 */
export function CollectionFolderCard({
  collection: { id, name, appIds },
  onOpen,
  onRename,
  onDelete,
}: CollectionFolderCardProps) {
  const { t } = useTranslator("home");
  // Uses the id, so it stays the same after a rename.
  const testId = `collection-folder-${id}`;
  return (
    <div className="relative">
      <button
        type="button"
        data-testid={testId}
        onClick={onOpen}
        className="flex w-full items-center gap-3 rounded-2 border p-3 pr-12 text-left transition-colors hover:border-line-field"
      >
        <Tile>
          <Folder />
        </Tile>
        <span className="min-w-0 flex-1">
          <span className="own-direction block truncate font-semibold">{name}</span>
          <span className="block text-small text-2">
            {t("navigation.appsGallery.appCount", { count: appIds.length })}
          </span>
        </span>
      </button>
      <Menu
        align="end"
        trigger={
          <IconButton
            size="sm"
            label={t("navigation.appsGallery.collectionActions", { name })}
            data-testid={`${testId}-menu`}
            className="absolute top-2 right-2"
          >
            <Ellipsis />
          </IconButton>
        }
      >
        <MenuItem icon={<Pencil />} onClick={onRename}>
          {t("navigation.appsGallery.rename")}
        </MenuItem>
        <MenuSeparator />
        <MenuItem danger icon={<Trash2 />} onClick={onDelete}>
          {t("common:delete")}
        </MenuItem>
      </Menu>
    </div>
  );
}
