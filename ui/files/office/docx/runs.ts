// Between the runs of a paragraph and the HTML of its editable area.
import { escapeXmlText } from "#bridge/shared/escaping.ts";
import type { Paragraph, Run } from "#bridge/shared/office/document-tree.ts";
import { withoutNoteSigns } from "#bridge/shared/office/note-signs.ts";
import { readNoteElement, showNoteSigns } from "./note-signs.ts";

/** The innermost tag first. The browser's editing commands write the second form of each. */
const formats = [
  { name: "bold", tag: "strong", selector: "strong,b" },
  { name: "italic", tag: "em", selector: "em,i" },
  { name: "underline", tag: "u", selector: "u" },
  { name: "strike", tag: "s", selector: "s,strike" },
] as const;

/** Reduces runs to their text and the four formats, and joins neighbours that look the same. */
export function simplify(runs: Run[]): Run[] {
  const joined: Run[] = [];
  for (const run of runs.filter(({ text }) => text)) {
    const last = joined.at(-1);
    if (last && formats.every(({ name }) => Boolean(last[name]) === Boolean(run[name])))
      last.text += run.text;
    else {
      const set = formats.filter(({ name }) => run[name]).map(({ name }) => [name, true] as const);
      joined.push({ text: run.text, ...Object.fromEntries(set) });
    }
  }
  return joined;
}

function runsOf({ text, children = [] }: Paragraph): Run[] {
  const runs = text === undefined ? children : [text];
  return simplify(runs.map((run) => (typeof run === "string" ? { text: run } : run)));
}

const lettersOf = (paragraph: Paragraph): string =>
  runsOf(paragraph)
    .map(({ text }) => text)
    .join("");

export const textOf = (paragraph: Paragraph): string => withoutNoteSigns(lettersOf(paragraph));

export function paragraphToHtml(paragraph: Paragraph): string {
  const runs = runsOf(paragraph);
  const html = runs.map((run) =>
    formats.reduce(
      (inner, { name, tag }) => (run[name] ? `<${tag}>${inner}</${tag}>` : inner),
      escapeXmlText(run.text),
    ),
  );
  // An empty last line has no height without a break.
  const endsEmpty = runs.at(-1)?.text.endsWith("\n") ?? true;
  return showNoteSigns(html.join("")) + (endsEmpty ? "<br>" : "");
}

/** Without the break of an empty line. */
export function showRuns(children: Run[]): DocumentFragment {
  const page = document.createRange();
  return page.createContextualFragment(children.length > 0 ? paragraphToHtml({ children }) : "");
}

/** A paragraph of the same looks. Runs that end the old one keep their fonts and colours. */
export function likeParagraph(paragraph: Paragraph, runs: Run[]): Paragraph {
  const { sourceId, restOf: _rest, joined: _joined, hasObjects: _objects, ...own } = paragraph;
  const { text: _text, children = [], follows = sourceId, ...format } = own;
  const look = { ...format, ...(follows && { follows }) };
  let rest = lettersOf({ children: runs }).length;
  const end: Run[] = [];
  for (const run of children.toReversed()) {
    if (rest === 0 || typeof run === "string") break;
    const text = run.text.slice(-rest);
    rest -= text.length;
    end.unshift({ ...run, text });
  }
  // An empty paragraph keeps the font for what will be typed.
  if (runs.length === 0) return { ...look, children: withFontOf(paragraph, [{ text: "" }]) };
  const isEnd = rest === 0 && JSON.stringify(simplify(end)) === JSON.stringify(simplify(runs));
  return { ...look, children: isEnd ? end : withFontOf(paragraph, runs) };
}

/** What the file has in the second one, such as its notes, goes with its text. */
export function joinParagraphs(first: Paragraph, second: Paragraph): Paragraph {
  const { sourceId, restOf, joined = [] } = second;
  if (!first.sourceId && !first.restOf)
    return { ...first, ...(sourceId && { sourceId }), ...(restOf && { restOf }), joined };
  const added = [...(sourceId ? [sourceId] : []), ...joined];
  return added.length > 0 ? { ...first, joined: [...(first.joined ?? []), ...added] } : first;
}

/** In a file that is written from the tree alone, a run has only the looks that it names. */
function withFontOf({ children = [] }: Paragraph, runs: Run[]): Run[] {
  const [first] = children;
  if (typeof first !== "object") return runs;
  const { text: _text, bold: _b, italic: _i, underline: _u, strike: _s, ...font } = first;
  return runs.map((run) => ({ ...font, ...run }));
}

/** What the element itself says of its text. Some programs write all looks as styles, also against those of a tag. */
function formatOf(element: Element): Omit<Run, "text"> {
  const tagged = formats.find(({ selector }) => element.matches(selector));
  const look: Omit<Run, "text"> = tagged ? { [tagged.name]: true } : {};
  if (!(element instanceof HTMLElement) || !element.hasAttribute("style")) return look;
  const { fontWeight, fontStyle, textDecorationLine } = element.style;
  if (fontWeight) look.bold = fontWeight.startsWith("bold") || Number(fontWeight) >= 600;
  if (fontStyle) look.italic = fontStyle !== "normal";
  if (textDecorationLine.includes("underline")) look.underline = true;
  if (textDecorationLine.includes("line-through")) look.strike = true;
  return look;
}

/** The runs that nodes of an editable area show. */
export function readRuns(nodes: Iterable<Node>): Run[] {
  const runs: Run[] = [];
  function visit(node: Node, format: Omit<Run, "text">) {
    if (node instanceof Text) runs.push({ ...format, text: node.data });
    if (!(node instanceof Element)) return;
    const sign = readNoteElement(node);
    if (sign) runs.push({ ...format, text: sign });
    const isLineOpen = runs.at(-1)?.text.endsWith("\n") === false;
    if (node.matches("br") || (node.matches("div") && isLineOpen))
      runs.push({ ...format, text: "\n" });
    const look = { ...format, ...formatOf(node) };
    for (const child of node.childNodes) visit(child, look);
  }
  for (const node of nodes) visit(node, {});
  // The page does not show the last line break.
  const last = runs.findLast(({ text }) => text);
  if (last) last.text = last.text.replace(/\n$/, "");
  return simplify(runs);
}

/** Returns the very same paragraph when it already reads like the runs. */
export function withRuns(paragraph: Paragraph, runs: Run[]): Paragraph {
  if (JSON.stringify(runs) === JSON.stringify(runsOf(paragraph))) return paragraph;
  const children = paragraph.sourceId ? runs : withFontOf(paragraph, runs);
  return { ...paragraph, text: undefined, children };
}

/** As in other programs, an empty line is one, too: it may be all that tells two addresses apart. */
export function linesOf(runs: Run[]): Run[][] {
  const lines: Run[][] = [[]];
  for (const { text, ...look } of runs)
    for (const [index, part] of text.split("\n").entries()) {
      if (index > 0) lines.push([]);
      if (part) lines.at(-1)!.push({ ...look, text: part });
    }
  return lines.slice(lines.findIndex(isFilled), lines.findLastIndex(isFilled) + 1);
}

export const isFilled = (line: Run[]): boolean => line.some(({ text }) => text.trim() !== "");
