import { child, descendants, prefixedAttribute, type XmlElement } from "../xml-reader.ts";

/** A place whose text a program makes, such as the number of a page. */
export interface Field {
  /** One element, or all runs from the beginning to the end. */
  parts: [XmlElement, ...XmlElement[]];
  /** Such as `DATE \@ "dd.MM.yyyy"`. */
  instruction: string;
}

const asShown = String.raw`(?:\s+\\(?:[hnrw]|\*\s*(?:ARABIC|MERGEFORMAT)))*\s*$`;
/** Counts figures or tables, by the name of what it counts. */
export const counter = new RegExp(String.raw`^\s*SEQ\s+(\S+)${asShown}`, "i");
/** Shows a text that has a name, such as the number of a figure, or the number of the clause that has it. */
export const quotation = new RegExp(String.raw`^\s*REF\s+(\S+)${asShown}`, "i");
export const isClauseNumber = (instruction: string) => /^\s*REF\b.*\\[nrw]/i.test(instruction);
/** Stands behind what was written into one of these, until `settleFields` has seen it. */
export const writtenResult = "\uFFFE";
/** The same where a number has stayed, and others were written beside it. */
export const keptResult = writtenResult.repeat(2);

/** Such as 5, 3.1 and 3.1(a). */
export const numbersIn = (text: string): string[] => text.match(/\d+(?:\.\d+)*(?:\(\w+\))*/g) ?? [];

export function fieldsIn(paragraph: XmlElement): Field[] {
  const fields: Field[] = [];
  let parts: XmlElement[] = [];
  let depth = 0;
  for (const element of paragraph.children) {
    const type = prefixedAttribute(child(element, "fldChar"), "fldCharType");
    if (type === "begin") depth++;
    if (depth > 0 || element.name === "fldSimple") parts.push(element);
    if (type === "end") depth--;
    const [first, ...others] = parts;
    if (depth > 0 || !first) continue;
    const instruction =
      prefixedAttribute(first, "instr") ??
      parts.map((part) => child(part, "instrText")?.text ?? "").join("");
    fields.push({ parts: [first, ...others], instruction });
    parts = [];
  }
  return fields;
}

/**
 * The fields, and as such with no instruction what somebody has inserted and nobody has accepted yet: whoever
 * refuses that would remove what was written beside it, too. Nor does a link take that over.
 */
export function closedTextsIn(paragraph: XmlElement): Field[] {
  const fields = fieldsIn(paragraph);
  const inFields = new Set(fields.flatMap(({ parts }) => parts));
  const inserted = paragraph.children.filter(
    (each) => /^(?:ins|moveTo|hyperlink)$/.test(each.name) && !inFields.has(each),
  );
  return [...fields, ...inserted.map((each): Field => ({ parts: [each], instruction: "" }))];
}

export const runsOfField = ({ parts }: Field): XmlElement[] =>
  parts.flatMap((part) => (part.name === "r" ? part : descendants(part, "r")));
