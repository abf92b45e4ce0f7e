/*
 * Gives a menu item with a role its label and shortcut text. Editing roles take both from a table
 * here, while the other commands take their keys from the bridge script's list, so a shortcut
 * changed there changes in the menu too.
 */
import { commandKeys, type MenuCommand } from "#bridge/bridge-script/shortcuts.ts";
import type { MenuRole } from "../types.ts";

/** Commands that the browser carries out on whatever has the focus. */
export type EditingRole = Exclude<MenuRole, MenuCommand>;

const editing: Record<EditingRole, { label: string; keys: string }> = {
  undo: { label: "Undo", keys: "Mod+Z" },
  redo: { label: "Redo", keys: "Mod+Shift+Z" },
  cut: { label: "Cut", keys: "Mod+X" },
  copy: { label: "Copy", keys: "Mod+C" },
  paste: { label: "Paste", keys: "Mod+V" },
  delete: { label: "Delete", keys: "" },
  selectAll: { label: "Select All", keys: "Mod+A" },
};

const commandLabels: Record<MenuCommand, string> = {
  reload: "Reload",
  forceReload: "Force Reload",
  toggleDevTools: "Toggle Developer Tools",
  togglefullscreen: "Toggle Full Screen",
  minimize: "Minimize",
  close: "Close",
  quit: "Quit",
};

export function isEditingRole(role: MenuRole): role is EditingRole {
  return role in editing;
}

export function roleTexts(
  role: MenuRole,
  platform = process.platform,
): { label: string; keys: string } {
  // A command may have several keys or none: the first one is used, or an empty text.
  const { label, keys } = isEditingRole(role)
    ? editing[role]
    : { label: commandLabels[role], keys: commandKeys[role][0] ?? "" };
  // "Mod+Shift+Z" becomes "Cmd+Shift+Z" on macOS and "Ctrl+Shift+Z" elsewhere; an empty text stays
  // empty.
  return { label, keys: keys.replace("Mod", platform === "darwin" ? "Cmd" : "Ctrl") };
}
