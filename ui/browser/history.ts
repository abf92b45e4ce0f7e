/*
 * Keeps the visited pages and the bookmarks in localStorage, and finds suggestions among them.
 * Each change reads the stored list again, puts the changed entry in front, drops its older copy
 * and writes the result to both the React state and the storage. The order of the list carries the
 * recency, so nothing is sorted by time.
 */
import { useState } from "react";
import { z } from "zod";
import { anyCase } from "#bridge/shared/any-case.ts";
import { browserHomePage } from "#bridge/shared/browser-addresses.ts";
import { parseJson } from "#bridge/shared/json.ts";
import { browserHostLabel } from "./addresses.ts";

const storageKey = "morvint.browser.history";
/**
 * Counts only pages without a bookmark; bookmarks have no limit.
 */
const mostEntries = 30;
const mostSuggestions = 6;
/** A page can give itself one of a megabyte, and a few would fill the storage, which all of the window shares. */
const longest = { url: 4_000, title: 200 };

const entrySchema = z.object({
  url: z.string(),
  title: z.string(),
  visitedAt: z.number(),
  isBookmarked: z.boolean().optional(),
});
export type BrowserHistoryEntry = z.infer<typeof entrySchema>;

/**
 * A time of 0 marks a site as never visited, which the address field shows with a globe.
 */
const defaultBrowserSites: BrowserHistoryEntry[] = [
  { title: "Google", url: browserHomePage, visitedAt: 0 },
  { title: "GitHub", url: "https://github.com/", visitedAt: 0 },
  { title: "Stack Overflow", url: "https://stackoverflow.com/", visitedAt: 0 },
  { title: "Reddit", url: "https://www.reddit.com/", visitedAt: 0 },
];

/**
 * Checks the entries one by one, so a broken one costs only itself: of `[7, {…}]` the valid object
 * remains. Anything but an array counts as no history.
 */
function readHistory(): BrowserHistoryEntry[] {
  const stored = parseJson(localStorage.getItem(storageKey) ?? "");
  return Array.isArray(stored)
    ? stored.flatMap((one) => entrySchema.safeParse(one).data ?? [])
    : [];
}

/**
 * The first of several entries with one URL wins, so callers put the newer one in front.
 */
const withoutRepeats = (entries: BrowserHistoryEntry[]) =>
  entries.filter(({ url }, index) => entries.findIndex((one) => one.url === url) === index);

/** The bookmarks, and then the visited pages, the newest first. All windows share them. */
export function useBrowserHistory() {
  const [entries, setEntries] = useState(readHistory);

  // Expects the newest first, as the cut drops entries from the end. The state is set before the
  // write, so this window shows the change even if the storage refuses it.
  function store(sites: BrowserHistoryEntry[]) {
    const bookmarks = sites.filter(({ isBookmarked }) => isBookmarked);
    const others = sites.filter(({ isBookmarked }) => !isBookmarked).slice(0, mostEntries);
    const next = [...bookmarks, ...others];
    setEntries(next);
    try {
      if (next.length > 0) localStorage.setItem(storageKey, JSON.stringify(next));
      else localStorage.removeItem(storageKey);
    } catch {
      // A full storage must not get in the way of browsing.
    }
  }

  // Each reads them afresh: another window may have added to them, or cleared them.
  return {
    entries,
    record(url: string, title = "") {
      if (url.length > longest.url) return;
      const known = readHistory();
      const former = known.find((one) => one.url === url);
      // Spreading the former entry keeps its bookmark. A visit without a title keeps the one known
      // before, and falls back to the host name.
      const visit = {
        ...former,
        url,
        title: title.slice(0, longest.title) || former?.title || browserHostLabel(url),
        visitedAt: Date.now(),
      };
      store(withoutRepeats([visit, ...known]));
    },
    toggleBookmark(url: string) {
      if (url.length > longest.url) return;
      const known = readHistory();
      const site = known.find((one) => one.url === url) ?? {
        url,
        title: browserHostLabel(url),
        visitedAt: Date.now(),
      };
      // A page whose bookmark is removed becomes the first of the ordinary entries, and the next
      // clearing takes it.
      store(withoutRepeats([{ ...site, isBookmarked: !site.isBookmarked }, ...known]));
    },
    clear: () => store(readHistory().filter(({ isBookmarked }) => isBookmarked)),
  };
}

/**
 * The history comes before the default sites, so for a URL in both, the user's own entry and title
 * are kept.
 */
export function suggestSites(typed: string, history: BrowserHistoryEntry[]): BrowserHistoryEntry[] {
  const text = anyCase(typed.trim());
  return withoutRepeats([...history, ...defaultBrowserSites])
    .filter(({ url, title }) => anyCase(url).includes(text) || anyCase(title).includes(text))
    .slice(0, mostSuggestions);
}
