// Markdown that a model wrote, as the nodes of its syntax tree and as the runs of a paragraph.
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { gfm } from "micromark-extension-gfm";
import { addressesInSentences } from "#bridge/shared/markdown-addresses.ts";
import { eastAsianEmphasis } from "#bridge/shared/markdown-emphasis.ts";
import { writtenNumbers } from "#bridge/shared/markdown-numbers.ts";
import type { Run, RunFormat } from "#bridge/shared/office/document-tree.ts";
import { withoutWrapping } from "#bridge/shared/response-tags/file-text.ts";
import { withInnerLists } from "./inner-lists.ts";
import { withoutSideNotes } from "../model/side-notes.ts";

export type MarkdownNode = ReturnType<typeof fromMarkdown>["children"][number];

const gfmSyntax = gfm({ singleTilde: false });
const blockSyntax = [
  "blockQuote",
  "codeFenced",
  "definition",
  "gfmFootnoteDefinition",
  "headingAtx",
  "list",
  "table",
  "thematicBreak",
];
/** Models indent text for its looks, and underline a line with a rule that is meant as one. */
const unwantedSyntax = ["codeIndented", "htmlFlow", "setextUnderline"];

/** What begins a line that is no plain paragraph. */
export const lineMarks = ["headingAtx", "list"];

const parse = (text: string, disabled: string[]) =>
  fromMarkdown(withPlainSigns(text), {
    extensions: [
      gfmSyntax,
      eastAsianEmphasis,
      addressesInSentences,
      { disable: { null: disabled } },
    ],
    mdastExtensions: [gfmFromMarkdown(), writtenNumbers],
  }).children;

/** Where models mean the signs themselves, and no emphasis or quote. */
const plainSigns = [
  /(?<=\d)\*+(?=\d)/u, // "2*3*4"
  /\*(?<=(?<![*\p{L}\d])[\p{Script=Latin}\d]+\*)(?=[\p{Script=Latin}\d])/u, // "Kolleg*innen", "2*a + 3*b"
  /(?<=\()\*+(?=\))/u, // "(*)" of a note
  /_{4,}/u, // a line to write on, also two of them side by side
  // What is filled in by hand, such as "__/__/____" and "(__)".
  /(?<=^|[\s([:/|-]|_[.,])_+(?=[)\],.;:/?!%|-]+(?![)\],.;:/?!%|-]|\p{L}))/u,
  /(?<=^ *(?:(?:[-*+]|\d+[.)]) +)?)>(?= *\d|=)/u, // "> 500 €", ">= 10"
  // Paths of Windows, unless their backslashes are doubled as Markdown wants it.
  /(?<![\p{L}\d\\])(?:[a-zA-Z]:|\\\\[\w.-]+)\\(?!\\)(?:\\\*|[^\s*|`])*/u,
];
const codeOrPlainSign = new RegExp(
  ["`[^`]*`", ...plainSigns.map(({ source }) => source)].join("|"),
  "gmu",
);

/** Of a picture, its description. Models write the file's name as it is, also with spaces. */
export const withoutPictures = (text: string) =>
  text.replaceAll(/(`[^`]*`)|!\[([^\]\n]*)\]\((?:[^()\n]|\([^()\n]*\))+\)/g, "$1$2");

const withPlainSigns = (text: string) =>
  withoutPictures(withoutSideNotes(text)).replaceAll(codeOrPlainSign, (part) =>
    part.startsWith("`") ? part : part.replaceAll(/[\\*_>]/g, String.raw`\$&`),
  );

export const isTableLine = (line = "") => /^\s*\|.*\|\s*$/.test(line);
export const isTableRule = (line = "") => /^\s*\|[\s\-:|]*\|\s*$/.test(line);

export const isDate = (line: string) =>
  /^\s*\d{1,2}\.\s(?:\p{L}+|\d{1,2})\.?\s\d{4}(?!\d)/u.test(line);

/** "- 15. May" is a date, and "- - 5 °C" has a dash: no list begins in the line of an item. */
const signInItem =
  /^(\s*(?:[-*+]|\d+[.)])\s+(?:\[[ xX]\]\s+)?)(?:(\d+)(?=[.)]\s)|(?=[-*+]\s+[^\s*+-]))/;

/** "* incl. VAT" is a note where a text has its sign, as "5 €*", and no list of a single item. */
function isNote(lines: string[], at: number): boolean {
  const isStarred = (line = "") => /^\s*\*\s/.test(line);
  if (!isStarred(lines[at])) return false;
  const besides = [
    lines.slice(0, at).findLast((line) => line.trim()),
    lines.slice(at + 1).find((line) => line.trim()),
  ];
  return (
    !besides.some(isStarred) &&
    lines.some((line) => /^[^*]*[^\s*\\]\*(?![*\p{L}\d])[^*]*$/u.test(line))
  );
}

const isPlainLine = (line = "") => !/^(?:\s|$|[#>|]|```|~~~|(?:[-*+]|\d+[.)])\s)/.test(line);

/** "1. Floor" between the lines of an address is no list, which has more items or an empty line below it. */
function isInAddress(lines: string[], at: number): boolean {
  if (!/^\d+[.)]\s/.test(lines[at]!)) return false;
  return [-1, 1].every((step) => {
    let next = at + step;
    while (isPlainLine(lines[next])) next += step;
    return next !== at + step && !lines[next]?.trim();
  });
}

/** Writes down what models mean. A table may lack its rule or the empty lines around it, and is one all the same. */
function repairMarkdown(markdown: string): string {
  let isCode = false;
  const lines = markdown.split(/\r?\n/);
  const repaired = lines.flatMap((line, at) => {
    if (/^\s*(```|~~~)/.test(line)) isCode = !isCode;
    if (isCode) return line;
    if (isNote(lines, at)) return line.replace("*", String.raw`\*`);
    if (isInAddress(lines, at)) return line.replace(/[.)]/, String.raw`\$&`);
    if (!isTableLine(line)) return line.replace(signInItem, "$1$2\\");
    const isFirst = !isTableLine(lines[at - 1]);
    const rule = line.trim().replace(/(?<!\\)\|[^|]+(?=\|)/g, "|---");
    return [
      ...(isFirst ? ["", line] : [line]),
      ...(isFirst && !isTableRule(lines[at + 1]) ? [rule] : []),
      ...(isTableLine(lines[at + 1]) ? [] : [""]),
    ];
  });
  return withInnerLists(repaired).join("\n");
}

export const parseMarkdown = (markdown: string, withoutSyntax: string[] = []): MarkdownNode[] =>
  parse(repairMarkdown(withoutWrapping(markdown, ".md")), [...unwantedSyntax, ...withoutSyntax]);

/** A text with marks, or a node that was parsed. */
export type MarkedText = string | MarkdownNode;

/** What a line break is until soft ones, which end a line of the source, are told from it. */
const hardBreak = "\u2028";

/** The runs of each line of the source. There is at least one run. */
export function markdownLines(content: MarkedText, format: RunFormat): Run[][] {
  const nodes =
    typeof content === "string"
      ? parse(content.replaceAll("\n", hardBreak), [...unwantedSyntax, ...blockSyntax])
      : [content];
  const lines: Run[][] = [[]];
  for (const run of nodes.flatMap((node) => runsOf(node, format)))
    for (const [index, text] of run.text.split("\n").entries()) {
      if (index > 0) lines.push([]);
      if (text) lines.at(-1)?.push({ ...run, text: text.replaceAll(hardBreak, "\n") });
    }
  const filled = lines.filter((line) => line.length > 0);
  return filled.length > 0 ? filled : [[{ text: "", ...format }]];
}

/** All of it as one paragraph, with the given text between its lines. */
export const markdownRuns = (content: MarkedText, format: RunFormat, between = " "): Run[] =>
  markdownLines(content, format).flatMap((line, index) =>
    index === 0 ? line : [{ ...format, text: between }, ...line],
  );

const emphasis: Partial<Record<MarkdownNode["type"], RunFormat>> = {
  strong: { bold: true },
  emphasis: { italic: true },
  delete: { strike: true },
};

export const codeFormat = (format: RunFormat): RunFormat => ({
  ...format,
  size: (format.size ?? 10.5) * 0.9,
  font: { name: "Consolas" },
  // The light words of a table's header stand on a dark ground.
  ...(format.color !== "FFFFFF" && { shading: { fill: "F1F5F9" } }),
});

function runsOf(node: MarkdownNode, format: RunFormat): Run[] {
  const plain = (text: string) => [{ text, ...format }];
  if (node.type === "inlineCode") return [{ text: node.value, ...codeFormat(format) }];
  if (node.type === "break") return plain(hardBreak);
  if (node.type === "html") return plain(/^<br\s*\/?>$/i.test(node.value) ? hardBreak : node.value);
  if (node.type === "footnoteReference") return plain(`[${node.identifier}]`);
  if ("alt" in node) return plain(node.alt ?? "");
  if ("value" in node) return plain(node.value);
  if (!("children" in node)) return [];
  const inner = { ...format, ...emphasis[node.type] };
  const runs = node.children.flatMap((child) => runsOf(child, inner));
  return node.type === "link" && /^(https?|mailto):/i.test(node.url)
    ? runs.map((run) => ({ ...run, underline: true, link: node.url }))
    : runs;
}
