/**
 * What a program shows in a document though it is none of its text, as a model reads it: the number of a clause,
 * the tick or cross before a point, or what is chosen in a form. Or the other way round, a text that nobody sees
 * there. A model that quotes or copies the text may write it back.
 */
export const sideNote = (kind: "number" | "sign" | "choice" | "hidden", text: string): string =>
  `<!-- ${kind}: ${text.replaceAll("-->", "--")} -->`;

export const withoutSideNotes = (text: string): string =>
  text.replaceAll(/ ?<!-- (?:number|sign): .*? -->|<!-- (?:choice|hidden): .*? -->/gs, "");

const hiddenNote = /<!-- hidden: (.*?) -->/gs;

/**
 * What a model quotes for an edit, and the new text, with the hidden words as they stand in the file. Beside them, new
 * ones would be as hidden, or would show them.
 */
export function withHiddenTexts(find: string, replace: string): [find: string, replace: string] {
  const [quoted, kept] = [find, replace].map((text) => text.match(hiddenNote)?.join(" "));
  if (!quoted) return [find, replace];
  if (quoted !== kept && withoutSideNotes(find + replace).trim())
    throw new Error(
      `Keep ${quoted} as it is in the new text. To change or remove what is hidden, quote it alone.`,
    );
  return [find.replaceAll(hiddenNote, "$1"), replace.replaceAll(hiddenNote, "$1")];
}
