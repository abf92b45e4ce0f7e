/// <reference lib="dom" />
import { selectedText } from "./selected-text.ts";
import type { PageNotice } from "./settings.ts";
import { type EditableWord, wordAtPoint } from "./word-at.ts";

/** Where the user last asked for a context menu. */
export interface MenuPlace {
  x: number;
  y: number;
  word: EditableWord | null;
}

/** Reports each wish for a context menu, unless the page shows one of its own. */
export function followContextMenu(notify: (notice: PageNotice) => void): () => MenuPlace {
  let place: MenuPlace = { x: 0, y: 0, word: null };
  addEventListener("contextmenu", (event) => {
    // A page that could open the menu by script could paste the clipboard into itself.
    if (!event.isTrusted || event.defaultPrevented) return;
    event.preventDefault();
    const { clientX: x, clientY: y } = event;
    const [element] = event.composedPath();
    const editable = element instanceof HTMLElement && isEditable(element);
    place = { x, y, word: editable ? wordAtPoint(x, y) : null };
    notify({
      type: "context-menu",
      editable,
      selection: selectedText(element),
      ...(place.word && { word: place.word.text }),
    });
  });
  return () => place;
}

const fields = "textarea, input:not([type=button], [type=checkbox], [type=radio], [type=range])";

const isEditable = (element: HTMLElement) =>
  element.isContentEditable || element.matches(`:is(${fields}):read-write`);
