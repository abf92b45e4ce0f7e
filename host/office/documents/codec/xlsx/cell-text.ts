import type { CellValue } from "#bridge/shared/office/workbook-tree.ts";
import { raiseText } from "#bridge/shared/office/raised-text.ts";
import { child, childrenNamed, isTrue, type XmlElement } from "../xml-reader.ts";
import { escapeXml } from "../xml-writer.ts";

// In the texts of a workbook, "_x000D_" stands for the character with that code.
const characterCode = /_x([\da-f]{4})_/gi;

export function decodeCellText(text: string): string {
  if (!text.includes("_x")) return text;
  return text.replace(characterCode, (_, code: string) =>
    String.fromCharCode(Number.parseInt(code, 16)),
  );
}

export const encodeCellText = (text: string): string =>
  escapeXml(text.replace(characterCode, "_x005F$&"));

export function textOfValue(value: CellValue | undefined): string {
  if (value instanceof Date) return value.toISOString().slice(0, 10);
  if (typeof value !== "object" || value === null) return String(value ?? "");
  return value.text ?? value.runs?.map(({ text }) => text).join("") ?? "";
}

function textOfPart(part: XmlElement): string {
  const text = child(part, "t")?.text ?? "";
  const place = child(part, "rPr", "vertAlign")?.attributes.val;
  return place === "superscript" ? raiseText(text) : text;
}

/** The text of a shared or inline string, without its phonetic reading. */
export const readStringItem = (item: XmlElement): string =>
  decodeCellText([item, ...childrenNamed(item, "r")].map(textOfPart).join(""));

/** The text as in "~~100~~ 80", or undefined where nothing is struck out. */
export function readStruckOut(item: XmlElement): string | undefined {
  const isStruck = (part: XmlElement) => {
    const strike = child(part, "rPr", "strike");
    return strike && isTrue(strike.attributes.val ?? "1");
  };
  const parts = childrenNamed(item, "r");
  const mark = (part: XmlElement) => (isStruck(part) ? "~~" : "");
  return parts.some(isStruck)
    ? decodeCellText(parts.map((part) => mark(part) + textOfPart(part) + mark(part)).join(""))
    : undefined;
}
