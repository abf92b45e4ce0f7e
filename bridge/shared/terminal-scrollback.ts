/** The host keeps this many lines of a terminal, and the window shows as many. */
export const scrollbackLines = 10_000;

/** The end of a text with at most `count` lines; what follows the last line break is one too. */
export function lastLines(text: string, count: number): string {
  let lineEnd = text.length;
  for (let lines = 0; lines < count; lines++) {
    lineEnd = lineEnd > 0 ? text.lastIndexOf("\n", lineEnd - 1) : -1;
    if (lineEnd < 0) return text;
  }
  return text.slice(lineEnd + 1);
}
