// Office files as a model reads them, with their structure.
import type {
  DocumentBlock,
  DocumentTree,
  Paragraph,
  Run,
  Table,
} from "#bridge/shared/office/document-tree.ts";
import {
  type Frame,
  isBesideSlide,
  type PresentationTree,
  type SlideElement,
} from "#bridge/shared/office/presentation-tree.ts";
import type { SheetCell, WorkbookTree, Worksheet } from "#bridge/shared/office/workbook-tree.ts";
import { columnFromOne, columnLettersFromOne } from "#bridge/shared/office/cell-references.ts";
import { type CellRange, isInRange } from "#bridge/shared/office/formula/addresses.ts";
import { codesOfSign, signsOf } from "#bridge/shared/office/currency-names.ts";
import { shownText } from "#bridge/shared/office/formula/cell-values.ts";
import { formatKind, isDateOrTime } from "#bridge/shared/office/formula/number-formats.ts";
import { cellFormat } from "#bridge/shared/office/formula/tree-results.ts";
import { collectOfficeText } from "#bridge/shared/office/text.ts";
import { readSymbols } from "../codec/symbols.ts";
import { isAlike } from "../codec/values.ts";
import { writeMarks } from "./object-marks.ts";
import { columnsOf } from "./row-columns.ts";
import { sideNote } from "./side-notes.ts";

export function officeTreeToText(tree: DocumentTree | PresentationTree | WorkbookTree): string {
  if ("worksheets" in tree) return workbookToText(tree);
  return "slides" in tree ? presentationToMarkdown(tree) : documentToMarkdown(tree);
}

const marginNames = {
  header: "Header",
  footer: "Footer",
  footnote: "Footnote",
  endnote: "Endnote",
  textBox: "Text box",
} as const;

function documentToMarkdown({ sections, margins = [], objects }: DocumentTree): string {
  const around = margins.flatMap(({ kind, after, hidden, children }) => {
    const text = blocksToMarkdown(children);
    const place = marginNames[kind] + (after ? ` after ${JSON.stringify(after)}` : "");
    return text && (hidden ? sideNote("hidden", `${place}: ${text}`) : `${place}: ${text}`);
  });
  const body = blocksToMarkdown(sections.flatMap(({ children }) => children));
  return writeMarks([body, ...around].filter(Boolean).join("\n\n"), objects);
}

/** What stands in a form or a table of contents is read like all else. */
const withoutFrames = (blocks: DocumentBlock[]): DocumentBlock[] =>
  blocks.flatMap((block) =>
    "other" in block && block.other.blocks ? withoutFrames(block.other.blocks) : block,
  );

/** Such as a table. */
const noText: Paragraph = {};

function blocksToMarkdown(blocks: DocumentBlock[]): string {
  let above: Paragraph | undefined;
  let emptyLines = 0;
  return withoutFrames(blocks)
    .map((block) => {
      const text = blockToMarkdown(block);
      if (text === "") {
        emptyLines++;
        return "";
      }
      const paragraph = "paragraph" in block ? block.paragraph : undefined;
      const gap = gapBetween(above, paragraph, emptyLines);
      [above, emptyLines] = [paragraph, 0];
      return gap + text;
    })
    .join("")
    .trim();
}

/** A list stays together; everything else is apart. What has more room above it, such as a signature, keeps that. */
function gapBetween(above = noText, below = noText, emptyLines = 0): string {
  if (listOf(above) && listOf(below)) return "\n";
  const isText = [above, below].every((each) => each !== noText && !each.heading && !listOf(each));
  // Without room below a paragraph, an empty line is the usual distance.
  return "\n\n" + (isText && above.spacing?.after ? "\n".repeat(emptyLines) : "");
}

function blockToMarkdown(block: DocumentBlock): string {
  if ("table" in block) return tableToMarkdown(block.table);
  if ("other" in block) return block.other.text ?? "";
  const { paragraph } = block;
  const text = paragraphText(paragraph);
  if (text === "") return "";
  const heading = /^Heading(\d)$/.exec(paragraph.heading ?? "")?.[1];
  if (heading) return `${"#".repeat(Number(heading))} ${text}${numberRemark(paragraph)}`;
  const list = listOf(paragraph);
  if (!list) return text + numberRemark(paragraph);
  const indent = "  ".repeat(list.level);
  if (!list.isOrdered) return `${indent}- ${text.replaceAll("\n", `\n${indent}  `)}`;
  const number = String(paragraph.number?.count ?? list.start);
  const [, plain] = /^\(?(\d+)[.)]?$/.exec(paragraph.number?.shown ?? "") ?? [];
  const lines = text.replaceAll("\n", `\n${indent}${" ".repeat(number.length + 2)}`);
  return `${indent}${number}. ${lines}${plain === number ? "" : numberRemark(paragraph)}`;
}

/**
 * Others speak of "clause 2.1", which Markdown can't count. As a comment, it is none of the text that a model
 * quotes for an edit.
 */
const numberRemark = ({ number }: Paragraph) =>
  number?.shown ? ` ${sideNote("number", number.shown)}` : "";

function listOf({ numbering, bullet }: Paragraph) {
  if (!numbering && !bullet) return undefined;
  const { level = 0, isOrdered = false, start = 1 } = { ...bullet, ...numbering };
  return { level, isOrdered, start };
}

function paragraphText({ text, children = [], heading }: Paragraph): string {
  if (text !== undefined) return text.trim();
  const runs = children.map((run): Run => (typeof run === "string" ? { text: run } : run));
  // Neighbours of one format are one emphasis.
  const pieces = runs.reduce<{ text: string; mark: string }[]>((joined, run) => {
    // What is struck out often counts no more, in headings, too.
    const emphasis = heading ? "" : (run.bold ? "**" : "") + (run.italic ? "*" : "");
    const mark = run.hidden && run.text.trim() ? "hidden" : emphasis + (run.strike ? "~~" : "");
    const last = joined.at(-1);
    if (run.choice) joined.push({ text: sideNote("choice", run.choice) + run.text, mark: "" });
    else if (last?.mark === mark) last.text += run.text;
    else joined.push({ text: run.text, mark });
    return joined;
  }, []);
  return pieces.map(withMark).join("").trim();
}

function withMark({ text, mark }: { text: string; mark: string }): string {
  if (!mark) return text;
  const end = mark.split("").toReversed().join("");
  // The blanks around the words stay outside.
  return text.replace(/\S(?:.*\S)?/s, (words) =>
    mark === "hidden" ? sideNote(mark, words) : mark + words + end,
  );
}

function tableToMarkdown({ rows }: Table): string {
  // The last row decides the alignment: a header may be centred above amounts on the right.
  const rules = columnsOf(rows.at(-1) ?? { cells: [] }).map((cell) => {
    const block = cell?.children[0];
    const alignment = block && "paragraph" in block ? block.paragraph.alignment : undefined;
    return alignmentRules.get(alignment);
  });
  return rowsToMarkdown(
    rows.map((row) => columnsOf(row).map((cell) => (cell ? cellText(cell.children) : ""))),
    rules,
  );
}

const alignmentRules = new Map<string | undefined, string>([
  ["center", ":---:"],
  ["right", "---:"],
]);

const cellText = (children: DocumentBlock[]) =>
  withoutFrames(children)
    .map((block) =>
      "paragraph" in block
        ? (paragraphText(block.paragraph) + numberRemark(block.paragraph)).trim()
        : collectOfficeText(block).join(" "),
    )
    .filter(Boolean)
    .join(" / ");

const onOneLine = (text: string) =>
  text.replaceAll(/\s+/g, (space) => (space.includes("\n") ? " " : space));

function rowsToMarkdown(
  [header = [], ...rows]: string[][],
  rules: (string | undefined)[] = [],
): string {
  const line = (cells: string[]) =>
    `| ${cells.map((cell) => onOneLine(cell.replaceAll("|", "\\|"))).join(" | ")} |`;
  const rule = line(header.map((_, column) => rules[column] ?? "---"));
  return [line(header), rule, ...rows.map(line)].join("\n");
}

function workbookToText(tree: WorkbookTree): string {
  return tree.worksheets
    .map((sheet) => {
      const lines = [...rowTexts(sheet, tree).values()];
      return [`## Sheet "${sheet.name}"`, ...(lines.length > 0 ? lines : ["(empty)"])].join("\n");
    })
    .join("\n\n");
}

/** In points. In a lower one, nobody sees a text. */
const lowestRow = 1.5;

/**
 * One line for each row that is not empty, by its number. Every cell has its address, so that empty
 * ones can be left out. Who has filtered a list sees and means only some of its rows.
 */
export function rowTexts(
  { rows, covered, painted = [] }: Worksheet,
  tree: WorkbookTree,
): Map<number, string> {
  const unseen = new Set(covered);
  let number = 0;
  return new Map(
    rows.flatMap(({ rowNumber, cells, hidden, height = lowestRow }) => {
      number = rowNumber ?? number + 1;
      const text = cellsToText(cells, number, { tree, unseen, painted }).join(" | ");
      return text
        ? [[number, text + (hidden || height < lowestRow ? " | (hidden row)" : "")] as const]
        : [];
    }),
  );
}

function cellsToText(
  cells: SheetCell[],
  row: number,
  {
    tree,
    unseen,
    painted,
  }: { tree: WorkbookTree; unseen: ReadonlySet<string>; painted: CellRange[] },
): string[] {
  let column = 0;
  return cells.flatMap((cell) => {
    column = columnFromOne(cell.reference ?? "") || column + 1;
    const formula = typeof cell.formula === "object" ? cell.formula.formula : cell.formula;
    const empty = formula && (cell.value ?? null) === null ? "(not calculated)" : "";
    const value =
      timeOf(cell, tree) ??
      cell.error ??
      (markedText(cell.value) || collectOfficeText({ value: cell.value }).join("") || empty);
    if (value.trim() === "" && !formula) return [];
    const address = `${columnLettersFromOne(column)}${row}`;
    const place = { row: row - 1, col: column - 1 };
    const look = lookOf(cell, tree, () => painted.some((range) => isInRange(range, place)));
    const others =
      look.isUnseen || unseen.has(address)
        ? ["(hidden)"]
        : [...currencyOf(cell, tree), ...otherLookOf(cell, tree)];
    const signs = readSymbols(value, look.symbols);
    const amount = [value, ...(signs === value ? [] : [`(${signs})`]), ...others].join(" ");
    const shown = look.isStruckOut ? `~~${amount}~~` : amount;
    return `${address}: ${formula ? `=${formula} -> ` : ""}${onOneLine(shown)}`;
  });
}

/** Where only some of the words are struck out, as in "~~100~~ 80". */
const markedText = (value: SheetCell["value"]) =>
  typeof value === "object" && value && "marked" in value ? value.marked : undefined;

/** The last of four sections is for texts. */
const hidesTexts = /^(?:[^;]*;){3}$/;

function lookOf(cell: SheetCell, tree: WorkbookTree, isPainted: () => boolean) {
  const { style } = cell;
  const { cellXfs, fonts, fills } = tree;
  const { fontId = 0, fillId = 0 } =
    cellXfs?.[(typeof style === "object" ? style.base : style) ?? 0] ?? {};
  const { color, symbols, strike = false } = fonts?.[fontId] ?? {};
  const behind = fillId === 0 ? "FFFFFF" : fills?.[fillId]?.color;
  return {
    /** Such as an order that was cancelled. */
    isStruckOut: strike,
    symbols,
    /** Many write in white what only they are to know, or black it out. */
    isUnseen:
      (behind !== undefined && isAlike(color ?? "000000", behind) && !isPainted()) ||
      (typeof cell.value === "string" && hidesTexts.test(cellFormat(tree, cell) ?? "")),
  };
}

/** As the cell shows it: without it, a price in another currency would be added to the others. */
const currencyOf = (cell: SheetCell, tree: WorkbookTree) =>
  typeof cell.value === "number" ? signsOf(cellFormat(tree, cell)).slice(0, 1) : [];

/** A section of a format that shows digits, signs and brackets, and nothing else. */
const plainSection = /^[-+(]?(?:General|[#?,]*0?(?:\.[0#?]+)?(?:E[-+]0+|\/[?\d]+)?|@)[-)]?$/i;

/**
 * Whether a format says more than the number: a unit as in '0 "boxes"', per cent, thousands, the first zeros of a
 * postcode. Its currency is told apart.
 */
function saysMore(format: string): boolean {
  const currencies = signsOf(format).filter((sign) => codesOfSign(sign).length > 0);
  const signs = format
    .replaceAll(/\[\$([^\]-]*)[^\]]*\]|\[[^\]]*\]|[_*]./g, "$1")
    .replaceAll(/["\\\s]/g, "");
  return currencies
    .reduce((rest, sign) => rest.replaceAll(sign.replaceAll(/\s/g, ""), ""), signs)
    .split(";")
    .some((section) => !plainSection.test(section));
}

/**
 * Below "Change in %", 0.9 would be taken for less than one, and below "in thousands", 1250000 for a billion.
 * Nor does 10 say whether it means pieces or boxes, or 1067 that the postcode is 01067.
 */
function otherLookOf(cell: SheetCell, tree: WorkbookTree): string[] {
  const numberFormat = cellFormat(tree, cell);
  if (typeof cell.value !== "number" || !numberFormat || isDateOrTime(numberFormat)) return [];
  const shown = shownText({ text: "", style: { numberFormat } }, cell.value);
  if (shown === "") return cell.value === 0 ? [] : ["(hidden)"];
  return shown !== String(cell.value) && saysMore(numberFormat) ? [`(${shown})`] : [];
}

/** Half past nine, which is stored as 0.3958. */
function timeOf(cell: SheetCell, tree: WorkbookTree): string | undefined {
  const numberFormat = cellFormat(tree, cell);
  if (typeof cell.value !== "number" || formatKind(numberFormat) !== "time") return undefined;
  return shownText({ text: "", style: { numberFormat } }, cell.value);
}

function presentationToMarkdown({ slides, size }: PresentationTree): string {
  return slides
    .map(({ children, notes }, index) => {
      const parts = children.map((element) => {
        const [frame] = Object.values(element) as [Frame];
        const text = elementToMarkdown(element);
        return text && isBesideSlide(frame, size) ? sideNote("hidden", text) : text;
      });
      return [`## Slide ${index + 1}`, ...parts, notes && `Notes: ${notes}`]
        .filter(Boolean)
        .join("\n");
    })
    .join("\n\n");
}

function elementToMarkdown(element: SlideElement): string {
  if ("table" in element)
    return rowsToMarkdown(element.table.rows.map(({ cells }) => cells.map(({ text }) => text)));
  if ("chart" in element) {
    const { title, categories, series } = element.chart;
    const values = categories.map((name, at) => `${name}: ${series.values[at]}`);
    return `Chart "${title.text}": ${values.join(", ")}`;
  }
  const paragraphs = element.shape.textBody?.paragraphs ?? [];
  return paragraphs
    .map(({ properties, children: runs }) => {
      const text = runs
        .map((run) => run.text)
        .join("")
        .trim();
      const { bullet } = properties ?? {};
      if (!text || !bullet) return text;
      const { number, char } = bullet;
      // Many offers list so what is included and what is not.
      const sign = !number && /[✓✗☑☒]/.test(char) ? ` ${sideNote("sign", char)}` : "";
      return `${number ? `${number}.` : "-"} ${text}${sign}`;
    })
    .filter(Boolean)
    .join("\n");
}
