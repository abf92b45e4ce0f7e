import { findInputs } from "#bridge/shared/office/formula/references.ts";
import type { CellValue, SheetRow } from "#bridge/shared/office/workbook-tree.ts";
import { decodeEntities } from "../xml-reader.ts";
import { escapeXml } from "../xml-writer.ts";
import { textOfValue } from "./cell-text.ts";
import { dateToSerial } from "./dates.ts";
import { placeRows } from "./write-cells.ts";

export const chartPart = /charts\/chart\d*\.xml$/;

/** The address of some cells, and what they have held. */
const copiedCells =
  /(<(?:\w+:)?f>([^<]*)<\/(?:\w+:)?f>\s*)<((?:\w+:)?)(\w+)Cache>(.*?)<\/\3\4Cache>/gs;
const point = /<(?:\w+:)?pt\s[^>]*?idx="(\d+)"[^>]*>\s*<(?:\w+:)?v>([^<]*)/g;
const formatOfPoints = /<(?:\w+:)?formatCode>.*?<\/(?:\w+:)?formatCode>/s;

/**
 * A chart holds a copy of the cells that it shows. Previews draw it from that, and who looks into the file finds
 * there what was deleted. Without a copy, programs read the cells.
 */
export function refreshChart(
  chart: string,
  sheets: readonly { name: string; rows: SheetRow[] }[],
  epoch: number,
): string {
  const placed = new Map<string, ReturnType<typeof placeRows>>();
  const showsHidden = /plotVisOnly\s+val="(?:0|false)"/.test(chart);
  const valuesAt = (address: string): CellValue[] | undefined => {
    const { references, readsUnknown } = findInputs(address);
    const [{ sheet: wanted, range } = { sheet: null }, ...others] = references;
    const sheet = sheets.find(({ name }) => name.toLowerCase() === wanted?.toLowerCase());
    if (!sheet || !range || readsUnknown || others.length > 0) return undefined;
    const { minRow, maxRow, minCol, maxCol } = range;
    if ((maxRow - minRow + 1) * (maxCol - minCol + 1) > mostPoints) return undefined;
    const rows = placed.get(sheet.name) ?? placeRows(sheet.rows);
    placed.set(sheet.name, rows);
    const values: CellValue[] = [];
    for (let number = minRow + 1; number <= maxRow + 1; number++) {
      const { row, cells } = rows.get(number) ?? {};
      if (row?.hidden && !showsHidden) continue;
      for (let column = minCol + 1; column <= maxCol + 1; column++)
        values.push(cells?.get(column)?.value ?? null);
    }
    return values;
  };
  return chart.replace(
    copiedCells,
    (whole, start: string, written: string, prefix: string, type: string, copy: string) => {
      const address = decodeEntities(written);
      // A name that stands there itself, or cells of another file, which may be gone.
      if (/^"|\[/.test(address)) return whole;
      const old = Array.from(copy.matchAll(point), ([, index, value]) => [Number(index), value]);
      const values = /^(?:str|num)$/.test(type) && valuesAt(address);
      if (!values) return start;
      // The program that has written a date as a text knows how.
      const isDate = (value: CellValue) => value instanceof Date;
      if (type === "str" && values.some(isDate))
        return values.every(isDate) && values.length === old.length ? whole : start;
      const stored = values.map((value) => storedValue(value, epoch));
      const now = stored.flatMap((value, index) =>
        value !== "" && (type === "str" || !Number.isNaN(Number(value)))
          ? [[index, escapeXml(value)]]
          : [],
      );
      if (JSON.stringify(old) === JSON.stringify(now)) return whole;
      const points = now.map(
        ([index, value]) =>
          `<${prefix}pt idx="${index}"><${prefix}v>${value}</${prefix}v></${prefix}pt>`,
      );
      const format = formatOfPoints.exec(copy)?.[0] ?? "";
      const count = `<${prefix}ptCount val="${values.length}"/>`;
      return `${start}<${prefix}${type}Cache>${format}${count}${points.join("")}</${prefix}${type}Cache>`;
    },
  );
}

/** Also of a whole column, which would have a million. */
const mostPoints = 100_000;

function storedValue(value: CellValue, epoch: number): string {
  if (value instanceof Date) return String(dateToSerial(value, epoch));
  return typeof value === "boolean" ? String(Number(value)) : textOfValue(value);
}
