/** A quoted part, an escaped character, or plain text. Whatever else stands there is for a shell. */
const wordPart = /'([^']*)'|"((?:[^"\\$`]|\\.)*)"|\\([^\n])|([^\s'"\\|&;<>()$`*?[]+)/sy;
const isWindows = process.platform === "win32";

/** The words of a command line as a shell reads them; undefined for one that only a shell can run. */
export function splitCommandLine(line: string): string[] | undefined {
  // There a backslash is a part of a path.
  const text = (isWindows ? line.replaceAll("\\", "\\\\") : line).trim();
  const words: string[] = [];
  let at = 0;
  while (at < text.length) {
    // Another line is another command.
    const gap = /^[^\S\n]*/.exec(text.slice(at))?.[0].length ?? 0;
    at += gap;
    if (gap > 0 || words.length === 0) {
      // The home folder, or a comment.
      if (/[~#]/.test(text.charAt(at))) return undefined;
      words.push("");
    }
    wordPart.lastIndex = at;
    const found = wordPart.exec(text);
    if (!found) return undefined;
    const [whole, single, double, escaped, plain] = found;
    const part = single ?? double?.replace(/\\(["\\$`])/g, "$1") ?? escaped ?? plain ?? "";
    words.push(words.pop() + part);
    at += whole.length;
  }
  // "CI=1 npm test" sets a variable first.
  return /^\w+=/.test(line.trim()) ? undefined : words;
}
