/// <reference lib="dom" />
import { ownMenuEvent } from "../shared/preview-page/own-menu.ts";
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
  const answer = (event: MouseEvent) => {
    // A page that could open the menu by script could paste the clipboard into itself.
    if (!event.isTrusted || event.defaultPrevented) return;
    event.preventDefault();
    dispatchEvent(new Event(ownMenuEvent));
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
  };
  // After all listeners of the page, of which each may answer it.
  const answerLast = () => addEventListener("contextmenu", answer, { once: true });
  addEventListener("contextmenu", answerLast, { capture: true });
  return () => place;
}

const fields = "textarea, input:not([type=button], [type=checkbox], [type=radio], [type=range])";

const isEditable = (element: HTMLElement) =>
  element.isContentEditable || element.matches(`:is(${fields}):read-write`);
