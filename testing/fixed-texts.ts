import { readFileSync } from "node:fs";
import { parseSync } from "oxc-parser";

interface Node {
  type: string;
  start: number;
  end: number;
  [field: string]: unknown;
}

export interface FixedText {
  text: string;
  node: Node;
  /** From the file's root to the parent. */
  ancestors: Node[];
  line: number;
}

/** Attributes and fields whose words a user sees or hears. */
const shown =
  /^(title|placeholder|alt|text|caption|heading|message|summary|tooltip|name)$|label$|description$|hint$|note$|text$|title$|message$|placeholder$|tooltip$/i;

/** Names that are the same in every language. */
const properNames =
  /\b(Morvint Studio|Velkrin Studio|GitHub|Reddit|Stack Overflow|Supabase|Neon|Vercel|OpenRouter|Ollama|LM Studio|Google( Drive)?|Node\.js|npm|pnpm|Docker|Playwright|MCP|SQL|JSON|Markdown|URL|API|OAuth|PDF|HTML|CSS|ID|Ctrl)\b/g;

const hasWords = (text: string) => /\p{L}{2}/u.test(text.replaceAll(properNames, ""));

/** A sentence, a capitalised word, or at least three small words. */
const looksWritten = (text: string) =>
  /^[A-Z][a-z]+(['’-][a-z]+)*([ .…!?,:]|$)|[a-z]+ [a-z]+.*[.…!?]$|^(\{\} [a-z]+|[a-z]{2,} [a-z]+ [a-z]+)( [a-z]+)*$/.test(
    text,
  );

/** Nodes through which a text passes unchanged on its way to the screen. */
const passes = new Set([
  "ConditionalExpression",
  "LogicalExpression",
  "TemplateLiteral",
  "BinaryExpression",
  "ParenthesizedExpression",
  "TSAsExpression",
  "TSSatisfiesExpression",
  "ArrowFunctionExpression",
]);

/** Calls whose texts no user reads, or which look texts up. */
const quietCalls =
  /^(t|phrase|verbatim|cn|console\.\w+|.*\.(querySelector|closest|capture|startsWith|endsWith|includes|split|join|getItem|setItem|matches)|new (Set|RegExp|Intl\.\w+)|.*atom|useTranslator|useCopy|logFailure)$/i;

/** What these files write is read elsewhere: by the model, in a document or by developers. */
const otherReaders = /-prompt\.ts$|\/copy-as-markdown\.ts$|\/bug-report\.ts$|\/help\/reports\//;

/** Errors between the window and the host, or between two windows, which no screen shows. */
const protocolFolders = /ui\/(machines|base\/telemetry|(base|shell)\/chat-tabs)\//;

const isNode = (value: unknown): value is Node =>
  typeof value === "object" && value !== null && "type" in value;

function* walk(node: Node, ancestors: Node[] = []): Generator<[Node, Node[]]> {
  yield [node, ancestors];
  const inner = [...ancestors, node];
  for (const [field, value] of Object.entries(node)) {
    if (field === "parent") continue;
    for (const child of Array.isArray(value) ? value : [value])
      if (isNode(child)) yield* walk(child, inner);
  }
}

function textOf(node: Node): string | undefined {
  if (node.type === "JSXText") return node["value"] as string;
  if (node.type === "Literal" && typeof node["value"] === "string") return node["value"];
  if (node.type !== "TemplateLiteral") return undefined;
  return (node["quasis"] as Node[])
    .map(({ value }) => (value as { cooked: string }).cooked)
    .join("{}");
}

/** The texts of a view that do not come from the catalog. */
export function fixedTexts(path: string): FixedText[] {
  if (otherReaders.test(path)) return [];
  const source = readFileSync(path, "utf8");
  const { program, comments } = parseSync(path, source);
  const lineOf = (position: number) => source.slice(0, position).split("\n").length;
  const excused = new Set(
    comments
      .filter(({ value }) => /^\*? *Not translated: /.test(value))
      .flatMap(({ start }) => [lineOf(start), lineOf(start) + 1]),
  );
  /** The comment covers all of what begins under it: a line, an entry, a function. */
  const isExcused = (nodes: Node[]) => nodes.some(({ start }) => excused.has(lineOf(start)));
  const nameOf = (node: Node | undefined) => (node ? source.slice(node.start, node.end) : "");

  function isRead(node: Node, ancestors: Node[], text: string): boolean {
    if (!hasWords(text)) return false;
    if (node.type === "JSXText") return true;
    let child = node;
    for (const parent of ancestors.toReversed()) {
      if (parent.type.startsWith("TS") && !passes.has(parent.type)) return false;
      if (/^(Import|Export(All|Named))/.test(parent.type) && parent["source"] === child)
        return false;
      if (parent.type === "ConditionalExpression" && parent["test"] === child) return false;
      if (parent.type === "BinaryExpression" && parent["operator"] !== "+") return false;
      // The model reads it.
      if (parent.type === "VariableDeclarator" && /prompt$/i.test(nameOf(parent["id"] as Node)))
        return false;
      if (parent.type === "SwitchCase" && parent["test"] === child) return false;
      if (parent.type === "MemberExpression") return false;
      if (parent.type === "JSXExpressionContainer") {
        child = parent;
        continue;
      }
      if (parent.type === "JSXAttribute") {
        const name = nameOf(parent["name"] as Node);
        return shown.test(name) || (!/class|^(id|key)$/i.test(name) && looksWritten(text));
      }
      if (parent.type === "JSXElement" || parent.type === "JSXFragment") return true;
      if (parent.type === "Property") {
        if (parent["key"] === child) return text.includes(" ") && looksWritten(text);
        const key = nameOf(parent["key"] as Node);
        if (/class(Name)?$|^prompt$/i.test(key)) return false;
        return looksWritten(text) || (shown.test(key) && /^[^-]+ /.test(text));
      }
      if (parent.type === "NewExpression" && protocolFolders.test(path)) return false;
      if (parent.type === "CallExpression" || parent.type === "NewExpression") {
        const callee = nameOf(parent["callee"] as Node);
        const call = parent.type === "NewExpression" ? `new ${callee}` : callee;
        return !quietCalls.test(call) && looksWritten(text);
      }
      if (!passes.has(parent.type)) break;
      child = parent;
    }
    return looksWritten(text);
  }

  return Array.from(walk(program as unknown as Node)).flatMap(([node, ancestors]) => {
    const text = textOf(node)?.replaceAll(/\s+/g, " ").trim();
    if (text === undefined || !isRead(node, ancestors, text)) return [];
    const line = lineOf(node.start + (node.type === "JSXText" ? leadingSpace(node) : 0));
    if (excused.has(line) || isExcused(ancestors.slice(1))) return [];
    return { text, node, ancestors, line };
  });
}

const leadingSpace = ({ value }: Node) => (value as string).search(/\S/);

/** The catalogued keys that no file names, neither whole nor as the pattern of a template. */
export function unreadKeys(keys: string[], paths: string[]): string[] {
  const literals = new Set<string>();
  const patterns: RegExp[] = [];
  for (const path of paths) {
    const { program } = parseSync(path, readFileSync(path, "utf8"));
    for (const [node] of walk(program as unknown as Node)) {
      if (node.type === "JSXText") continue;
      const text = textOf(node);
      if (text === undefined || /\s/.test(text)) continue;
      if (!text.includes("{}")) literals.add(text);
      else if (/^[\w:-]+\.|^\{\}\.\w+\.\{\}\.\w+$/.test(text)) {
        const pattern = text.replaceAll(".", "\\.").replace(/^\{\}/, "[\\w.]+");
        patterns.push(new RegExp(`^${pattern.replaceAll("{}", "[\\w-]+")}$`));
      }
    }
  }
  return keys.filter((key) => {
    const name = key.replace(/_(one|other)$/, "");
    const names = [key, name].flatMap((each) => [each, each.slice(each.indexOf(":") + 1)]);
    return !names.some(
      (each) => literals.has(each) || patterns.some((pattern) => pattern.test(each)),
    );
  });
}
