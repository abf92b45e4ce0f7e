/*
 * Finds the number by which a cell can mark its formula as a dynamic array. A workbook without
 * sheet metadata gets a new part holding just this mark, and one that has the part is searched but
 * left unchanged.
 */
import { namespaces, officeContentType, type OfficePackage } from "../office-package.ts";
import { childrenNamed, child } from "../xml-reader.ts";
import { tag } from "../xml-writer.ts";

const name = "XLDAPR";
const dynamicArrays = "http://schemas.microsoft.com/office/spreadsheetml/2017/dynamicarray";
const flags =
  "copy pasteAll pasteValues merge splitFirst rowColShift clearFormats clearComments assign coerce cellMeta";

/**
 * The parts refer to each other by position: in the last line, t counts metadata types from one
 * and v counts the entries of futureMetadata from zero.
 */
const metadata = tag(
  "metadata",
  { xmlns: namespaces.sheet, "xmlns:xda": dynamicArrays },
  tag(
    "metadataTypes",
    { count: 1 },
    tag("metadataType", {
      name,
      minSupportedVersion: 120_000,
      ...Object.fromEntries(flags.split(" ").map((flag) => [flag, 1])),
    }),
  ),
  tag(
    "futureMetadata",
    { name, count: 1 },
    tag(
      "bk",
      {},
      tag(
        "extLst",
        {},
        tag(
          "ext",
          { uri: "{bdbb8cdc-fa1e-496e-a857-3c3f30c029c3}" },
          tag("xda:dynamicArrayProperties", { fDynamic: 1, fCollapsed: 0 }),
        ),
      ),
    ),
  ),
  tag("cellMetadata", { count: 1 }, tag("bk", {}, tag("rc", { t: 1, v: 0 }))),
);

/**
 * Returns the number of the mark for formulas whose results may fill the cells around. Without it, they
 * show the first one. Undefined where the file has other marks only.
 */
export function findArrayMark(archive: OfficePackage, workbookPath: string): number | undefined {
  const existing = archive.relatedXml(workbookPath, "sheetMetadata");
  if (!existing) {
    const path = archive.freePath("xl/metadata#.xml");
    archive.add(path, officeContentType("spreadsheetml.sheetMetadata+xml"), metadata);
    archive.relate(workbookPath, "sheetMetadata", path);
    return 1;
  }
  const types = childrenNamed(child(existing, "metadataTypes"), "metadataType");
  // Counted from one, as t is. If the name stands second among the types, this gives 2, and the
  // result is the position of the first mark whose t is "2". A failed search gives -1 + 1 = 0,
  // which becomes undefined.
  const type = types.findIndex(({ attributes }) => attributes.name === name) + 1;
  const marks = childrenNamed(child(existing, "cellMetadata"), "bk");
  return (
    marks.findIndex((mark) => child(mark, "rc")?.attributes.t === String(type)) + 1 || undefined
  );
}
