/** A stretch of a Markdown text that renders the same on its own. */
export interface MarkdownSegment {
  /** The segment's position in the whole text. */
  start: number;
  text: string;
  /** Set for a fenced code block, whose `text` is the code alone. */
  fence?: { language: string | undefined };
  /** The addresses and footnotes that others may refer to, such as "[1]: https://..." by "[1]". */
  definitions?: ReadonlyMap<string, string>;
}

// A segment ends at the best kind of boundary that its length allows.
const cutBetweenBlocks = 1500;
const cutAtBlankLine = 8000;
const cutAtAnyLine = 16_000;

const openingFence = /^( {0,3})(?:(`{3,})(?=[^`]*$)|(~{3,}))\s*([\w+#-]*)/;
const closingFence = /^ {0,3}(`{3,}|~{3,})\s*$/;
/** A footnote, which ends before a blank line, or the address of links and pictures. */
const definitionLines =
  /^ {0,3}\[(?:(\^[^\]\n]+)\]:.*(?:\n(?! {0,3}\[).*\S.*)*|([^\]\n^][^\]\n]*)\]:[ \t]*\S+(?:[ \t]+["'(].*)?$)/gm;
const continuesBlock = /^(?:\s|[-*+>]|\d+[.)])/;

/**
 * Cuts a text into segments, so that a growing text is rendered again only at its end. The result
 * does not depend on `from`, as long as a segment starts there.
 */
export function splitMarkdown(text: string, from = 0): MarkdownSegment[] {
  const segments: MarkdownSegment[] = [];
  let start = from;
  const endProse = (end: number) => {
    const prose = text.slice(start, end);
    const definitions = new Map(
      Array.from(prose.matchAll(definitionLines), ([whole, note, label]) => [
        `[${note ?? label}]`.toLowerCase(),
        whole,
      ]),
    );
    if (prose.trim())
      segments.push({ start, text: prose, ...(definitions.size > 0 && { definitions }) });
    start = end;
  };

  let followsBlankLine = false;
  for (let at = from; at < text.length;) {
    let next = startOfNextLine(text, at);
    const line = text.slice(at, next);
    const [, indent, backticks, tildes, language] = openingFence.exec(line) ?? [];
    const mark = backticks ?? tildes;
    if (mark) {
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
        : followsBlankLine
          ? cutAtBlankLine
          : cutAtAnyLine;
      if (at - start >= limit) endProse(at);
    }
    followsBlankLine = line.trim() === "";
    at = next;
  }
  endProse(text.length);
  return segments;
}

/** The text of a segment, with the definitions of the others to which it refers. */
export function withDefinitions(
  { text, definitions: own }: MarkdownSegment,
  segments: readonly MarkdownSegment[],
): string {
  const all = new Map(segments.flatMap(({ definitions = [] }) => [...definitions]));
  const lowerText = all.size > 0 ? text.toLowerCase() : "";
  const needed = [...all].filter(
    ([reference]) => !own?.has(reference) && lowerText.includes(reference),
  );
  return [text, ...needed.map(([, definition]) => definition)].join("\n\n");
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
      ? [...segments.slice(0, -2), ...splitMarkdown(text, resume.start)]
      : splitMarkdown(text);
    lastText = text;
    return segments;
  };
}
