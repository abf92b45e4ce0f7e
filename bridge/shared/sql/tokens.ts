// Questions about the tokens of one statement that both classifications ask.
import type { SqlToken } from "./scanner.ts";

/** The value of an unquoted word. */
export function keywordOf(token: SqlToken | undefined): string | undefined {
  return token?.type === "word" && !token.quoted ? token.value : undefined;
}

export function keywordsOf(tokens: SqlToken[]): string[] {
  return tokens.map(keywordOf).filter((keyword) => keyword !== undefined);
}

/** The tokens outside of all parentheses. */
export function topLevelTokens(tokens: SqlToken[]): SqlToken[] {
  let depth = 0;
  return tokens.filter(({ value }) => {
    if (value === "(") depth++;
    else if (value === ")") depth = Math.max(0, depth - 1);
    else return depth === 0;
    return false;
  });
}

const isAnalyze = (keyword?: string) => keyword === "ANALYZE" || keyword === "ANALYSE";

/** The statement that an EXPLAIN really runs; undefined when it only plans. */
export function executedByExplain(tokens: SqlToken[]): SqlToken[] | undefined {
  const rest = tokens.slice(tokens.findIndex((token) => keywordOf(token) === "EXPLAIN") + 1);
  if (isAnalyze(keywordOf(rest[0]))) return rest.slice(keywordOf(rest[1]) === "VERBOSE" ? 2 : 1);
  if (rest[0]?.value !== "(") return undefined;

  const end = indexOfClosingParenthesis(rest);
  const options = topLevelTokens(rest.slice(1, end)).map(keywordOf);
  const analyzes = options.some(
    (option, index) =>
      isAnalyze(option) && !["FALSE", "OFF", "NO"].includes(options[index + 1] ?? ""),
  );
  return analyzes ? rest.slice(end + 1) : undefined;
}

function indexOfClosingParenthesis(tokens: SqlToken[]): number {
  let depth = 0;
  for (const [index, { value }] of tokens.entries()) {
    if (value === "(") depth++;
    if (value === ")" && --depth === 0) return index;
  }
  return tokens.length;
}

const callingCommands = new Set([
  "SELECT",
  "WITH",
  "INSERT",
  "UPDATE",
  "DELETE",
  "MERGE",
  "VALUES",
  "COPY",
]);

/** The functions that running the statement calls, with the schema where one is named. */
export function calledFunctions(tokens: SqlToken[]): { name: string; schema?: string }[] {
  const [command = ""] = keywordsOf(tokens);
  const runs = callingCommands.has(command) || (command === "EXPLAIN" && executedByExplain(tokens));
  if (!runs) return [];
  return tokens.flatMap((token, index) => {
    const name = token.value === "(" && nameOf(tokens[index - 1]);
    if (!name) return [];
    return {
      name,
      schema: tokens[index - 2]?.value === "." ? nameOf(tokens[index - 3]) : undefined,
    };
  });
}

/** A quoted name with capitals is another name than the unquoted one. */
function nameOf(token: SqlToken | undefined): string | undefined {
  if (token?.type !== "word") return undefined;
  return !token.quoted || token.raw === token.raw.toLowerCase() ? token.value : undefined;
}
