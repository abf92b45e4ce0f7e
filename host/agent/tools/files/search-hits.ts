import { countOf } from "#bridge/shared/count-of.ts";
import type { searchLines } from "#host/apps/text-search.ts";
import { isGeneratedFile } from "#host/base/generated-files.ts";
import { fitLines } from "../../tool-set/fit.ts";
import { listPathCounts } from "./path-counts.ts";

type Hits = Awaited<ReturnType<typeof searchLines>>;

const maxLineLength = 240;

/** One line for each match; over `maxLength` still every file, with the number of its matches. */
export function formatSearchHits(hits: Hits, maxLength: number): string {
  const files = hits.toSorted(
    (a, b) =>
      Number(isGeneratedFile(a.path)) - Number(isGeneratedFile(b.path)) ||
      a.path.localeCompare(b.path),
  );
  const matches = files.flatMap(({ path, lines }) =>
    lines.map(({ line, text, at }) => `${path}:${line}: ${partAround(text, at)}`),
  );
  if (matches.join("\n").length <= maxLength) return matches.join("\n");

  const counts = files.map(({ path, lines }) => ({ path, count: lines.length }));
  const head = [
    `${matches.length} matches in ${countOf(files.length, "file")}:`,
    listPathCounts(counts, maxLength / 2),
    "",
    "",
  ].join("\n");
  const describeRest = (shown: number) =>
    `[${matches.length - shown} more matches. Search for a longer text, or with path in one of these files or folders.]`;
  return head + fitLines(matches, maxLength - head.length, describeRest);
}

/** Minified code has lines of any length. */
function partAround(text: string, at: number): string {
  if (text.length <= maxLineLength) return text;
  const start = Math.max(0, at - maxLineLength / 2);
  return text.slice(start, start + maxLineLength).toWellFormed();
}
