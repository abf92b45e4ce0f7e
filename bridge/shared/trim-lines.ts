/** Without the blank lines around a text. Its first line keeps its indent, which often has a meaning. */
export const trimLines = (text: string): string => text.trimEnd().replace(/^(?:[^\S\n]*\n)+/, "");
