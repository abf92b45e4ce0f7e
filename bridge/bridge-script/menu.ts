/// <reference lib="dom" />
import { ownMenuClass } from "../shared/preview-page/own-menu.ts";
import { MenuList } from "./menu-list.ts";
import type { MenuRow } from "./settings.ts";

// The page's own colours and sizes reach into the menu; pages without them get plain ones.
const styles = `
  :host { all: initial; position: fixed; inset: 0; width: 100%; height: 100%; }
  .menu {
    position: absolute; box-sizing: border-box; min-width: 200px; padding: 4px;
    background: var(--color-raised, #fff); color: var(--text-color-1, #17181b);
    border: 1px solid var(--color-line-2, #cbcdd1); border-radius: var(--radius-3, 8px);
    box-shadow: var(--shadow-menu, 0 6px 20px -4px rgba(18, 20, 24, 0.16));
    font: 13px / 20px var(--font-sans, system-ui, sans-serif); cursor: default;
    user-select: none; white-space: nowrap;
  }
  .row {
    position: relative; display: flex; align-items: center; gap: 24px; min-height: 28px;
    padding: 0 8px; border-radius: var(--radius-2, 5px);
  }
  .row .menu { left: 100%; top: -5px; }
  .row .menu.to-left { left: auto; right: 100%; }
  .row .menu.upwards { top: auto; bottom: -5px; }
  .row.active { background: var(--color-select, rgba(24, 26, 30, 0.085)); }
  .row[aria-disabled="true"] { color: var(--text-color-off, #9a9da4); }
  .hint { margin-left: auto; font-size: 12px; color: var(--text-color-3, #63666e); }
  .active > .hint { color: var(--text-color-2, #50535a); }
  hr { margin: 4px 8px; border: 0; border-top: 1px solid var(--color-line, #e0e1e4); }
`;

/**
 * Closes the menu opened last, so that there is only one at a time. Calling it again later does no
 * harm, as nothing is left to remove or abort.
 */
let closeOpenMenu = () => {};

/** Renders a menu over the page. What had the focus keeps it, since the menu is about that. */
export function openMenu(options: {
  rows: MenuRow[];
  x: number;
  y: number;
  onChoice(id: number): void;
}): void {
  closeOpenMenu();
  const host = document.createElement("div");
  host.className = ownMenuClass;
  // Takes the listeners on the window away with the menu; those on `host` go with the element.
  const ended = new AbortController();
  const close = () => {
    host.remove();
    ended.abort();
  };
  closeOpenMenu = close;

  const list = new MenuList(options.rows, (id) => {
    // Closes first, so the menu is already gone when the choice is acted on.
    close();
    options.onChoice(id);
  });
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(styles);
  // Keeps the page's style rules off the menu. Being closed, it leaves `host.shadowRoot` null for
  // scripts of the page.
  const root = host.attachShadow({ mode: "closed" });
  root.adoptedStyleSheets = [sheet];
  root.append(list.element);
  // Only the top layer is over every dialog of the page.
  host.popover = "manual";
  document.documentElement.append(host);
  host.showPopover();
  // Must come after `showPopover`: a hidden popover has no size to measure.
  moveInside(list.element, options.x, options.y);

  // By default, pressing the button would move the focus and could clear the selection.
  host.addEventListener("mousedown", (event) => event.preventDefault());
  // The host fills the window, so a click beside the menu lands here. Rows stop theirs before it
  // gets this far.
  host.addEventListener("click", close);
  host.addEventListener("contextmenu", (event) => {
    event.preventDefault();
    event.stopPropagation();
    close();
  });
  const { signal } = ended;
  addEventListener(
    "keydown",
    (event) => {
      // Events that a script dispatches pass by. Real keys are all swallowed, even those that mean
      // nothing to the menu.
      if (!event.isTrusted) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      if (event.key === "Escape") close();
      else list.press(event.key);
    },
    { capture: true, signal },
  );
  addEventListener("blur", close, { signal });
  addEventListener("resize", close, { signal });
}

/**
 * Too far right, the menu shifts left until it fits; too far down, it opens upwards from the
 * pointer, but not beyond the top edge. In a window 800 high with a zoom of 2, a menu 300 high at
 * y = 700 gets (700 - 300) / 2 = 200px.
 */
function moveInside(menu: HTMLElement, x: number, y: number): void {
  // Lengths of the menu are multiplied by the page's zoom, and the pointer's are not.
  const zoom = menu.currentCSSZoom;
  const { width, height } = menu.getBoundingClientRect();
  menu.style.left = `${Math.max(0, Math.min(x, innerWidth - width)) / zoom}px`;
  menu.style.top = `${(y + height > innerHeight ? Math.max(0, y - height) : y) / zoom}px`;
}
