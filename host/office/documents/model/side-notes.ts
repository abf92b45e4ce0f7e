/**
 * What a program shows in a document though it is none of its text, as a model reads it: the number of a clause,
 * or what is chosen in a form. A model that quotes or copies the text may write it back.
 */
export const sideNote = (kind: "number" | "choice", text: string): string =>
  `<!-- ${kind}: ${text} -->`;

export const withoutSideNotes = (text: string): string =>
  text.replaceAll(/ ?<!-- number: .*? -->|<!-- choice: .*? -->/g, "");
