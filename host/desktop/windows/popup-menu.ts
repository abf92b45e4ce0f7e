/*
 * Turns nested menu items into plain rows, and into one flat list in which the id of a chosen row
 * finds its item.
 */
import type { MenuRow } from "#bridge/bridge-script/settings.ts";
import type { MenuItem } from "../types.ts";
import { roleTexts } from "./menu-roles.ts";

/** The rows that the page renders, and the item behind each row's id. */
export function menuRows(items: MenuItem[]): { rows: MenuRow[]; choices: MenuItem[] } {
  const choices: MenuItem[] = [];
  const toRow = (item: MenuItem): MenuRow => {
    const { type, role, submenu, enabled = true } = item;
    if (type === "separator") return { type };
    const texts = role && roleTexts(role);
    const label = item.label ?? texts?.label ?? "";
    if (submenu) return { type: "submenu", label, rows: submenu.map(toRow) };
    // push returns the new length, so the first item gets 0; submenus fill the same list.
    const id = choices.push(item) - 1;
    return { type: "item", id, label, enabled, ...(texts?.keys && { keys: texts.keys }) };
  };
  return { rows: items.map(toRow), choices };
}
