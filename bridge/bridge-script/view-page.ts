/// <reference lib="dom" />
// Runs in every frame of an embedded view, in a world that the visited page cannot reach. It has
// no bridge: it only reports what the view's pictures do not show.
import type { ViewNotice, ViewPoint } from "../shared/embedded-view.ts";
import { selectedText } from "./selected-text.ts";

declare const notifyHost: (notice: string) => void;
declare global {
  /** The host calls it with the user's choice from the list that was opened last. */
  var chooseOption: (index: number) => void;
}

const notify = (notice: ViewNotice) => notifyHost(JSON.stringify(notice));

/** After the page's own listeners, and only for what the user did. */
function onInput<E extends keyof WindowEventMap>(
  type: E,
  listener: (event: WindowEventMap[E], target: Element) => void,
): void {
  addEventListener(type, (event) => {
    const [target] = event.composedPath();
    if (event.isTrusted && target instanceof Element) listener(event, target);
  });
}

function reportTitle(): void {
  let title = "";
  const check = () => {
    if (document.title === title) return;
    title = document.title;
    notify({ type: "title", title });
  };
  addEventListener("DOMContentLoaded", () => {
    const changes = { subtree: true, childList: true, characterData: true };
    new MutationObserver(check).observe(document.head ?? document, changes);
    check();
  });
}

function reportCursor(): void {
  onInput("mouseover", (_event, target) => {
    // The keyword after any pictures, which our window must not load.
    const keyword = /[\w-]+$/.exec(getComputedStyle(target).cursor)?.[0] ?? "auto";
    const isText = target.matches(":read-write");
    notify({ type: "cursor", cursor: keyword === "auto" && isText ? "text" : keyword });
  });
}

function reportCopies(): void {
  for (const type of ["copy", "cut"] as const) {
    onInput(type, (event, target) => {
      if (target.matches("input[type=password i]")) return;
      const own = event.defaultPrevented ? event.clipboardData?.getData("text/plain") : "";
      const text = own || selectedText(target);
      if (text) notify({ type: "copy", text });
    });
  }
}

function reportDropdowns(): void {
  let press: ViewPoint | undefined;
  const open = (event: Event, select: Element) => {
    if (event.defaultPrevented || !(select instanceof HTMLSelectElement)) return;
    if (select.disabled || select.multiple || select.size > 1) return;
    event.preventDefault();
    select.focus();
    globalThis.chooseOption = (index) => {
      select.selectedIndex = index;
      for (const type of ["input", "change"])
        select.dispatchEvent(new Event(type, { bubbles: true }));
    };
    const { x, y, width, height } = select.getBoundingClientRect();
    notify({
      type: "dropdown",
      rect: { x, y, width, height },
      press,
      options: Array.from(select.options, (option) => ({
        label: option.label,
        disabled: option.matches(":disabled"),
        hidden: option.hidden !== false,
      })),
      selectedIndex: select.selectedIndex,
    });
  };
  onInput("mousedown", (event, target) => {
    if (window !== top) press = { x: event.clientX, y: event.clientY };
    if (event.button === 0) open(event, target);
  });
  onInput("keydown", (event, target) => {
    const { key, altKey } = event;
    if ([" ", "Enter", "F4"].includes(key) || (altKey && key.startsWith("Arrow")))
      open(event, target);
  });
}

/** The browser blocks links to other programs with an error page; this keeps the site on show. */
function ignoreLinksToPrograms(): void {
  navigation.addEventListener("navigate", (event) => {
    if (!/^(https?|about|blob|data):/.test(event.destination.url)) event.preventDefault();
  });
}

if (window === top) reportTitle();
ignoreLinksToPrograms();
reportCursor();
reportCopies();
reportDropdowns();
// The browser's own menu would open where nobody sees it.
onInput("contextmenu", (event) => event.preventDefault());
