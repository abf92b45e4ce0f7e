// A node that is as it was read is copied from its file. One that was edited is patched into its
// old markup. Only new nodes are written from the tree alone.
import type {
  DocumentBlock,
  Paragraph,
  Run,
  Table,
  TableCell,
  TableRow,
} from "#bridge/shared/office/document-tree.ts";
import { collectOfficeText } from "#bridge/shared/office/text.ts";
import { isMostlyRightToLeft, isRightToLeft } from "#bridge/shared/office/direction.ts";
import { columnsOf } from "../../model/row-columns.ts";
import { isSameData, whole } from "../values.ts";
import { child, descendants, parseXml, type XmlElement } from "../xml-reader.ts";
import { outerXml, replaceInside, replaceList, rewrite, type Replacement } from "../xml-writer.ts";
import { counter, fieldsIn, writtenResult } from "./fields.ts";
import { w } from "./markup.ts";
import type { Origin, ParsedDocument } from "./read-document.ts";
import { isFromRightToLeft, readRunFormat } from "./read-properties.ts";
import { isLikeText, type ParsedRun, readRuns } from "./read-runs.ts";
import {
  cellProperties,
  copyProperties,
  paragraphProperties,
  type PropertyMarkup,
  runProperties,
  tableProperties,
  writeProperties,
} from "./write-properties.ts";
import { goesOnMerge } from "./unseen-text.ts";
import { replaceRuns, runsOf, withoutEmphasis, writeRun } from "./write-runs.ts";

/** A spacer or rule would otherwise add the height of a line of text to its spacing. */
const smallMark = w("rPr", {}, w("sz", { val: 8 }));

const changeMarks = { ins: "", del: "", moveFrom: "", moveTo: "", rPrChange: "" };

const defaultTableWidth = 9000;
const plainLine = { style: "single", color: "auto", size: 4 };
/** For a table that says nothing of its looks, as one inserted in the editor. */
const plainBorders: Table["borders"] = {
  top: plainLine,
  left: plainLine,
  bottom: plainLine,
  right: plainLine,
  insideHorizontal: plainLine,
  insideVertical: plainLine,
};

function writeBlock(block: DocumentBlock, document: ParsedDocument): string {
  if ("paragraph" in block) return writeParagraph(block.paragraph, document);
  if ("table" in block) return writeTable(block.table, document);
  const { blocks } = block.other ?? {};
  const origin = block.other && document.takeOrigin(block.other);
  if (!origin) return "";
  const { element, node } = origin;
  const content = child(element, "sdtContent");
  if (!content || !blocks || isSameData(blocks, node.blocks)) return outerXml(element);
  const written = rewrite(content, {}, writeClosedBlocks(blocks, document));
  return rewrite(element, {}, replaceInside(element, [[content, written]]));
}

/** All items of an Arabic list have their signs at the right, also a name in Latin letters and a figure. */
function noteMirroredItems(blocks: DocumentBlock[], document: ParsedDocument): void {
  let list: Paragraph[] = [];
  for (const block of [...blocks, undefined]) {
    const paragraph = block && "paragraph" in block ? block.paragraph : undefined;
    if (paragraph?.numbering ?? paragraph?.bullet) list.push(paragraph);
    else {
      if (isMostlyRightToLeft(collectOfficeText(list).join(" ")))
        for (const item of list) document.mirroredItems.add(item);
      list = [];
    }
  }
}

/** A new table stays apart from the one beside it: word processors would join them. */
export function writeBlocks(blocks: DocumentBlock[], document: ParsedDocument): string {
  noteMirroredItems(blocks, document);
  return blocks
    .map((block, index) => {
      const above = blocks[index - 1];
      const isOnTable = "table" in block && above && "table" in above;
      const isJoined = isOnTable && !(block.table.sourceId && above.table.sourceId);
      return (isJoined ? w("p") : "") + writeBlock(block, document);
    })
    .join("");
}

/** For a cell, header or footer, which must end with a paragraph. */
export function writeClosedBlocks(blocks: DocumentBlock[], document: ParsedDocument): string {
  const last = blocks.findLast((block) => !("other" in block && block.other.hidden));
  const closing = !last || "table" in last ? w("p") : "";
  return writeBlocks(blocks, document) + closing;
}

/** `sectPr` holds the properties of the section that the paragraph ends. */
export function writeParagraph(
  paragraph: Paragraph,
  document: ParsedDocument,
  sectPr = "",
): string {
  const taken = document.takeParagraph(paragraph);
  const former = taken ?? document.modelOf<Paragraph>({ like: paragraph.restOf });
  const isNewHeading = former && paragraph.heading && !former.node.heading;
  const origin =
    taken && isNewHeading
      ? { ...taken, element: parseXml(withoutFonts(outerXml(taken.element))) }
      : taken;
  const oldSection = child(origin?.element, "pPr", "sectPr");
  const oldSectPr = oldSection ? outerXml(oldSection) : "";
  const part = document.splitParagraphs.get(paragraph);
  const split = part && isNewHeading ? withoutFonts(part) : part;
  if (!split && origin && sectPr === oldSectPr && isSameData(paragraph, origin.node))
    return outerXml(origin.element);

  const model = !origin && document.modelOf(paragraph);
  if (model) return writeLikeParagraph(model, paragraph, sectPr);
  const runs = runsOf(paragraph);
  const isMirrored = origin
    ? isFromRightToLeft(child(origin.element, "pPr"))
    : document.mirroredItems.has(paragraph) ||
      isRightToLeft(runs.map(({ text }) => text).join(""), document.isRightToLeft);
  const markup: PropertyMarkup = {
    ...paragraphProperties(paragraph, document.definitions, isMirrored),
    ...(!origin && { bidi: isMirrored ? w("bidi") : "" }),
    sectPr,
  };
  const isSpacer = paragraph.spacing && paragraph.text === undefined && !paragraph.children;
  if (!origin && isSpacer) return w("p", {}, writeProperties("pPr", { ...markup, rPr: smallMark }));
  const newRuns = (mark?: ParsedRun) =>
    runs.map((run) => {
      const shown = mark && paragraph.text === undefined ? { ...withoutEmphasis, ...run } : run;
      const written = writeNewRun(shown, isMirrored, mark);
      return run.link && run.text
        ? w("hyperlink", { "r:id": document.linkTo(run.link) }, written)
        : written;
    });
  if (!origin) {
    const look = lookToFollow(paragraph, document);
    const followed = document.followedBy(paragraph)?.element;
    const isEmpty = followed && readRuns(followed).length === 0;
    const caption = followed && writeCaption(followed, runs, isMirrored);
    return w(
      "p",
      {},
      writeProperties("pPr", { ...markup, ...look?.own }, look),
      split ?? caption ?? newRuns(isEmpty ? readMark(followed) : undefined),
    );
  }

  const { element, node } = origin;
  const oldProperties = child(element, "pPr");
  const asRead: PropertyMarkup = {
    ...paragraphProperties(node, document.definitions, isMirrored),
    sectPr: oldSectPr,
  };
  // An item of a list that its old style has made needs its own place there.
  const isRestyled = markup.pStyle !== asRead.pStyle;
  if (isRestyled && !child(oldProperties, "numPr")) asRead.numPr = "";
  const oldRuns = readOldRuns(origin);
  // Somebody may have deleted the line, and the user writes into it: it must not join the next one.
  const mark = runs.some(({ text }) => text) && oldRuns.length === 0 && child(oldProperties, "rPr");
  const own = mark ? { ...markup, rPr: copyProperties(mark, { del: "" }) } : markup;
  return rewrite(element, {}, [
    writeProperties("pPr", own, { element: oldProperties, asRead }),
    // The editor shows a picture or a page break below the text.
    oldRuns.length === 0 && newRuns(isRestyled ? undefined : readMark(element)),
    split ??
      replaceInside(element, [
        ...removal(oldProperties),
        ...replaceRuns(oldRuns, paragraph, element),
      ]),
  ]);
}

/** As for word processors, a new heading has the font and the size of its style. */
const withoutFonts = (markup: string) => markup.replaceAll(/<w:(?:rFonts|sz|szCs)\b[^>]*\/>/g, "");

/** The properties of the paragraph before, without its page break and what somebody has changed there. */
function lookToFollow(paragraph: Paragraph, document: ParsedDocument) {
  const { element, node } = document.followedBy(paragraph) ?? {};
  const properties = child(element, "pPr");
  if (!properties || !node) return undefined;
  const isMirrored = isFromRightToLeft(properties);
  const mark = copyProperties(child(properties, "rPr"), changeMarks);
  const own = { pageBreakBefore: "", pPrChange: "", rPr: mark };
  const asRead: PropertyMarkup = {
    ...paragraphProperties(node, document.definitions, isMirrored),
    bidi: isMirrored ? w("bidi") : "",
    ...Object.fromEntries([...Object.keys(own), "sectPr"].map((name) => [name, "replaced"])),
  };
  return { element: properties, asRead, own };
}

/** Signs and figures between words run as these do. `like` has the look where the run says nothing else. */
function writeNewRun(run: Run, isMirrored: boolean, like?: ParsedRun): string {
  const runsLeft = isRightToLeft(run.text, isMirrored) || (isMirrored && !/\p{L}/u.test(run.text));
  const markup = {
    ...runProperties({ ...like?.run, ...run }),
    ...(runsLeft && { rtl: w("rtl") }),
  };
  const old = like && { element: child(like.element, "rPr"), asRead: runProperties(like.run) };
  return writeRun(run, writeProperties("rPr", markup, old));
}

/**
 * The number of a new "Figure 3: Map" is counted as that of the caption which it goes on from. Without a sign behind the
 * number, it may begin a sentence.
 */
function writeCaption(former: XmlElement, runs: Run[], isMirrored: boolean): string[] | undefined {
  const field = fieldsIn(former).find(({ instruction }) => counter.test(instruction));
  const [first, ...others] = runs;
  const [, label, number, title] = /^(\D+\s)(\d+)([.:].*)/s.exec(first?.text ?? "") ?? [];
  if (!field || !first || !label || !number) return undefined;
  const before = descendants(former, "t")
    .filter(({ start }) => start < field.parts[0].start)
    .map(({ text }) => text);
  if (before.join("").trim() !== label.trim()) return undefined;
  const write = (text?: string) => writeNewRun({ ...first, text: text ?? "" }, isMirrored);
  return [
    write(label),
    w(
      "fldSimple",
      { instr: field.instruction },
      write(number).replace("</w:t>", `${writtenResult}$&`),
    ),
    write(title),
    ...others.map((run) => writeNewRun(run, isMirrored)),
  ];
}

/** Below this, in points, an empty line is only a distance. */
const leastSize = 6;

/** The mark at the end of a paragraph, which word processors show as a sign: an empty line or cell has its look from it. */
function readMark(paragraph: XmlElement): ParsedRun | undefined {
  const mark = child(paragraph, "pPr", "rPr");
  if (!mark) return undefined;
  const isDistance = (readRunFormat(mark).size ?? leastSize) < leastSize;
  const hidden = { vanish: "", specVanish: "", ...(isDistance && { sz: "", szCs: "" }) };
  const element = parseXml(w("r", {}, copyProperties(mark, { ...changeMarks, ...hidden })));
  return { element, run: { text: "", ...readRunFormat(child(element, "rPr")) }, isApart: false };
}

function readOldRuns({ element, node }: Origin<Paragraph>): ParsedRun[] {
  const texts = runsOf(node).filter(({ text }) => text);
  return readRuns(element).map((old, at) => ({ ...old, isHidden: texts[at]?.hidden }));
}

/** With the properties of another paragraph, and those of its last words that are seen where a run says nothing else. */
function writeLikeParagraph(
  model: Origin<Paragraph>,
  paragraph: Paragraph,
  sectPr: string,
): string {
  const last = readOldRuns(model).findLast(isLikeText) ?? readMark(model.element);
  const old = { element: child(last?.element, "rPr"), asRead: runProperties(last?.run ?? {}) };
  const write = (run: Run) =>
    writeRun(run, writeProperties("rPr", runProperties({ ...last?.run, ...run }), old));
  const properties = copyProperties(child(model.element, "pPr"), { sectPr, pPrChange: "" });
  return w("p", {}, properties, runsOf(paragraph).map(write));
}

const removal = (element: XmlElement | undefined): Replacement[] =>
  element ? [[element, ""]] : [];

/**
 * Where the first of several merged rows is gone, its merged cell begins in the next one. Otherwise that row would count
 * as one of those above.
 */
function keepMergedCells(table: Table, before: Table, document: ParsedDocument): Table {
  const kept = new Set(table.rows.map(({ sourceId }) => sourceId));
  const heirs = new Map<string | undefined, TableCell>();
  let gone: (TableCell | undefined)[] = [];
  for (const row of before.rows) {
    const isKept = kept.has(row.sourceId);
    gone = columnsOf(row).map((cell, column) => {
      const old = cell && document.modelOf({ like: cell.sourceId })?.element;
      const start = goesOnMerge(child(old, "tcPr")) ? gone[column] : cell;
      if (isKept && start && start !== cell) heirs.set(cell?.sourceId, start);
      return isKept ? undefined : start;
    });
  }
  if (heirs.size === 0) return table;
  const takeOver = (cell: TableCell): TableCell => {
    const start = heirs.get(cell.sourceId);
    if (!start) return cell;
    const heir = hasSeenText(cell) ? cell : { ...cell, children: start.children };
    document.mergeStarts.add(heir);
    return heir;
  };
  return { ...table, rows: table.rows.map((row) => ({ ...row, cells: row.cells.map(takeOver) })) };
}

function writeTable(edited: Table, document: ParsedDocument): string {
  const origin = document.takeOrigin(edited);
  if (origin && isSameData(edited, origin.node)) return outerXml(origin.element);
  const table = origin ? keepMergedCells(edited, origin.node, document) : edited;
  const text = collectOfficeText(table.rows).join(" ");
  const isMirrored = !origin && isRightToLeft(text, document.isRightToLeft);
  const rows = table.rows
    .filter(({ cells }) => cells.length > 0)
    .map((row) => writeRow(isMirrored ? withFiguresRight(row) : row, document));
  if (rows.length === 0) return "";

  const columnWidths = table.columnWidths ?? equalColumns(table, document);
  const columns = columnWidths.map((width) => w("gridCol", { w: whole(width) }));
  const grid = w("tblGrid", {}, columns);
  if (!origin) {
    const markup = {
      ...tableProperties({ borders: plainBorders, ...table, columnWidths }),
      ...(isMirrored && { bidiVisual: w("bidiVisual") }),
    };
    return w("tbl", {}, writeProperties("tblPr", markup), grid, rows);
  }

  const { element, node } = origin;
  const [oldProperties, oldGrid] = [child(element, "tblPr"), child(element, "tblGrid")];
  const replacements = replaceList(descendants(element, "tr"), rows);
  if (oldProperties) {
    const old = { element: oldProperties, asRead: tableProperties(node) };
    replacements.push([oldProperties, writeProperties("tblPr", tableProperties(table), old)]);
  }
  if (oldGrid && !isSameData(columnWidths, node.columnWidths)) replacements.push([oldGrid, grid]);
  return rewrite(element, {}, replaceInside(element, replacements));
}

/** Below a heading that begins at the right, so do figures. */
const withFiguresRight = (row: TableRow): TableRow => ({
  ...row,
  cells: row.cells.map((cell) => ({
    ...cell,
    children: (cell.children ?? []).map((block) =>
      "paragraph" in block && !/\p{L}/u.test(collectOfficeText(block).join(""))
        ? { paragraph: { ...block.paragraph, alignment: block.paragraph.alignment ?? "right" } }
        : block,
    ),
  })),
});

function equalColumns({ rows, width }: Table, { sections: [section] }: ParsedDocument): number[] {
  const count = rows.reduce((most, { cells }) => Math.max(most, cells.length), 1);
  const { pageSize, pageMargin: { left = 0, right = 0 } = {} } = section ?? {};
  // A letter may have wide margins.
  const widest = Math.min(defaultTableWidth, pageSize ? pageSize.width - left - right : Infinity);
  return Array<number>(count).fill((width?.size ?? widest) / count);
}

function writeRow(row: TableRow, document: ParsedDocument): string {
  const element = document.takeOrigin(row)?.element;
  const cells = row.cells.map((cell) => writeCell(cell, document));
  const model = document.modelOf(row)?.element;
  if (!element && model) return w("tr", {}, copyProperties(child(model, "trPr")), cells);
  if (!element) return w("tr", {}, w("trPr", {}, w("cantSplit")), cells);
  return rewrite(
    element,
    {},
    replaceInside(element, replaceList(descendants(element, "tc"), cells)),
  );
}

const hasSeenText = ({ children }: TableCell): boolean =>
  (children ?? []).some(
    (block) =>
      "paragraph" in block &&
      runsOf(block.paragraph).some(({ text, hidden }) => text.trim() && !hidden),
  );

function writeCell(cell: TableCell, document: ParsedDocument): string {
  const origin = document.takeOrigin(cell);
  if (origin && isSameData(cell, origin.node)) return outerXml(origin.element);
  const blocks = writeClosedBlocks(cell.children ?? [], document);
  const model = origin ? undefined : document.modelOf(cell)?.element;
  const old = origin && {
    element: child(origin.element, "tcPr"),
    asRead: cellProperties(origin.node),
  };
  // What is written into a cell below a merged one would be out of sight: it ends the merge.
  const hasNewText = hasSeenText(cell);
  if (model) {
    const like = child(model, "tcPr");
    const merge = hasNewText ? { val: "restart" } : {};
    return w(
      "tc",
      {},
      copyProperties(like, child(like, "vMerge") && { vMerge: w("vMerge", merge) }),
      blocks,
    );
  }
  const markup = {
    ...cellProperties(cell),
    ...((hasNewText || document.mergeStarts.has(cell)) &&
      goesOnMerge(old?.element) && { vMerge: w("vMerge", { val: "restart" }) }),
  };
  return w("tc", {}, writeProperties("tcPr", markup, old), blocks);
}
