// A lexical scanner for PostgreSQL text: enough to tell code from comments and literals.

export interface SqlStatement {
  sql: string;
  /** The text ended inside a literal, a quoted identifier or a block comment. */
  incomplete: boolean;
}

/** The value of a word is in upper case; `raw` is a quoted identifier as written. */
export type SqlToken =
  | { type: "symbol"; value: string }
  | { type: "word"; value: string; quoted: false }
  | { type: "word"; value: string; quoted: true; raw: string };

interface ScanHandlers {
  /** Returns the index of the last character that it consumed. */
  onNormalChar(found: { char: string; index: number }): number;
  onDoubleQuotedIdentifier?(found: {
    identifier: string;
    startIndex: number;
    endIndex: number;
  }): void;
}

// These follow PostgreSQL's own lexer: where the two disagree, a literal can hide a statement.
const dollarTag = /\$(?:[A-Za-z_\P{ASCII}][\w\P{ASCII}]*)?\$/uy;
const word = /(?!\s)[A-Za-z_\P{ASCII}][\w$\P{ASCII}]*/uy;
const lineComment = /--[^\n\r]*/y;
/** Two literals with only a line break between them are one. */
const literalContinuation = /'[ \t\f]*(?:--[^\n\r]*)?[\n\r](?:[ \t\n\r\f]|--[^\n\r]*[\n\r])*'/y;
const unterminated = -1;

/** Walks the text once. Returns whether it ends inside something that needs closing. */
function scanSql(sql: string, handlers: ScanHandlers): boolean {
  for (let index = 0; index < sql.length; index++) {
    const char = sql.charAt(index);
    const end = endOfConstruct(sql, index);
    if (end === unterminated) return true;
    if (end !== undefined && char === '"') {
      const identifier = sql.slice(index + 1, end).replaceAll('""', '"');
      handlers.onDoubleQuotedIdentifier?.({ identifier, startIndex: index, endIndex: end });
    }
    index = end ?? handlers.onNormalChar({ char, index });
  }
  return false;
}

/** The last index of the comment or quoted text that begins at `start`, if one does. */
function endOfConstruct(sql: string, start: number): number | undefined {
  const char = sql.charAt(start);
  if (char === "'" || char === '"') return endOfQuoted(sql, start, char);
  if ("Ee".includes(char) && sql[start + 1] === "'") return endOfEscapeString(sql, start + 1);
  if (sql.startsWith("/*", start)) return endOfBlockComment(sql, start);
  const comment = char === "-" && matchAt(lineComment, sql, start);
  if (comment) return start + comment.length - 1;
  const tag = char === "$" && matchAt(dollarTag, sql, start);
  if (!tag) return undefined;
  const closing = sql.indexOf(tag, start + tag.length);
  return closing === -1 ? unterminated : closing + tag.length - 1;
}

function endOfQuoted(sql: string, start: number, quote: string): number {
  let end = sql.indexOf(quote, start + 1);
  while (end !== -1 && sql[end + 1] === quote) end = sql.indexOf(quote, end + 2);
  return end === -1 ? unterminated : end;
}

/** In `E'...'` a backslash escapes the next character, also a quote. */
function endOfEscapeString(sql: string, start: number): number {
  for (let index = start + 1; index < sql.length; index++) {
    if (sql[index] === "\\" || sql.startsWith("''", index)) index++;
    else if (sql[index] === "'") {
      const continuation = matchAt(literalContinuation, sql, index);
      if (!continuation) return index;
      index += continuation.length - 1;
    }
  }
  return unterminated;
}

/** Block comments nest. */
function endOfBlockComment(sql: string, start: number): number {
  const marker = /\/\*|\*\//g;
  marker.lastIndex = start;
  let depth = 0;
  for (let found = marker.exec(sql); found; found = marker.exec(sql)) {
    depth += found[0] === "/*" ? 1 : -1;
    if (depth === 0) return found.index + 1;
  }
  return unterminated;
}

function matchAt(sticky: RegExp, text: string, index: number): string | undefined {
  sticky.lastIndex = index;
  return sticky.exec(text)?.[0];
}

export function splitSqlStatements(sql: string): SqlStatement[] {
  const statements: SqlStatement[] = [];
  let start = 0;
  const incomplete = scanSql(sql, {
    onNormalChar({ char, index }) {
      if (char === ";") {
        statements.push({ sql: sql.slice(start, index), incomplete: false });
        start = index + 1;
      }
      // A word is skipped whole: a "$" or an "E" inside it begins no literal.
      return index + (matchAt(word, sql, index) ?? char).length - 1;
    },
  });
  statements.push({ sql: sql.slice(start), incomplete });
  return statements.filter((statement) => statement.incomplete || statement.sql.trim() !== "");
}

/** Words and the symbols that give structure. Literals, numbers and operators make no token. */
export function tokenizeSql(sql: string): SqlToken[] {
  const tokens: SqlToken[] = [];
  scanSql(sql, {
    onNormalChar({ char, index }) {
      if ("(),;.".includes(char)) tokens.push({ type: "symbol", value: char });
      const found = matchAt(word, sql, index);
      if (!found) return index;
      tokens.push({ type: "word", value: found.toUpperCase(), quoted: false });
      return index + found.length - 1;
    },
    onDoubleQuotedIdentifier({ identifier }) {
      tokens.push({ type: "word", value: identifier.toUpperCase(), quoted: true, raw: identifier });
    },
  });
  return tokens;
}
