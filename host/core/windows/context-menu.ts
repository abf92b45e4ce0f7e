/*
 * Builds a menu anew for each context-menu request of a page. An editable field gets the editing
 * commands, other places only copying and selecting; development adds an entry that opens the
 * developer tools.
 */
import type { ContextMenuRequest, MenuItem, PageEndpoint } from "#host/desktop/types.ts";

const separator: MenuItem = { type: "separator" };
/**
 * Upper limit for the suggested words in the correction submenu.
 */
const most = 5;

export function installContextMenu(page: PageEndpoint, options: { development: boolean }): void {
  page.on("context-menu", (request) =>
    page.popupMenu([
      ...contextMenuItems(request),
      ...(options.development
        ? [separator, { label: "Inspect Element", click: () => page.openDevTools() }]
        : []),
    ]),
  );
}

function contextMenuItems(request: ContextMenuRequest): MenuItem[] {
  const { editable, selection, misspelled, suggestions } = request;
  // Copy is offered only when something is selected.
  if (!editable) return [...(selection ? [{ role: "copy" } as const] : []), { role: "selectAll" }];
  // Brings its own leading separator, so that without a misspelling no two separators stand side
  // by side.
  const corrections: MenuItem[] = misspelled
    ? [
        separator,
        {
          label: `Correct "${misspelled}"`,
          submenu: suggestions
            .slice(0, most)
            .map((word) => ({ label: word, click: () => request.replaceMisspelling(word) })),
        },
      ]
    : [];
  return [
    { role: "undo" },
    { role: "redo" },
    separator,
    { role: "cut" },
    { role: "copy" },
    { role: "paste" },
    { role: "delete" },
    ...corrections,
    separator,
    { role: "selectAll" },
  ];
}
