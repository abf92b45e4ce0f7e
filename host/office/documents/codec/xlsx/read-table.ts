/*
 * Turns the root element of a table part into a plain record of its names, range and special rows.
 */
import type { TableRange } from "#bridge/shared/office/workbook-tree.ts";
import { child, childrenNamed, toNumber, type XmlElement } from "../xml-reader.ts";

export function readTable(table: XmlElement, sheet = ""): TableRange {
  // Without the counts, a table has one header row and no totals row.
  const { displayName, name = "", ref = "", headerRowCount, totalsRowCount } = table.attributes;
  return {
    name: displayName ?? name,
    sheet,
    ref,
    columns: childrenNamed(child(table, "tableColumns"), "tableColumn").map(
      ({ attributes }) => attributes.name ?? "",
    ),
    headerRows: toNumber(headerRowCount) ?? 1,
    totalsRows: toNumber(totalsRowCount) ?? 0,
  };
}
