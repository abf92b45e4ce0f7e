const delimiters = ["\t", ";", ",", "|"];
const linesToCompare = 50;

/** A quoted text may have lines and delimiters of its own. What stands after a digit is an inch mark. */
const withoutQuoted = (text: string) =>
  text.replaceAll(/(?<![^\s;,|\uFEFF])"[^"]*(?:""[^"]*)*"/g, "");

/** Excel for the Mac also writes a carriage return alone. Of two before a line feed, one is too much. */
const lineEnd = /\r\n|\n|\r(?!\r?\n)/;

export const findCsvLineEnd = (text: string): string | undefined =>
  lineEnd.exec(withoutQuoted(text))?.[0];

/**
 * The sign between the fields: the one that most lines have, equally often. Spreadsheet programs write
 * semicolons where the comma is the decimal sign. Undefined when there is only one column.
 */
export function findCsvDelimiter(text: string): string | undefined {
  const lines = withoutQuoted(text)
    .split(lineEnd, linesToCompare)
    .filter((line) => /[^ ]/.test(line));
  const scores = delimiters.map((delimiter) => {
    const counts = Map.groupBy(lines, (line) => line.split(delimiter).length - 1);
    counts.delete(0);
    return Math.max(0, ...[...counts].map(([count, alike]) => count * alike.length));
  });
  const best = Math.max(...scores);
  return best > 0 ? delimiters[scores.indexOf(best)] : undefined;
}

/** Reads CSV as spreadsheet programs write it. Fields are not trimmed; rows may differ in length. */
export function parseCsvRows(
  text: string,
  {
    delimiter = findCsvDelimiter(text) ?? ",",
    keepBlankLines = false,
    onField,
    onRow,
  }: {
    delimiter?: string;
    keepBlankLines?: boolean;
    onField?(text: string, hadQuotes: boolean): void;
    /** With the row as the text has it, without its line end. */
    onRow?(written: string): void;
  } = {},
): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let field = "";
  let isQuoted = false;
  let hadQuotes = false;
  /** To look for it in a long field at each quote would take minutes. */
  let hasText = false;

  const endField = () => {
    onField?.(field, hadQuotes);
    row.push(field);
    field = "";
    hadQuotes = hasText = false;
  };
  const endRow = (at: number) => {
    endField();
    if (keepBlankLines || row.length > 1 || row[0] !== "") {
      rows.push(row);
      onRow?.(text.slice(rowStart, at).replace(/\r+$/, ""));
    }
    row = [];
    rowStart = at + 1;
  };
  const quoted = new RegExp(`"[^"]*(?:""[^"]*)*"[ \\t]*(?=[\\r\\n${delimiter}]|$)`, "y");
  /** One without an end on its line or before a delimiter would swallow all rows up to the next quote. */
  const opensField = (at: number) => {
    quoted.lastIndex = at;
    if (quoted.test(text)) return true;
    return /^"[^"\r\n]*"/.test(text.slice(at));
  };

  const endsRow = (at: number) =>
    text[at] === "\n" || (text[at] === "\r" && !/^\r?\n/.test(text.slice(at + 1, at + 3)));

  // A byte-order mark would become part of the first column's name.
  let rowStart = text.startsWith("\uFEFF") ? 1 : 0;
  for (let at = rowStart; at < text.length; at++) {
    const character = text.charAt(at);
    if (isQuoted && character === '"' && text[at + 1] === '"') field += text.charAt(++at);
    else if (isQuoted && character === '"') isQuoted = false;
    else if (isQuoted) field += character;
    // After text it is an inch mark, as in 27" monitor.
    else if (character === '"' && !hasText && opensField(at)) isQuoted = hadQuotes = hasText = true;
    else if (character === delimiter) endField();
    else if (endsRow(at)) endRow(at);
    else if (character !== "\r") {
      field += character;
      hasText ||= character.trim() !== "";
    }
  }
  if (field !== "" || row.length > 0) endRow(text.length);
  return rows;
}
