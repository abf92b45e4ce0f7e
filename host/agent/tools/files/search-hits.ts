import { countOf } from "#bridge/shared/count-of.ts";
import { anyCasePattern } from "#bridge/shared/any-case.ts";
import type { FoundFile } from "#host/apps/text-search.ts";
import { isGeneratedFile } from "#host/base/generated-files.ts";
import { fitLines } from "#bridge/shared/fit-lines.ts";
import { listPathCounts } from "./path-counts.ts";

const maxLineLength = 240;

/**
 * One line for each match; over `maxLength` still every file, with the number of its matches. Lock
 * files and the like are left out beside others: one may hold more matches than the whole code.
 */
export function formatSearchHits(hits: FoundFile[], maxLength: number): string {
  const written = hits.filter(({ path }) => !isGeneratedFile(path));
  if (written.length === 0 || written.length === hits.length) return formatFiles(hits, maxLength);
  const generated = hits.filter((hit) => !written.includes(hit)).map(({ path }) => path);
  const shown = generated.length > 3 ? `${generated.length} generated files` : generated.join(", ");
  const note = `[Also in ${shown}. Search there with path.]`;
  return `${formatFiles(written, maxLength - note.length - 1)}\n${note}`;
}

function formatFiles(hits: FoundFile[], maxLength: number): string {
  const files = hits.toSorted((a, b) => a.path.localeCompare(b.path));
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

/** All matches within long lines: most electronic invoices have only one, with a picture of themselves before the rest. */
export function withEachMatch({ path, lines }: FoundFile, query: string): FoundFile {
  const pattern = new RegExp(anyCasePattern(query), "gi");
  const parts = lines.flatMap((line) => {
    if (line.text.length <= maxLineLength) return line;
    // What is looked for mostly stands behind its match, as a price behind its tag. Whatever is shown twice, a model
    // may count twice.
    const around = maxLineLength / 4;
    const found: typeof lines = [];
    let end = 0;
    for (const { index: at } of line.text.matchAll(pattern)) {
      if (at + around <= end) continue;
      const start = Math.max(0, at - around, Math.min(at, end));
      end = start + maxLineLength;
      found.push({ ...line, text: line.text.slice(start, end), at: at - start });
    }
    return found.length > 1 ? found : line;
  });
  return { path, lines: parts };
}

/** Minified code has lines of any length. */
function partAround(text: string, at: number): string {
  if (text.length <= maxLineLength) return text;
  const start = Math.max(0, at - maxLineLength / 2);
  return text.slice(start, start + maxLineLength);
}
