const blank = (text: string) => text.replace(/[^\r\n]+/g, (run) => " ".repeat(run.length));

/**
 * A slash where a value begins. In JSX, one follows `<`, `}` or a name, or ends a tag. One that divides may
 * follow TypeScript's `!`, or begin a line, before a blank.
 */
const regularExpression = String.raw`(?<=(?:[(,=:[&|?;{]|(?<![\w$)\]])!|=>|\breturn)[ \t]*|^\s*(?!\/\s))\/(?!>)(?:\\.|\[(?:\\.|[^\]\\\n])*\]|[^\\/[\n])+\/`;

/**
 * Replaces every comment and regular expression, and what is between the quotes of a string, by blanks,
 * keeping offsets and line breaks. The code in a template literal's `${...}` stays.
 */
export function blankCommentsAndStrings(source: string): string {
  const token = new RegExp(`//|/\\*|${regularExpression}|['"\`{}]`, "gm");
  /** For each open brace, whether a template literal goes on where it closes. */
  const openBraces: boolean[] = [];
  let result = "";

  for (let match = token.exec(source); match; match = token.exec(source)) {
    const [opener] = match;
    if (opener.length > 2) {
      result += source.slice(result.length, match.index) + blank(opener);
      continue;
    }
    if (opener === "{") openBraces.push(false);
    if (opener === "{" || (opener === "}" && !openBraces.pop())) continue;

    const start = opener.startsWith("/") ? match.index : token.lastIndex;
    const { end, next } = endOfLiteral(source, opener === "}" ? "`" : opener, token.lastIndex);
    result += source.slice(result.length, start) + blank(source.slice(start, end));
    token.lastIndex = next;
    if (source.slice(end, next) === "${") openBraces.push(true);
  }
  return result + source.slice(result.length);
}

/** Where the text ends, and where the code goes on. */
function endOfLiteral(source: string, opener: string, from: number) {
  const closer = { "//": "\n", "/*": "*/" }[opener];
  if (closer) {
    const at = source.indexOf(closer, from);
    const end = at === -1 ? source.length : at + closer.length;
    return { end, next: end };
  }
  for (let at = from; at < source.length; at++) {
    if (source[at] === "\\") at++;
    else if (source[at] === opener) return { end: at, next: at + 1 };
    else if (opener === "`" && source.startsWith("${", at)) return { end: at, next: at + 2 };
    // An apostrophe in the text of a page.
    else if (opener !== "`" && source[at] === "\n") return { end: at, next: at };
  }
  return { end: source.length, next: source.length };
}
