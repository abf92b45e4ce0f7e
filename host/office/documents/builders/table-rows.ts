/*
 * Finds the table in a loosely shaped spec and returns its rows as texts, with the header first if
 * there is one. Structured fields go first; Markdown in the text or content is read only when they
 * yield no filled row.
 */
import { isRecord } from "#bridge/shared/json.ts";
import { cellTexts, listOf, type LooseRecord, recordOf } from "./loose-input.ts";
import { markdownRuns, parseMarkdown } from "./markdown.ts";

/** The header and the rows, however a model has passed them. None when there is no table. */
export function tableRowsOf(spec: LooseRecord): string[][] {
  // A list under "table" replaces the spec's own fields, while a record there overrides just those
  // of the same name.
  const { headers, rows, data }: LooseRecord = Array.isArray(spec.table)
    ? { data: spec.table }
    : { ...spec, ...recordOf(spec.table) };
  const records = [...listOf(data), ...listOf(rows)].map((row) => recordOf(row).cells ?? row);
  const [first] = records;
  // Records without headers are headed by the keys of the first: { year: 2024, sales: 5 } gives
  // year and sales.
  const header = headers ?? (isRecord(first) ? Object.keys(first) : undefined);
  const given = [...(header ? [header] : []), ...records].map(cellTexts);
  const found = given.filter((row) => row.length > 0);
  return found.length > 0 ? found : [spec.text, spec.content].flatMap(markdownRows);
}

/** Those of a table in Markdown. */
function markdownRows(text: unknown): string[][] {
  if (typeof text !== "string" || !/^\s*\|.*\|\s*$/m.test(text)) return [];
  return parseMarkdown(text).flatMap((node) =>
    node.type === "table"
      ? node.children.map((row) =>
          row.children.map((cell) =>
            markdownRuns(cell, {})
              .map((run) => run.text)
              .join(""),
          ),
        )
      : [],
  );
}
