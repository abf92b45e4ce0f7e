import type { ConsoleEntry } from "#ui/shared/app-run/console-entries.ts";

export interface ConsoleFilters {
  level: ConsoleEntry["level"] | "all";
  type: ConsoleEntry["type"] | "all";
  /** Empty for all sources. */
  source: string;
}

export const noFilters: ConsoleFilters = { level: "all", type: "all", source: "" };

/** In time order: the server's lines arrive in batches, after page lines that are newer. */
export function filterEntries(
  entries: readonly ConsoleEntry[],
  { level, type, source }: ConsoleFilters,
): ConsoleEntry[] {
  return entries
    .filter(
      (entry) =>
        (level === "all" || level === entry.level) &&
        (type === "all" || type === entry.type) &&
        (source === "" || source === entry.sourceName),
    )
    .toSorted((a, b) => a.timestamp - b.timestamp);
}

export function listSources(entries: readonly ConsoleEntry[]): string[] {
  return [...new Set(entries.flatMap(({ sourceName }) => sourceName || []))].toSorted();
}
