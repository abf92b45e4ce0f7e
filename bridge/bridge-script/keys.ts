/// <reference lib="dom" />
import type { PageNotice } from "./settings.ts";
import { decideKeys } from "./shortcuts.ts";

/**
 * Keeps the browser's own shortcuts from working, and reports those of the application menu. In a
 * frame, such as the previewed app, a reload concerns that frame and not the window around it.
 */
export function guardKeys(notify: (notice: PageNotice) => void, isWindowPage: boolean): void {
  const isMac = navigator.platform.startsWith("Mac");
  // Before the page: it may keep an event to itself, and then the browser would act on it.
  addEventListener(
    "keydown",
    (event) => {
      const decision = isForTerminal(event) ? "block" : decideKeys(event, isMac);
      if (!event.isTrusted || !decision) return;
      const act = () => {
        event.preventDefault();
        if (!isWindowPage && isReload(decision)) location.reload();
        else if (decision !== "block") notify({ type: "command", command: decision });
      };
      const isForPage = decision === "reload" || (decision === "close" && isWindowPage);
      if (isForPage) afterPage(event, act);
      else act();
    },
    { capture: true },
  );
}

const isReload = (decision: string) => decision === "reload" || decision === "forceReload";

/** In a shell, Ctrl+W deletes a word: it must not close the window. */
function isForTerminal({ ctrlKey, shiftKey, altKey, key, target }: KeyboardEvent): boolean {
  if (!ctrlKey || shiftKey || altKey || !/^[a-z]$/i.test(key)) return false;
  return target instanceof Element && target.closest("[data-takes-ctrl-keys]") !== null;
}

/**
 * Leaves a key to the page, which may reload or close something else with it. If the page only keeps
 * the event to itself, the browser does to the page what `act` would.
 */
function afterPage(event: KeyboardEvent, act: () => void): void {
  // Added only now, it comes after every listener of the page.
  addEventListener(
    "keydown",
    (heard) => {
      if (heard === event && !event.defaultPrevented) act();
    },
    { once: true },
  );
}
