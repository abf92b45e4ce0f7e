/*
 * Builds the menu as plain data: the entries carry roles instead of click handlers, so the desktop
 * supplies what they do. The developer tools entry is spread in for a development build and leaves
 * no gap otherwise.
 */
import type { MenuItem } from "#host/desktop/types.ts";

/**
 * One object serves every divider in the menu, so it must not be changed.
 */
const separator: MenuItem = { type: "separator" };

/** The application's commands; the desktop shows no menu bar, so people meet them as shortcuts. */
export function applicationMenu(options: { development: boolean }): MenuItem[] {
  return [
    {
      label: "Edit",
      submenu: [
        { role: "undo" },
        { role: "redo" },
        separator,
        { role: "cut" },
        { role: "copy" },
        { role: "paste" },
        { role: "delete" },
        separator,
        { role: "selectAll" },
      ],
    },
    {
      label: "View",
      submenu: [
        { role: "reload" },
        { role: "forceReload" },
        ...(options.development ? [{ role: "toggleDevTools" } as const] : []),
        separator,
        { role: "togglefullscreen" },
      ],
    },
    { label: "Window", submenu: [{ role: "minimize" }, { role: "close" }] },
  ];
}
