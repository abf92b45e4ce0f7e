import { useState } from "react";
import { z } from "zod";
import { anyCase } from "#bridge/shared/any-case.ts";
import { browserHomePage } from "#bridge/shared/browser-addresses.ts";
import { parseJson } from "#bridge/shared/json.ts";
import { browserHostLabel } from "./addresses.ts";

const storageKey = "morvint.browser.history";
const mostEntries = 30;
const mostSuggestions = 6;
/** A page can give itself one of a megabyte, and a few would fill the storage, which all of the window shares. */
const longest = { url: 4_000, title: 200 };

const entrySchema = z.object({ url: z.string(), title: z.string(), visitedAt: z.number() });
export type BrowserHistoryEntry = z.infer<typeof entrySchema>;

const defaultBrowserSites: BrowserHistoryEntry[] = [
  { title: "Google", url: browserHomePage, visitedAt: 0 },
  { title: "GitHub", url: "https://github.com/", visitedAt: 0 },
  { title: "Stack Overflow", url: "https://stackoverflow.com/", visitedAt: 0 },
  { title: "Reddit", url: "https://www.reddit.com/", visitedAt: 0 },
];

function readHistory(): BrowserHistoryEntry[] {
  const stored = parseJson(localStorage.getItem(storageKey) ?? "");
  return Array.isArray(stored)
    ? stored.flatMap((one) => entrySchema.safeParse(one).data ?? [])
    : [];
}

const withoutRepeats = (entries: BrowserHistoryEntry[]) =>
  entries.filter(({ url }, index) => entries.findIndex((one) => one.url === url) === index);

/** The visited pages, the newest first. All windows share them. */
export function useBrowserHistory() {
  const [entries, setEntries] = useState(readHistory);
  return {
    entries,
    record(url: string, title = "") {
      if (url.length > longest.url) return;
      // Read afresh: another window may have added to them, or cleared them.
      const known = readHistory();
      const knownTitle = known.find((one) => one.url === url)?.title;
      const visit = {
        url,
        title: title.slice(0, longest.title) || knownTitle || browserHostLabel(url),
        visitedAt: Date.now(),
      };
      const next = withoutRepeats([visit, ...known]).slice(0, mostEntries);
      setEntries(next);
      try {
        localStorage.setItem(storageKey, JSON.stringify(next));
      } catch {
        // A full storage must not get in the way of browsing.
      }
    },
    clear() {
      setEntries([]);
      localStorage.removeItem(storageKey);
    },
  };
}

export function suggestSites(typed: string, history: BrowserHistoryEntry[]): BrowserHistoryEntry[] {
  const text = anyCase(typed.trim());
  return withoutRepeats([...history, ...defaultBrowserSites])
    .filter(({ url, title }) => anyCase(url).includes(text) || anyCase(title).includes(text))
    .slice(0, mostSuggestions);
}
