import { onPanelMessages, postToPanel } from "../panel.ts";
import type { Entries } from "./kept-entries.ts";
import { loadAndGoOn } from "./typed-fields.ts";

/** Goes with the frame, so no later page takes a look for the present app. */
const mark = / look:(\d+)$/;
const formerNames = "morvint-names-before-look";

/** The pages of this frame show these entries from now on, until the end of the look. */
export function beginLook(entries: Entries, at: number): void {
  endLook();
  sessionStorage.setItem(formerNames, JSON.stringify(Object.keys(sessionStorage)));
  for (const [name, value] of Object.entries(entries)) sessionStorage.setItem(name, value);
  window.name += ` look:${at}`;
}

function endLook(): void {
  window.name = window.name.replace(mark, "");
  const former = sessionStorage.getItem(formerNames);
  if (former === null) return;
  const names = JSON.parse(former) as string[];
  for (const name of Object.keys(sessionStorage))
    if (!names.includes(name)) sessionStorage.removeItem(name);
}

/**
 * An older version that the user only looks at may not know his entries in their present form, and would save over them. So
 * its code gets the storage of the session in place of the browser's. Returns false for any other page.
 */
export function goOnLooking(): boolean {
  const [, at] = mark.exec(window.name) ?? [];
  if (at === undefined) {
    endLook();
    return false;
  }
  Object.defineProperty(window, "localStorage", { get: () => sessionStorage });
  onPanelMessages({
    "morvint-code-went-back"(codeReturn) {
      // A restore of this version has its time.
      if (codeReturn.isLook && `${codeReturn.at}` === at) return;
      endLook();
      // The next page is told, too.
      loadAndGoOn();
    },
    "morvint-list-copies": () => postToPanel({ type: "morvint-page-has-copies", copies: [] }),
  });
  return true;
}
