/**
 * What a program shows in a document though it is none of its text, as a model reads it: the number of a clause,
 * the tick or cross before a point, or what is chosen in a form. Or the other way round, a text that nobody sees
 * there. A model that quotes or copies the text may write it back.
 */
export const sideNote = (kind: "number" | "sign" | "choice" | "hidden", text: string): string =>
  `<!-- ${kind}: ${text.replaceAll("-->", "--")} -->`;

export const withoutSideNotes = (text: string): string =>
  text.replaceAll(/ ?<!-- (?:number|sign): .*? -->|<!-- (?:choice|hidden): .*? -->/gs, "");
