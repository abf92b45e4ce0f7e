import { decodeXmlText } from "../escaping.ts";
import { unescapeVelkrinTags } from "./escaping.ts";

const escapedSearchMarker = /^(?:&lt;){5}/;
const cdata = /^<!\[CDATA\[\s*?\n?(.*?)\s*\]\]>$/s;
const proseFile = /\.(mdx?|txt)$/i;
const stringLiteral = /(["'`])(?:\\.|(?!\1)[^\\\n])*\1/g;

/** The text of a file, or the code, that a model has written into a tag. */
export function readFileText(body: string, path = ""): string {
  // A file that shows such tags was read with quoted ones.
  return unwrap(unescapeVelkrinTags(body.trim().replace(cdata, "$1")), path);
}

/** As `readFileText`, for a text that is handed to a tool: any other stays as it is. */
export function withoutWrapping(text: string, path: string): string {
  const isProse = proseFile.test(path);
  const lines = withLineBreaks(text, isProse);
  const whole = lines.trim();
  // A document may well be a single code block, such as a diagram, or begin and end with one.
  if (isProse && !/^```(?:md|mdx|markdown)\s/i.test(whole)) return lines;
  const inner = unwrap(whole, path);
  return inner === text.trim() ? text : `${inner}\n`;
}

/** Some models escape a text twice, and all of the file would be one line. */
function withLineBreaks(text: string, isProse: boolean): string {
  if (text.trim().includes("\n")) return text;
  const code = text.replace(/(?<!\\)(["'`])(?:\\.|(?!\1)[^\\])*\1/g, "");
  // Prose may hold "C:\\new" and formulas, but the line break of a paragraph, list or table is neither.
  const isEscaped = isProse
    ? /\\n(?:\\n|[-*#|])/.test(text.replaceAll(/`[^`]*`/g, ""))
    : (code.match(/[;{}>,)]\\n/g) ?? []).length > 1;
  if (!isEscaped) return text;
  const signs: Record<string, string> = { n: "\n", t: "\t", r: "" };
  return text.replaceAll(/\\(.)/g, (_, sign: string) => signs[sign] ?? sign);
}

const unwrap = (text: string, path: string) =>
  withoutFence(isEscapedAsWhole(text, path) ? decodeXmlText(text) : text);

/**
 * Files hold entities of their own. So a text is decoded only if it can't be code otherwise: it has
 * entities outside of its strings, and no bracket that stands as itself.
 */
function isEscapedAsWhole(text: string, path: string): boolean {
  if (/[<>]|&(?!#?\w+;)/.test(text)) return false;
  if (escapedSearchMarker.test(text)) return true;
  return !proseFile.test(path) && /&[lg]t;/.test(text.replace(stringLiteral, ""));
}

/** Removes a Markdown fence around the text, and keeps those of code blocks inside it. */
function withoutFence(text: string): string {
  if (!text.includes("```")) return text;
  const isFence = (line = "") => line.startsWith("```");
  const lines = text.split("\n");
  const fences = lines.filter(isFence);
  const isPaired = fences.length % 2 === 0;
  // A document may begin with a code block, which ends before another one, or before more text.
  const [, second = "", third = "```"] = fences;
  const beginsWithBlock =
    second.trim() === "```" && (third.trim() !== "```" || (isPaired && !isFence(lines.at(-1))));
  const isWrapped = isFence(lines[0]) && !beginsWithBlock;
  if (isWrapped) lines.shift();
  if (isFence(lines.at(-1)) && (isWrapped || !isPaired)) lines.pop();
  return lines.join("\n");
}
