import { Ellipsis, Folder, Pencil, Trash2 } from "lucide-react";
import type { AppCollection } from "#bridge/contracts/app-collection.ts";
import { countOf } from "#bridge/shared/count-of.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Menu, MenuItem, MenuSeparator } from "#ui/kit/menu.tsx";
import { Tile } from "#ui/kit/tile.tsx";

interface CollectionFolderCardProps {
  collection: AppCollection;
  onOpen: () => void;
  onRename: () => void;
  onDelete: () => void;
}

export function CollectionFolderCard({
  collection: { id, name, appIds },
  onOpen,
  onRename,
  onDelete,
}: CollectionFolderCardProps) {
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
          <span className="block truncate font-semibold">{name}</span>
          <span className="block text-small text-2">{countOf(appIds.length, "app")}</span>
        </span>
      </button>
      <Menu
        align="end"
        trigger={
          <IconButton
            size="sm"
            label={`Collection ${name} actions`}
            data-testid={`${testId}-menu`}
            className="absolute top-2 right-2"
          >
            <Ellipsis />
          </IconButton>
        }
      >
        <MenuItem icon={<Pencil />} onClick={onRename}>
          Rename
        </MenuItem>
        <MenuSeparator />
        <MenuItem danger icon={<Trash2 />} onClick={onDelete}>
          Delete
        </MenuItem>
      </Menu>
    </div>
  );
}
