/*
 * Tells the panel that picking can begin as soon as the parsed body holds an element with an id
 * attribute: it looks once, and if there is none, watches the body until one turns up or a minute
 * has passed.
 */
import { idAttribute, whenParsed } from "../dom.ts";
import { postToPanel } from "../panel.ts";
import { taggedSelector } from "./find-target.ts";

const waitMs = 60_000;

/** Tells the panel, once, that the page has something to pick. Apps render that long after load. */
export function announceReadiness(): void {
  whenParsed(() => {
    if (document.body) setTimeout(waitForTaggedElement, 0);
    else
      console.error(
        "VelkrinStudio component selector initialization failed: document.body not found.",
      );
  });
}

function waitForTaggedElement(): void {
  if (announceIfTagged()) return;
  console.debug("VelkrinStudio component selector waiting for tagged elements to appear...");
  const observer = new MutationObserver(() => {
    if (!announceIfTagged()) return;
    observer.disconnect();
    clearTimeout(timer);
  });
  // An element may also get its id after it was added, so changes of that attribute count too.
  observer.observe(document.body, {
    subtree: true,
    childList: true,
    attributeFilter: [idAttribute],
  });
  // The observer's callback uses this constant, but runs only after the current script has ended,
  // when it is set.
  const timer = setTimeout(() => {
    observer.disconnect();
    console.warn(
      "VelkrinStudio component selector not initialized because no DOM elements were tagged",
    );
  }, waitMs);
}

function announceIfTagged(): boolean {
  if (!document.body.querySelector(taggedSelector)) return false;
  postToPanel({ type: "velkrin-studio-component-selector-initialized" });
  console.debug("VelkrinStudio component selector initialized");
  return true;
}
