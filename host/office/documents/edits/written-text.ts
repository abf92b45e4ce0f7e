// Markdown that a model has written for a file with looks of its own: only its meaning counts.
import type {
  DocumentBlock,
  Paragraph,
  Run,
  TableCell,
} from "#bridge/shared/office/document-tree.ts";
import { markdownToDocxBlocks } from "../builders/docx-markdown.ts";
import { lineMarks, markdownLines } from "../builders/markdown.ts";
import { withoutUndefined } from "../codec/values.ts";
import { resolveColorScheme } from "../model/color-schemes.ts";

/** What Markdown can say of a word. What it leaves open is as in the words around. */
export type Emphasis = Pick<Run, "bold" | "italic" | "strike">;
export type WrittenRun = Emphasis & { text: string };

export interface LineLook {
  heading?: string;
  numbering?: NonNullable<Paragraph["numbering"]>;
  /** The paragraph is no item of a list, though it may stand in one. */
  isBody?: boolean;
  /** The quote has the sign of a heading or an item, and this line has none. */
  losesSign?: boolean;
  /** An empty line, such as above a signature. */
  isRoom?: boolean;
  /** A table or a rule, which has no text of its own here. */
  block?: DocumentBlock;
}

export interface WrittenLine extends LineLook {
  runs: WrittenRun[];
  /** In the first line of a new text: how deep each quoted paragraph is written, if it is an item. */
  quotedDepths?: (number | undefined)[];
  /** In the first line of a new text: the quote begins with the words of a paragraph, whatever sign that has. */
  isQuotedPlain?: boolean;
  /** No empty line stands above it: where the text of the file breaks lines within a paragraph, it belongs to the one above. */
  isNextLine?: boolean;
}

export const textOf = (runs: readonly { text: string }[]): string =>
  runs.map(({ text }) => text).join("");

/** The words without their signs, such as "2. Term" for "**2. Term**". A whole text lacks no sign at its edges. */
export const readWords = (markdown: string, isWhole = false): WrittenRun[] =>
  markdownLines(isWhole ? markdown : withBothSigns(markdown), {}).flatMap((line) =>
    line.map(toWrittenRun),
  );

/** What is quoted may begin or end in the middle of bold words. */
function withBothSigns(markdown: string): string {
  if (markdown.split("**").length % 2 > 0) return markdown;
  return /(?<!\S)\*\*\S(?!.*\*\*)/s.test(markdown)
    ? `${markdown}**`
    : markdown.replace(/^(?:\s*(?:[-*+]|#+)\s+)?/, "$&**");
}

function readLines(markdown: string, withoutSyntax?: string[]): WrittenLine[] {
  const blocks = markdownToDocxBlocks(markdown, resolveColorScheme({}), withoutSyntax, true);
  return blocks.flatMap((block): WrittenLine[] => {
    if ("table" in block) return [{ runs: [], block: toPlainTable(block) }];
    if (!("paragraph" in block)) return [];
    const { heading, numbering, border, children } = block.paragraph;
    // The space after a table has neither.
    if (!children) return border ? [{ runs: [], block }] : [];
    const runs = children.map(toWrittenRun);
    if (heading) return [{ heading, runs: runs.map(({ text }) => ({ text })) }];
    if (textOf(runs) === "") return [{ runs: [], isRoom: true }];
    return numbering ? [{ numbering, runs }] : splitLines(runs);
  });
}

function splitLines(runs: WrittenRun[]): WrittenLine[] {
  const lines: WrittenLine[] = [{ runs: [] }];
  for (const { text, ...look } of runs)
    for (const [index, part] of text.split("\n").entries()) {
      if (index > 0) lines.push({ runs: [], isNextLine: true });
      if (part || index === 0) lines.at(-1)!.runs.push({ ...look, text: part });
    }
  return lines;
}

function toWrittenRun(run: Run | string): WrittenRun {
  if (typeof run === "string") return { text: run };
  const { text, bold, italic, strike, link } = run;
  // A link has its address beside it, unless that is its text.
  const address = link && !link.endsWith(text) ? ` (${link})` : "";
  return withoutUndefined({ text: text + address, bold, italic, strike });
}

function toPlainTable(block: DocumentBlock): DocumentBlock {
  if (!("table" in block)) return block;
  const toPlainCell = ({ children }: TableCell): TableCell => ({
    children: children.flatMap((each) => {
      if (!("paragraph" in each)) return [];
      const { alignment, children: runs = [] } = each.paragraph;
      return { paragraph: withoutUndefined({ alignment, children: runs.map(toWrittenRun) }) };
    }),
  });
  const rows = block.table.rows.map(({ cells }) => ({ cells: cells.map(toPlainCell) }));
  return { table: { rows } };
}

export const isEmphasised = ({ bold, italic, strike }: Emphasis): boolean =>
  (bold ?? italic ?? strike) !== undefined;

/** How the model has quoted the text that it replaces. */
export interface Quote {
  /** The quote has the signs of words: then the new text says of each word what it looks like. */
  isMarked: boolean;
  /** The quote begins with "2. " or the like, which is a part of the text, or stands for a list. */
  lineMark?: "typed" | "sign";
  /** What of it stands in the file, where "2. " or the like is a part of that. Any other sign in the new text is meant as one. */
  typedText?: string;
  /** Beside typed numbers, it has headings. */
  hasHeading?: boolean;
  /** All of it, if it has such signs. It is read as the new text is, so that only what differs between both counts. */
  source?: string;
  /** The text itself has such signs, as in "Cake 3 €**" above "** only on Sundays". */
  hasNotes?: boolean;
}

/** Where a new text comes to stand. */
export interface Surroundings {
  /** It goes on with a line. */
  isInLine: boolean;
  /** The paragraph has other lines, too. */
  hasLineAbove?: boolean;
  hasLineBelow?: boolean;
}

/**
 * The new text in the place of the quoted one. Inside of a line and in the cell of a table, "- 5" begins
 * no list. Nor does "1. Floor" between two lines.
 */
export function readReplacement(
  markdown: string,
  { isMarked, lineMark, typedText, hasHeading, source, hasNotes }: Quote,
  { isInLine, hasLineAbove, hasLineBelow }: Surroundings,
): WrittenLine[] {
  const whole = markdown.trimEnd().replace(/^\s*\n/, "");
  const content = typedText === undefined ? whole : withTypedSigns(whole, typedText);
  if (!content.trim()) return [{ runs: [{ text: markdown }] }];
  const [first = "", ...others] = content.split("\n");
  const isNumberAlone = others.length === 0 && /^\d+[.)]\s/.test(first);
  const isTyped = lineMark === "typed" && typedText === undefined;
  const withoutSyntax = isTyped || (isNumberAlone && !lineMark) ? lineMarks : [];
  // Who adds an item often leaves the numbers of the others as they are.
  const isList = lineMark === "sign";
  const above = hasLineAbove ? [otherText] : [];
  const below = hasLineBelow ? [otherText] : [];
  const lines: WrittenLine[] = isInLine
    ? [
        { runs: readWords(first.trimStart(), hasNotes) },
        ...readItems([otherText, ...others, ...below].join("\n"), withoutSyntax),
      ]
    : readItems(
        others.length > 0
          ? [...above, content, ...below].join("\n")
          : hasNotes
            ? content
            : withBothSigns(content),
        withoutSyntax,
      );
  const hasSigns = lineMark === "sign" || lines.some(({ numbering }) => numbering);
  const quoted = source ? readItems(source, []) : [];
  const quotedDepths = quoted
    .filter(({ isNextLine }) => !isNextLine)
    .map(({ numbering }) => numbering && (numbering.level ?? 0));
  const isQuotedPlain = quoted[0] && !quoted[0].numbering && !quoted[0].heading;
  const headingAt = lines.findIndex(({ heading }) => heading);
  // "4. Term" with "Notice\n5. Term" in the place of its text.
  const isBehindSign = !source && lines.at(-1)?.numbering;
  const said = lines.map((line, index) => ({
    ...(isMarked ? withAllSaid(line) : line),
    // A list does not go on below a new heading.
    ...((hasSigns || (headingAt >= 0 && index > headingAt)) &&
      !line.numbering &&
      !(index === 0 && isBehindSign) && { isBody: true }),
    ...((isList || hasHeading) && !line.numbering && !line.heading && { losesSign: true }),
    ...(index === 0 && { quotedDepths, isQuotedPlain }),
  }));

  const [start = "", end = ""] = [/^\s+/, /\s+$/].map((space) => space.exec(markdown)?.[0]);
  if (start.includes("\n")) said.unshift({ runs: [] });
  // The room before the sign of a list is none of its text.
  else if (!said[0]?.numbering) said[0]?.runs.unshift({ text: start });
  if (end.includes("\n")) said.push({ runs: [] });
  else said.at(-1)?.runs.push({ text: end });
  return said;
}

const signsOfLines = [/^( *)(#{1,6}\s)/gm, /^( *)([-*+]\s)/gm, /^( *\d+)([.)]\s)/gm];

/** The signs that a text of the file begins its lines with are no Markdown in the new one either. */
const withTypedSigns = (markdown: string, text: string): string =>
  signsOfLines
    .filter((sign) => text.search(sign) >= 0)
    .reduce((typed, sign) => typed.replaceAll(sign, String.raw`$1\$2`), markdown);

/** In the place of a text that stands beside the new one. */
const otherText = "\u2063";

/** A list may begin with an inner item, as in the file: its outer ones stand before, or are headings. */
function readItems(markdown: string, withoutSyntax: string[]): WrittenLine[] {
  const lines = markdown.split("\n");
  const rooms = lines.map((line) => /^( *)(?:[-*+]|\d+[.)]) /.exec(line)?.[1]);
  let isInList = false;
  const whole = lines.flatMap((line, at) => {
    const room = rooms[at];
    const isFirst = room !== undefined && !isInList;
    if (line.trim()) isInList = room !== undefined || (isInList && line.startsWith(" "));
    if (!isFirst) return line;
    const outer = Array.from(
      { length: Math.floor(room.length / 2) },
      (_, depth) => `\n${"  ".repeat(depth)}1. ${otherText}\n`,
    );
    // Right below a text, Markdown would read "3. Costs" as its next line. So it is in an address, where others follow.
    const isLine = rooms[at + 1] === undefined && lines[at + 1]?.trim();
    return [...outer, ...(isLine ? [] : [""]), line];
  });
  return readLines(whole.join("\n"), withoutSyntax).filter(
    ({ runs }) => textOf(runs) !== otherText,
  );
}

/** A text of which Markdown has the signs, as a model quotes it. */
export const readQuote = (markdown: string, withoutSyntax: string[] = []): WrittenLine[] =>
  readItems(markdown, withoutSyntax);

/** A word without a sign has lost the one that it had. The words of a heading never had any. */
const withAllSaid = (line: WrittenLine): WrittenLine => ({
  ...line,
  runs: line.heading
    ? line.runs
    : line.runs.map(({ text, bold = false, italic = false, strike = false }) => ({
        text,
        bold,
        italic,
        strike,
      })),
});
