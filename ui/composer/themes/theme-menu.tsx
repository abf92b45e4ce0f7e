/*
 * Lets the user pick a theme from a submenu or from a dialog with all custom themes.
 * useThemeSelection gives the chosen id and a setter, which both views take as props, so they work
 * alike for an app and for the setting used by new apps. Built-in and custom themes share one
 * space of string ids: records of custom themes go through customThemeSelectionId before they are
 * compared or chosen.
 */
import { useMutation } from "@tanstack/react-query";
import { Ban, Brush, Check, Ellipsis, Palette, Plus } from "lucide-react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Dialog } from "#ui/kit/dialog.tsx";
import { MenuItem, MenuRadioGroup, MenuRadioItem, MenuSeparator, SubMenu } from "#ui/kit/menu.tsx";
import {
  customThemeSelectionId,
  noTheme,
  useAppTheme,
  useCustomThemes,
  useThemes,
} from "#ui/base/data/use-themes.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface ThemeSelection {
  /** Empty for no theme. */
  selectedId: string;
  selectTheme: (id: string) => void;
}

/** The theme of an app; without one, the theme that the next new app gets. */
export function useThemeSelection(appId: number | null): ThemeSelection {
  const { settings, updateSettings } = useSettings();
  const appTheme = useAppTheme(appId);
  const setAppTheme = useMutation({
    mutationFn: (choice: { appId: number; themeId: string | null }) =>
      ipcClient.template.setAppTheme(choice),
    onSuccess: appTheme.invalidate,
    meta: { showErrorToast: true },
  });
  // While the settings are loading, or when the app has no theme, the nullish fallback gives
  // noTheme, so selectedId is a string in each case.
  return {
    selectedId: (appId === null ? settings?.selectedThemeId : appTheme.themeId) ?? noTheme,
    // The settings keep the empty id as it is, whereas an app stores null for it: "" becomes null,
    // "custom:5" stays. A failure of the app's mutation raises a toast through its meta, and a
    // success makes the app's theme be read again.
    selectTheme(id) {
      if (appId === null) updateSettings({ selectedThemeId: id }).catch(() => {});
      else setAppTheme.mutate({ appId, themeId: id || null });
    },
  };
}

/**
 * Custom themes beyond this number are reached through the dialog, whose menu item appears once
 * there are five.
 */
const maxShownCustomThemes = 4;

export function ThemesSubMenu({
  selectedId,
  selectTheme,
  onShowAll,
  onCreate,
}: ThemeSelection & { onShowAll: () => void; onCreate: () => void }) {
  const { t } = useTranslator("chat");
  const { themes } = useThemes();
  const { customThemes } = useCustomThemes();
  // Ids are converted first, as selectedId is a selection id and not a record's own. The sort is
  // stable and runs before the cut, so a chosen custom theme is always among those shown and the
  // rest keep their order: of six themes with the fifth chosen, 5, 1, 2 and 3 remain.
  const shown = customThemes
    .map((theme) => ({ ...theme, id: customThemeSelectionId(theme.id) }))
    .toSorted((a, b) => Number(b.id === selectedId) - Number(a.id === selectedId))
    .slice(0, maxShownCustomThemes);
  // An app or the settings may still name a deleted theme, which has the effect of none.
  const exists = [...themes, ...shown].some(({ id }) => id === selectedId);
  return (
    <SubMenu icon={<Palette />} label={t("themes")}>
      <MenuRadioGroup value={exists ? selectedId : noTheme} onValueChange={selectTheme}>
        <MenuRadioItem value={noTheme} icon={<Ban />} data-testid="theme-option-none">
          {t("noTheme")}
        </MenuRadioItem>
        {themes.map(({ id, name, description, icon }) => (
          <MenuRadioItem
            key={id}
            value={id}
            icon={icon === "palette" && <Palette />}
            title={description}
            data-testid={`theme-option-${id}`}
          >
            {name}
          </MenuRadioItem>
        ))}
        {shown.length > 0 && <MenuSeparator />}
        {shown.map(({ id, name, description }) => (
          <MenuRadioItem
            key={id}
            value={id}
            icon={<Brush />}
            title={description || t("composer.themes.customTheme")}
            data-testid={`theme-option-${id}`}
          >
            <span className="block max-w-sm truncate">{name}</span>
          </MenuRadioItem>
        ))}
      </MenuRadioGroup>
      {customThemes.length > shown.length && (
        <MenuItem icon={<Ellipsis />} data-testid="all-custom-themes-option" onClick={onShowAll}>
          {t("moreThemes")}
        </MenuItem>
      )}
      <MenuSeparator />
      <MenuItem icon={<Plus />} data-testid="create-custom-theme" onClick={onCreate}>
        {t("newTheme")}
      </MenuItem>
    </SubMenu>
  );
}

/**
 * The remaining props, open and onOpenChange, go to the Dialog as they are; the parent owns the
 * open state.
 */
export function AllCustomThemesDialog({
  selectedId,
  selectTheme,
  ...dialog
}: ThemeSelection & { open: boolean; onOpenChange: (open: boolean) => void }) {
  const { t } = useTranslator("chat");
  const { customThemes } = useCustomThemes();
  return (
    <Dialog title={t("allCustomThemes")} {...dialog}>
      <div className="-mx-2 flex flex-col">
        {customThemes.map(({ id, name, description }) => {
          const selectionId = customThemeSelectionId(id);
          const isSelected = selectionId === selectedId;
          return (
            <button
              key={id}
              type="button"
              aria-pressed={isSelected}
              className="flex items-center gap-2 rounded-2 px-2 py-1.5 text-left -outline-offset-2 hover:bg-hover aria-pressed:bg-select"
              onClick={() => {
                selectTheme(selectionId);
                dialog.onOpenChange(false);
              }}
            >
              <span className="min-w-0 flex-1 wrap-anywhere">
                <span className="font-medium">{name}</span>
                {description && <span className="block text-small text-2">{description}</span>}
              </span>
              {isSelected && <Check className="text-accent" />}
            </button>
          );
        })}
      </div>
    </Dialog>
  );
}
