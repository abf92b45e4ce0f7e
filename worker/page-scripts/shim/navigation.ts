import type { HistoryEffect } from "#bridge/shared/preview-page/messages.ts";
import { afterSecond, messageOf, textOf } from "../dom.ts";
import { onPanelMessages, postToPanel } from "../panel.ts";

type HistoryOperation = "pushState" | "replaceState";

/** For each report the panel is drawn anew. Two pages that lead to each other in a loop would stall the window. */
const mostReportsInSecond = 10;

export function reportNavigation(): void {
  let lastUrl = location.href;
  let reports = 0;
  let late: HistoryOperation | undefined;
  const endSecond = () => {
    const type = late;
    [reports, late] = [0, undefined];
    if (type) report(type);
  };
  const report = (type: HistoryOperation) => {
    if (reports++ === 0) afterSecond(endSecond);
    if (reports > mostReportsInSecond) {
      late = type;
      return;
    }
    postToPanel({ type, payload: { oldUrl: lastUrl, newUrl: location.href } });
    lastUrl = location.href;
  };

  postToPanel({
    type: "velkrin-studio-document-loaded",
    payload: { newUrl: lastUrl, ...describeLoad() },
  });
  for (const operation of ["pushState", "replaceState"] as const) {
    const original = history[operation].bind(history);
    history[operation] = (state: unknown, title, url) => {
      try {
        original(state, title, url);
        report(operation);
      } catch (error) {
        reportFailure(operation, error, state, url);
      }
    };
  }
  window.addEventListener("popstate", () => report("replaceState"));
  onPanelMessages({
    navigate({ payload: { url, direction } }) {
      if (url) navigateTo(url);
      else if (direction === "forward") history.forward();
      else if (direction === "backward") history.back();
    },
  });
}

/**
 * The timing entry calls it a new page also where one takes the place of the last, as when a server
 * redirects from where the panel has led. "Back" would then lead to the redirect again and again.
 */
function describeLoad(): { historyEffect: HistoryEffect; status?: number } {
  const type = navigation.activation?.navigationType;
  const [entry] = performance.getEntriesByType("navigation");
  return {
    historyEffect: type === "push" || type === "traverse" ? type : "replace",
    status: entry instanceof PerformanceNavigationTiming ? entry.responseStatus : undefined,
  };
}

/** Replaces the location, because the panel keeps a history of its own. */
function navigateTo(url: string): void {
  const target = URL.parse(url, location.href);
  if (!target) console.error("[velkrinStudio-shim] Invalid navigation URL:", url);
  else if (/^https?:$/.test(target.protocol)) location.replace(target);
  else
    console.warn(
      "[velkrinStudio-shim] Blocked navigation to unsafe URL protocol:",
      target.protocol,
    );
}

function reportFailure(
  operation: HistoryOperation,
  error: unknown,
  state: unknown,
  url: string | URL | null | undefined,
): void {
  console.error(`[vite-dev-plugin] Error calling original ${operation}: `, error);
  // A state that the history could not clone can't be posted either.
  const isCloneable = !(error instanceof DOMException && error.name === "DataCloneError");
  postToPanel({
    type: "navigation-error",
    payload: {
      operation,
      message: messageOf(error),
      error: textOf(error),
      stateAttempted: isCloneable ? state : undefined,
      urlAttempted: url?.toString(),
    },
  });
}
