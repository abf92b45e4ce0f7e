import { Copy, Ellipsis, FolderInput, FolderPen, Pencil, Star, Trash2 } from "lucide-react";
import type { AppListItem } from "#bridge/contracts/app.ts";
import { Avatar } from "#ui/kit/avatar.tsx";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Menu, MenuItem, MenuSeparator } from "#ui/kit/menu.tsx";
import { initialOf } from "#ui/kit/initial.ts";
import { useToggleAppFavorite } from "../data/use-toggle-app-favorite.ts";
import type { AppDialogName } from "./app-dialog.tsx";

interface AppHeaderProps {
  app: AppListItem;
  openDialog: (name: AppDialogName) => void;
}

export function AppHeader({ app, openDialog }: AppHeaderProps) {
  const { toggleFavorite, isLoading } = useToggleAppFavorite();
  return (
    <header className="mt-3 mb-6 flex items-center gap-3">
      <Avatar initials={initialOf(app.name)} className="size-tall rounded-2 text-title" />
      <div className="min-w-0 flex-1">
        <div className="text-small text-3">Project</div>
        <div className="flex items-center gap-1">
          <h1 className="mr-1 truncate text-display">{app.name}</h1>
          <IconButton
            label={app.isFavorite ? "Remove from favorites" : "Add to favorites"}
            data-testid="favorite-button"
            disabled={isLoading}
            onClick={() => toggleFavorite(app.id)}
          >
            <Star className={cn(app.isFavorite && "fill-current")} />
          </IconButton>
          <IconButton
            label="Rename app"
            data-testid="app-details-rename-app-button"
            onClick={() => openDialog("rename")}
          >
            <Pencil />
          </IconButton>
        </div>
      </div>
      <Menu
        align="end"
        trigger={
          <IconButton label="More options" data-testid="app-details-more-options-button">
            <Ellipsis />
          </IconButton>
        }
      >
        {/* A chat project has no folder of its own that could be renamed, moved or copied. */}
        {app.type === "app" && (
          <>
            <MenuItem icon={<FolderPen />} onClick={() => openDialog("renameFolder")}>
              Rename folder
            </MenuItem>
            <MenuItem icon={<FolderInput />} onClick={() => openDialog("move")}>
              Move folder
            </MenuItem>
            <MenuItem icon={<Copy />} onClick={() => openDialog("copy")}>
              Copy app
            </MenuItem>
            <MenuSeparator />
          </>
        )}
        <MenuItem danger icon={<Trash2 />} onClick={() => openDialog("delete")}>
          Delete
        </MenuItem>
      </Menu>
    </header>
  );
}
