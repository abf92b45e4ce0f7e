/*
 * Heads the page with the app's initials and name, a star, a rename button and a menu for the
 * rarer actions. The star acts at once through its hook, whereas the others merely name a dialog
 * to openDialog, whose owner mounts it. What the menu offers depends on the type of the app:
 * deleting is there for both types, the folder actions for "app" alone.
 */
import { Copy, Ellipsis, FolderInput, FolderPen, Pencil, Star, Trash2 } from "lucide-react";
import type { AppListItem } from "#bridge/contracts/app.ts";
import { Avatar } from "#ui/kit/avatar.tsx";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Menu, MenuItem, MenuSeparator } from "#ui/kit/menu.tsx";
import { initialsOf } from "#ui/shared/avatar.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useToggleAppFavorite } from "../data/use-toggle-app-favorite.ts";
import type { AppDialogName } from "./app-dialog.tsx";

interface AppHeaderProps {
  app: AppListItem;
  /**
   * Opens the dialog outside the header, so it doesn't vanish with the menu that was clicked.
   */
  openDialog: (name: AppDialogName) => void;
}

/**
 * Keeps no state of its own: name, star and menu follow the app that is passed in. Renaming sits
 * beside the name and not in the menu, so a chat project can be renamed too. A long name is cut
 * off on the page, and its title attribute still gives it in full.
 */
export function AppHeader({ app, openDialog }: AppHeaderProps) {
  const { t } = useTranslator("home");
  // The toggle is told the app but not the wanted state, so a second click before the first has
  // ended could undo it. The star is therefore disabled while isLoading is set.
  const { toggleFavorite, isLoading } = useToggleAppFavorite();
  return (
    <header className="mt-3 mb-6 flex items-center gap-3">
      <Avatar initials={initialsOf(app.name)} className="size-tall rounded-2 text-title" />
      <div className="min-w-0 flex-1">
        <div className="text-small text-3">{t("navigation.appDetails.project")}</div>
        <div className="flex items-center gap-1">
          <h1 title={app.name} className="own-direction mr-1 truncate text-display">
            {app.name}
          </h1>
          <IconButton
            label={
              app.isFavorite
                ? t("navigation.appDetails.removeFromFavorites")
                : t("navigation.appDetails.addFavorites")
            }
            data-testid="favorite-button"
            disabled={isLoading}
            onClick={() => toggleFavorite(app.id)}
          >
            <Star className={cn(app.isFavorite && "fill-current")} />
          </IconButton>
          <IconButton
            label={t("navigation.appDetails.renameApp")}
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
          <IconButton
            label={t("navigation.appDetails.moreOptions")}
            data-testid="app-details-more-options-button"
            className="mb-0.5 self-end"
          >
            <Ellipsis />
          </IconButton>
        }
      >
        {/* A chat project has no folder of its own that could be renamed, moved or copied. */}
        {app.type === "app" && (
          <>
            <MenuItem icon={<FolderPen />} onClick={() => openDialog("renameFolder")}>
              {t("navigation.appDetails.renameFolder")}
            </MenuItem>
            <MenuItem icon={<FolderInput />} onClick={() => openDialog("move")}>
              {t("navigation.appDetails.moveFolder")}
            </MenuItem>
            <MenuItem icon={<Copy />} onClick={() => openDialog("copy")}>
              {t("navigation.appDetails.copyApp")}
            </MenuItem>
            <MenuSeparator />
          </>
        )}
        <MenuItem danger icon={<Trash2 />} onClick={() => openDialog("delete")}>
          {t("common:delete")}
        </MenuItem>
      </Menu>
    </header>
  );
}
