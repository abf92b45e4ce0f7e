/** Shows where each argument begins and ends. */
const quoted = (word: string) =>
  /^[\w@%+=:,./-]+$/.test(word) ? word : `'${word.replaceAll("'", String.raw`'\''`)}'`;

/** A program and its arguments as one would type them into a shell. */
export const commandLine = (words: readonly string[]): string => words.map(quoted).join(" ");
