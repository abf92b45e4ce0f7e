import { blankCommentsAndStrings } from "./blank-literals.ts";

export interface ParsedSymbol {
  name: string;
  kind: string;
  /** From the beginning of the declaration's line to its end. */
  source: string;
  startLine: number;
  endLine: number;
  signature: string;
  /** The names that its body calls. */
  dependencies: string[];
}

/** `body` is the column of the opening brace; -1 for a declaration that ends with its line. */
interface Candidate {
  name: string;
  kind: string;
  body: number;
}

/** The patterns would take too long on the lines of minified code. */
const maxLineLength = 2000;
/** Each symbol holds its whole source, so that of a line is kept as often as it is deep. */
const maxDepth = 20;

const keywords = new Set(
  `if for while switch catch else do try finally return function with await async new typeof
  instanceof in of delete void yield class extends import export default this super throw`.split(
    /\s+/,
  ),
);

const identifier = String.raw`[A-Za-z_$][\w$]*`;
const patterns = {
  method: new RegExp(String.raw`^\s*(${identifier})\s*\([^()]*\)\s*(?::[^{=;]*)?\{`),
  function: new RegExp(String.raw`function\s+(${identifier})`),
  class: new RegExp(String.raw`class\s+(${identifier})`),
  type: new RegExp(String.raw`(interface|type|enum)\s+(${identifier})`),
  variable: new RegExp(
    String.raw`(?:const|let|var)\s+(${identifier})\s*(?::[^=]*)?=\s*(?:async\s*)?(?:function\b|(?:\([^)]*\)|${identifier})\s*=>)`,
  ),
  call: new RegExp(String.raw`(?<![\w$])(${identifier})\s*\(`, "g"),
};

/** Finds the declarations of a script by patterns: fast, and without a compiler. */
export function parseFileSymbols(text: string): ParsedSymbol[] {
  const code = blankCommentsAndStrings(text);
  const symbols: ParsedSymbol[] = [];
  let [start, depth] = [0, 0];
  for (const [index, line] of code.split("\n").entries()) {
    const seen = new Set<string>();
    const candidates =
      depth > maxDepth ? [] : findSymbolCandidates(line.slice(0, maxLineLength), depth);
    for (const { name, kind, body } of candidates) {
      if (seen.has(`${kind} ${name}`)) continue;
      seen.add(`${kind} ${name}`);
      const end = body === -1 ? start + line.length : endOfBlock(code, start + body);
      const source = text.slice(start, end).trimEnd();
      symbols.push({
        name,
        kind,
        source,
        startLine: index + 1,
        endLine: index + source.split("\n").length,
        signature: source.split("\n", 1)[0]?.trim() || name,
        dependencies: calledNames(code.slice(start + Math.max(body, 0), end), name),
      });
    }
    for (const [brace] of line.matchAll(/[{}]/g))
      depth = Math.max(0, depth + (brace === "{" ? 1 : -1));
    start += line.length + 1;
  }
  return symbols;
}

function* findSymbolCandidates(line: string, depth: number): Generator<Candidate> {
  const body = findBodyBrace(line);
  const nameBy = (pattern: RegExp) => pattern.exec(line)?.[1];

  const method = depth > 0 && nameBy(patterns.method);
  if (method && !keywords.has(method)) yield { name: method, kind: "method", body };

  const fn = body >= 0 && nameBy(patterns.function);
  if (fn) yield { name: fn, kind: depth > 0 ? "method" : "function", body };

  const className = body >= 0 && nameBy(patterns.class);
  if (className) yield { name: className, kind: "class", body };

  const [, kind, typeName] = patterns.type.exec(line) ?? [];
  if (kind && typeName) yield { name: typeName, kind, body };

  const variable = (body >= 0 || line.includes("=>")) && nameBy(patterns.variable);
  if (variable) yield { name: variable, kind: "variable", body };
}

/** The first brace of a line, unless that one only destructures a parameter. */
function findBodyBrace(line: string): number {
  let parentheses = 0;
  for (const { 0: sign, index } of line.matchAll(/[(){]/g)) {
    if (sign === "{" && parentheses <= 0) return index;
    if (sign !== "{") parentheses += sign === "(" ? 1 : -1;
  }
  return line.indexOf("{");
}

function endOfBlock(code: string, opening: number): number {
  let depth = 0;
  for (let at = opening; at < code.length; at++) {
    if (code[at] === "{") depth++;
    else if (code[at] === "}" && --depth === 0) return at + 1;
  }
  return code.length;
}

function calledNames(body: string, ownName: string): string[] {
  const names = new Set(Array.from(body.matchAll(patterns.call), ([, name = ""]) => name));
  return [...names].filter((name) => name !== ownName && !keywords.has(name)).toSorted();
}
