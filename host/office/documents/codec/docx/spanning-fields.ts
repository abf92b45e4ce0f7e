// A table of contents or a bibliography is one field over several paragraphs, with a mark in the first and one behind
// the last, often in the empty line below. Programs write anew all that stands between the two.
import type { DocumentBlock, OtherNode, Paragraph } from "#bridge/shared/office/document-tree.ts";
import { isSameData } from "../values.ts";
import { child, descendants, parseXml, prefixedAttribute, type XmlElement } from "../xml-reader.ts";
import { outerXml, replaceInside, rewrite } from "../xml-writer.ts";
import type { ParsedDocument } from "./read-document.ts";

interface SpanningField {
  /** The runs with the first mark and the instruction. */
  beginning: XmlElement[];
  end: XmlElement;
  /** The paragraphs with these, by their `sourceId`. */
  first: string;
  last: string;
  /** The blocks that hold its text. */
  texts: string[];
}

function idsOf(block: DocumentBlock | undefined): string[] {
  if (!block) return [];
  const node: Pick<Paragraph, "sourceId" | "restOf" | "joined"> =
    "paragraph" in block ? block.paragraph : "table" in block ? block.table : block.other;
  const { sourceId, restOf, joined = [] } = node;
  return [sourceId, restOf, ...joined].filter((id) => id !== undefined);
}

function findSpanningFields(blocks: DocumentBlock[], document: ParsedDocument): SpanningField[] {
  const fields: SpanningField[] = [];
  const open: { beginning: XmlElement[]; isBegun: boolean; from: number }[] = [];
  const ids = blocks.flatMap(idsOf);
  for (const [at, last] of ids.entries()) {
    const element = document.modelOf({ like: last })?.element;
    if (element?.name !== "p") continue;
    let hasText = false;
    for (const run of descendants(element, "r")) {
      const marks = run.children.map((each) => prefixedAttribute(each, "fldCharType"));
      if (marks.includes("begin")) open.push({ beginning: [], isBegun: false, from: at });
      for (const field of open) if (!field.isBegun) field.beginning.push(run);
      const field = open.at(-1);
      if (field && marks.includes("separate")) field.isBegun = true;
      if (field && marks.includes("end")) {
        open.pop();
        const { beginning, from } = field;
        const texts = ids.slice(from, hasText ? at + 1 : at);
        if (from < at) fields.push({ beginning, end: run, first: ids[from]!, last, texts });
      }
      hasText ||= child(run, "t") !== undefined;
    }
  }
  return fields;
}

interface Move {
  run: XmlElement;
  /** The `sourceId` of the paragraph. */
  id: string;
  place: "out" | "start" | "end";
}

/**
 * Where the lines of such a field were moved or deleted, or its last mark stands beside a changed text, its marks go to
 * the lines that are now the first and the last.
 */
export function keepFieldsApart(
  before: DocumentBlock[],
  blocks: DocumentBlock[],
  document: ParsedDocument,
): void {
  // Word processors mostly put the contents into a frame of their own.
  for (const block of blocks) {
    const { blocks: inner, sourceId: like } = ("other" in block && block.other) || {};
    const origin = document.modelOf<OtherNode>({ like });
    if (inner) keepFieldsApart(origin?.node.blocks ?? [], inner, document);
  }
  const moves: Move[] = [];
  for (const { beginning, end, first, last, texts } of findSpanningFields(before, document)) {
    const findOwn = (block: DocumentBlock | undefined) =>
      idsOf(block).find((id) => texts.includes(id));
    const from = blocks.findIndex(findOwn);
    const isOther = (block: DocumentBlock, at: number) =>
      at > from && idsOf(block).length > 0 && !findOwn(block);
    const behind = blocks.findIndex(isOther);
    const to = blocks.slice(0, behind < 0 ? undefined : behind).findLastIndex(findOwn);
    const below = blocks[to + 1];
    const isAsRead =
      below &&
      "paragraph" in below &&
      isSameData(below.paragraph, document.modelOf({ like: last })?.node);
    const endsWell = texts.includes(last) ? idsOf(blocks[to]).includes(last) : isAsRead;
    if (idsOf(blocks[from]).includes(first) && endsWell) continue;

    moves.push({ run: end, id: last, place: "out" });
    for (const run of beginning) moves.push({ run, id: first, place: "out" });
    const [newFirst, newLast] = [findOwn(blocks[from]), findOwn(blocks[to])];
    if (!newFirst || !newLast) continue;
    moves.push({ run: end, id: newLast, place: "end" });
    for (const run of beginning) moves.push({ run, id: newFirst, place: "start" });
  }
  for (const [like, own] of Map.groupBy(moves, ({ id }) => id)) {
    const origin = document.modelOf({ like })!;
    const runsAt = (place: Move["place"]) =>
      own.filter((move) => move.place === place).map(({ run }) => run);
    const start = runsAt("start").map(outerXml).join("");
    const properties = child(origin.element, "pPr");
    const content = replaceInside(origin.element, [
      ...(properties ? [[properties, outerXml(properties) + start] as const] : []),
      ...runsAt("out").map((run) => [run, ""] as const),
    ]);
    origin.element = parseXml(
      rewrite(origin.element, {}, [!properties && start, content, runsAt("end").map(outerXml)]),
    );
  }
}
