const blank = (text: string) => text.replace(/[^\r\n]+/g, (run) => " ".repeat(run.length));

/**
 * Replaces every comment and string literal by blanks, keeping offsets and line breaks. The code
 * in a template literal's `${...}` stays.
 */
export function blankCommentsAndStrings(source: string): string {
  const token = /\/\/|\/\*|['"`{}]/g;
  /** For each open brace, whether a template literal goes on where it closes. */
  const openBraces: boolean[] = [];
  let result = "";

  for (let match = token.exec(source); match; match = token.exec(source)) {
    const [opener] = match;
    let start = match.index;
    if (opener === "{") openBraces.push(false);
    if (opener === "{" || (opener === "}" && !openBraces.pop())) continue;

    const end = endOfLiteral(source, opener === "}" ? "`" : opener, token.lastIndex);
    if (opener === "}") start++;
    result += source.slice(result.length, start) + blank(source.slice(start, end.offset));
    token.lastIndex = end.offset;
    if (end.opensInterpolation) {
      openBraces.push(true);
      token.lastIndex += "${".length;
    }
  }
  return result + source.slice(result.length);
}

function endOfLiteral(source: string, opener: string, from: number) {
  const closer = { "//": "\n", "/*": "*/" }[opener];
  if (closer) {
    const at = source.indexOf(closer, from);
    return { offset: at === -1 ? source.length : at + closer.length };
  }
  for (let at = from; at < source.length; at++) {
    if (source[at] === "\\") at++;
    else if (source[at] === opener) return { offset: at + 1 };
    else if (opener === "`" && source.startsWith("${", at))
      return { offset: at, opensInterpolation: true };
  }
  return { offset: source.length };
}
