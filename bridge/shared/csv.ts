/** Reads CSV as spreadsheet programs write it. Fields are not trimmed; rows may differ in length. */
export function parseCsvRows(
  text: string,
  { delimiter = ",", keepBlankLines = false } = {},
): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let field = "";
  let isQuoted = false;

  const endField = () => {
    row.push(field);
    field = "";
  };
  const endRow = () => {
    endField();
    if (keepBlankLines || row.length > 1 || row[0] !== "") rows.push(row);
    row = [];
  };

  // A byte-order mark would become part of the first column's name.
  for (let at = text.startsWith("\uFEFF") ? 1 : 0; at < text.length; at++) {
    const character = text.charAt(at);
    // After text it is an inch mark, as in 27" monitor, and would swallow all rows up to the next.
    if (character === '"' && (isQuoted || field.trim() === "")) {
      if (isQuoted && text[at + 1] === '"') field += text.charAt(++at);
      else isQuoted = !isQuoted;
    } else if (isQuoted) field += character;
    else if (character === delimiter) endField();
    else if (character === "\n") endRow();
    else if (character !== "\r") field += character;
  }
  if (field !== "" || row.length > 0) endRow();
  return rows;
}
