/// <reference lib="dom" />
import type { PageNotice } from "./settings.ts";
import { decideKeys } from "./shortcuts.ts";

/** Keeps the browser's own shortcuts from working, and reports those of the application menu. */
export function guardKeys(notify: (notice: PageNotice) => void): void {
  const isMac = navigator.platform.startsWith("Mac");
  // Before the page: it may keep an event to itself, and then the browser would act on it.
  addEventListener(
    "keydown",
    (event) => {
      const decision = decideKeys(event, isMac);
      if (!event.isTrusted || !decision) return;
      event.preventDefault();
      if (decision !== "block") notify({ type: "command", command: decision });
    },
    { capture: true },
  );
}
