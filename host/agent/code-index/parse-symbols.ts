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

/** The patterns would take too long on the lines of minified code. */
const maxLineLength = 2000;
/** How often each line may be part of a declaration, on average. Ends the search in broken code. */
const maxDepth = 20;

const keywords = new Set(
  `if for while switch catch else do try finally return function with await async new typeof
  instanceof in of delete void yield class extends import export default this super throw`.split(
    /\s+/,
  ),
);

const identifier = String.raw`[\p{ID_Start}_$][\p{ID_Continue}$]*`;
const call = new RegExp(String.raw`(?<![\p{ID_Continue}$])(${identifier})\s*\(`, "gu");

interface Pattern {
  kind: string;
  /** Ends with the name, or right before the parameters or the value. */
  start: RegExp;
  /** What must follow the parameters. */
  afterParameters?: RegExp;
  endsWithBlock: boolean;
}

const withBlock = (kind: string, start: string, afterParameters?: RegExp): Pattern => ({
  kind,
  start: new RegExp(start, "u"),
  afterParameters,
  endsWithBlock: true,
});

const patterns: Pattern[] = [
  withBlock(
    "method",
    String.raw`^\s*(?:(?:public|private|protected|static|override|async|get|set)\s+)*(${identifier})\s*(?:<[^()]*>)?(?=\()`,
    /\s*(?::[^={;]*)?\{/y,
  ),
  withBlock("function", String.raw`\bfunction\s*\*?\s*(${identifier})`),
  withBlock("class", String.raw`\bclass\s+(${identifier})`),
  withBlock("interface", String.raw`\binterface\s+(${identifier})`),
  withBlock("enum", String.raw`\benum\s+(${identifier})`),
  {
    kind: "type",
    start: new RegExp(String.raw`\btype\s+(${identifier})\s*(?:<.*>\s*)?=`, "u"),
    endsWithBlock: false,
  },
  {
    kind: "variable",
    start: new RegExp(
      String.raw`\b(?:const|let|var)\s+(${identifier})\s*(?::(?:[^=]|=>)*?)?=\s*(?:async\s*)?(?=function\b|[(<]|${identifier}\s*=>)`,
      "u",
    ),
    afterParameters: /\s*(?::[^=;]*)?=>/y,
    endsWithBlock: false,
  },
];

/** Finds the declarations of a script by patterns: fast, and without a compiler. */
export function parseFileSymbols(text: string): ParsedSymbol[] {
  const code = blankCommentsAndStrings(text);
  const symbols: ParsedSymbol[] = [];
  let [start, depth, budget] = [0, 0, text.length * maxDepth];
  for (const [index, line] of code.split("\n").entries()) {
    for (const { kind, start: pattern, afterParameters, endsWithBlock } of patterns) {
      const match = budget > 0 ? pattern.exec(line.slice(0, maxLineLength)) : null;
      const name = match?.[1] ?? "";
      if (!match || keywords.has(name) || (kind === "method" && depth === 0)) continue;
      const from = start + match.index + match[0].length;
      if (afterParameters && !hasAfterParameters(code, from, afterParameters)) continue;
      const end = endOfDeclaration(code, from, endsWithBlock);
      if (end === undefined) continue;
      budget -= end - start;
      const source = text.slice(start, end).trimEnd();
      symbols.push({
        name,
        kind: kind === "function" && depth > 0 ? "method" : kind,
        source,
        startLine: index + 1,
        endLine: index + source.split("\n").length,
        signature: source.split("\n", 1)[0]?.trim() || name,
        dependencies: calledNames(code.slice(from, end), name),
      });
    }
    for (const [brace] of line.matchAll(/[{}]/g))
      depth = Math.max(0, depth + (brace === "{" ? 1 : -1));
    start += line.length + 1;
  }
  return symbols;
}

/** True for a value that begins without brackets. */
function hasAfterParameters(code: string, from: number, pattern: RegExp): boolean {
  if (!/[(<]/.test(code[from] ?? "")) return true;
  let depth = 0;
  for (const { 0: bracket, index } of code.slice(from, from + maxLineLength).matchAll(/[()]/g)) {
    depth += bracket === "(" ? 1 : -1;
    pattern.lastIndex = from + index + 1;
    if (depth === 0) return pattern.test(code);
  }
  return false;
}

/** The end of a block or statement; undefined when the statement ends without the block. */
function endOfDeclaration(code: string, from: number, endsWithBlock: boolean): number | undefined {
  const sign = /[()[\]{};\n]/g;
  let depth = 0;
  sign.lastIndex = from;
  for (let match = sign.exec(code); match; match = sign.exec(code)) {
    const { 0: found, index } = match;
    if (/[([{]/.test(found)) depth++;
    else if (/[)\]}]/.test(found)) {
      if (--depth < 0) return endsWithBlock ? undefined : index;
      // Else it belongs to the type of the result.
      const isEnd =
        endsWithBlock && found === "}" && !/^[ \t]*[>|&[{]/.test(code.slice(index + 1, index + 9));
      if (depth === 0 && isEnd) return index + 1;
    } else if (depth === 0 && (found === ";" || !goesOnAfter(code, index)))
      return endsWithBlock ? undefined : index + Number(found === ";");
  }
  return code.length;
}

/** Whether a statement goes on after this line break. */
function goesOnAfter(code: string, index: number): boolean {
  const before = code.slice(Math.max(0, index - 200), index).trimEnd();
  const after = code.slice(index, index + 200).trimStart();
  return (
    /(?:^|=>|[=|&?:,+*<-])$/.test(before) || /^(?:[|&?:.=>{]|extends\b|implements\b)/.test(after)
  );
}

function calledNames(body: string, ownName: string): string[] {
  const names = new Set(Array.from(body.matchAll(call), ([, name = ""]) => name));
  return [...names].filter((name) => name !== ownName && !keywords.has(name)).toSorted();
}
