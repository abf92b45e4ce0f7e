/** A stretch of a Markdown text that renders the same on its own. */
export interface MarkdownSegment {
  /** The segment's position in the whole text. */
  start: number;
  text: string;
  /** Set for a fenced code block, whose `text` is the code alone. */
  fence?: { language: string | undefined };
  /** The addresses and footnotes that others may refer to, such as "[1]: https://..." by "[1]". */
  definitions?: ReadonlyMap<string, string>;
  /** The first two lines of the table in which the segment starts. Without them its rows are prose. */
  tableHead?: string;
}

// A segment ends at the best kind of boundary that its length allows.
const cutBetweenBlocks = 1500;
const cutAtBlankLine = 8000;
const cutAtAnyLine = 16_000;
/** Such a line belongs to a list item. On its own it may be code. */
const cutAtIndentedLine = 20_000;

const openingFence = /^( {0,3})(?:(`{3,})(?=[^`]*$)|(~{3,}))\s*([\w+#-]*)/;
const closingFence = /^ {0,3}(`{3,}|~{3,})\s*$/;
/** A footnote, which ends before a blank line, or the address of links and pictures. */
const definitionLines =
  /^ {0,3}\[(?:(\^[^\]\n]+)\]:.*(?:\n(?! {0,3}\[).*\S.*)*|([^\]\n^][^\]\n]*)\]:[ \t]*\S+(?:[ \t]+["'(].*)?$)/gm;
/** The line below the head of a table. */
const tableRule = /^(?=.*\|)(?=.*-)[\s>|:-]+$/;
const continuesBlock = /^(?:\s|[-*+>]|\d+[.)])/;

/**
 * Cuts a text into segments, so that a growing text is rendered again only at its end. The result
 * does not depend on which of its segments is the `first` to be read.
 */
export function splitMarkdown(
  text: string,
  first: Pick<MarkdownSegment, "start" | "tableHead"> = { start: 0 },
): MarkdownSegment[] {
  const segments: MarkdownSegment[] = [];
  let { start, tableHead } = first;
  /** Of the table to which the line before belongs. */
  let currentHead = tableHead;
  const endProse = (end: number) => {
    const prose = text.slice(start, end);
    const definitions = new Map(
      Array.from(prose.matchAll(definitionLines), ([whole, note, label]) => [
        `[${note ?? label}]`.toLowerCase(),
        whole,
      ]),
    );
    if (prose.trim())
      segments.push({
        start,
        text: prose,
        ...(definitions.size > 0 && { definitions }),
        ...(tableHead && { tableHead }),
      });
    start = end;
    tableHead = currentHead;
  };

  let lastLine: string | undefined;
  for (let at = start; at < text.length;) {
    const followsBlankLine = lastLine?.trim() === "";
    let next = startOfNextLine(text, at);
    const line = text.slice(at, next);
    const [, indent, backticks, tildes, language] = openingFence.exec(line) ?? [];
    const mark = backticks ?? tildes;
    if (mark) {
      currentHead = undefined;
      const codeEnd = findClosingFence(text, next, mark);
      const code = text.slice(next, codeEnd);
      next = startOfNextLine(text, codeEnd);
      // An indented fence may belong to a list.
      if (indent === "") {
        endProse(at);
        segments.push({ start, text: code, fence: { language: language || undefined } });
        start = next;
      }
    } else {
      const isNewBlock = followsBlankLine && !continuesBlock.test(line);
      const limit = isNewBlock
        ? cutBetweenBlocks
        : /^[ \t]/.test(line)
          ? cutAtIndentedLine
          : followsBlankLine
            ? cutAtBlankLine
            : cutAtAnyLine;
      if (at - start >= limit) endProse(at);
      if (line.trim() === "") currentHead = undefined;
      else if (lastLine && !followsBlankLine && tableRule.test(line))
        currentHead ??= lastLine + line;
    }
    lastLine = line;
    at = next;
  }
  endProse(text.length);
  return segments;
}

/** The text of a segment, with what it needs of the others: the head of its table, and definitions. */
export function withDefinitions(
  { text, definitions: own, tableHead = "" }: MarkdownSegment,
  segments: readonly MarkdownSegment[],
): string {
  const all = new Map(segments.flatMap(({ definitions = [] }) => [...definitions]));
  const lowerText = all.size > 0 ? text.toLowerCase() : "";
  const needed = [...all].filter(
    ([reference]) => !own?.has(reference) && lowerText.includes(reference),
  );
  return [tableHead + text, ...needed.map(([, definition]) => definition)].join("\n\n");
}

function startOfNextLine(text: string, at: number): number {
  return text.indexOf("\n", at) + 1 || text.length;
}

/** Returns where the closing line starts, or the end of the text. */
function findClosingFence(text: string, from: number, mark: string): number {
  for (let at = text.indexOf(mark, from); at >= 0;) {
    const lineStart = text.lastIndexOf("\n", at) + 1;
    const next = startOfNextLine(text, at);
    if (closingFence.test(text.slice(lineStart, next))) return lineStart;
    at = text.indexOf(mark, next);
  }
  return text.length;
}

/** Returns a `splitMarkdown` that reads only the end of a text that has grown since the last call. */
export function createMarkdownSplitter(): (text: string) => readonly MarkdownSegment[] {
  let lastText = "";
  let segments: readonly MarkdownSegment[] = [];
  return (text) => {
    // The last boundary can still move: it may have been found in half a line.
    const resume = text.slice(0, lastText.length) === lastText ? segments.at(-2) : undefined;
    segments = resume
      ? [...segments.slice(0, -2), ...splitMarkdown(text, resume)]
      : splitMarkdown(text);
    lastText = text;
    return segments;
  };
}
