/*
 * Turns the styles part and the theme of a workbook into plain tables of fonts, fills, number
 * formats and cell formats. `readStyleTables` goes through the tables by way of `styleEntries`,
 * and the colours of fonts and solid fills pass through one `readColor`, which closes over the
 * theme. Cell formats refer to fonts and fills by position, so those lists keep an entry for
 * whatever stands in the file, even when nothing in it could be read.
 */
import type { CellFont, StyleTables } from "#bridge/shared/office/workbook-tree.ts";
import { isSymbolFont } from "../symbols.ts";
import { themeColor } from "../theme-colors.ts";
import { hexColor, tintColor, withoutUndefined } from "../values.ts";
import { child, toNumber, type XmlElement } from "../xml-reader.ts";
import { words } from "../xml-writer.ts";

/**
 * A colour's `theme` attribute is a position in this list: 0 is lt1, 1 is dk1, 4 is accent1.
 */
const themeColorOrder = words(
  "lt1 dk1 lt2 dk2 accent1 accent2 accent3 accent4 accent5 accent6 hlink folHlink",
);
const defaultTextColor = "1";

/** The palette of files that began in the binary format. */
const indexedColors = words(`
  000000 FFFFFF FF0000 00FF00 0000FF FFFF00 FF00FF 00FFFF 000000 FFFFFF FF0000 00FF00 0000FF FFFF00
  FF00FF 00FFFF 800000 008000 000080 808000 800080 008080 C0C0C0 808080 9999FF 993366 FFFFCC CCFFFF
  660066 FF8080 0066CC CCCCFF 000080 FF00FF FFFF00 00FFFF 800080 800000 008080 0000FF 00CCFF CCFFFF
  CCFFCC FFFF99 99CCFF FF99CC CC99FF FFCC99 3366FF 33CCCC 99CC00 FFCC00 FF9900 FF6600 666699 969696
  003366 339966 003300 333300 993300 993366 333399 333333`);

/** The entries of a table such as "fonts". Some stand inside markup for alternative versions. */
export function styleEntries(styles: XmlElement | undefined, table: string): XmlElement[] {
  // Maps one to one and drops nothing, since an entry's position is its id.
  return (child(styles, table)?.children ?? []).map((entry) =>
    entry.name === "AlternateContent" ? (child(entry, "Choice")?.children[0] ?? entry) : entry,
  );
}

export function readStyleTables(
  styles: XmlElement | undefined,
  theme: XmlElement | undefined,
): StyleTables {
  function readColor(element: XmlElement | undefined): string | undefined {
    // The first form that gives a colour wins: rgb, then theme, then indexed. A missing attribute
    // becomes NaN as a number, finds nothing in its list and falls through. So `indexed="2"` alone
    // gives FF0000, and no element at all gives undefined.
    const { rgb, theme: themeIndex, indexed, tint } = element?.attributes ?? {};
    const color =
      hexColor(rgb) ??
      themeColor(theme, themeColorOrder[Number(themeIndex)] ?? "") ??
      indexedColors[Number(indexed)];
    return color && tintColor(color, toNumber(tint) ?? 0);
  }

  function readFont(font: XmlElement): CellFont {
    const has = (name: string) => {
      // Presence alone switches a property on: `<b/>` gives true, while `<b val="0"/>` and `<u
      // val="none"/>` give undefined, as if the element were absent.
      const value = child(font, name)?.attributes;
      return value && !["0", "false", "none"].includes(value.val ?? "") ? true : undefined;
    };
    const name = child(font, "name")?.attributes.val;
    const color = child(font, "color");
    // The default colour is left to the reader, which may show light text on a dark page.
    const isDefault = color?.attributes.theme === defaultTextColor && !color.attributes.tint;
    return withoutUndefined({
      bold: has("b"),
      italic: has("i"),
      underline: has("u"),
      strike: has("strike"),
      symbols: isSymbolFont(name) ? name : undefined,
      color: isDefault ? undefined : readColor(color),
      size: toNumber(child(font, "sz")?.attributes.val),
    });
  }

  return {
    fonts: styleEntries(styles, "fonts").map(readFont),
    fills: styleEntries(styles, "fills").map((fill) => {
      const pattern = child(fill, "patternFill");
      // Other patterns give an entry without a colour, which still holds its place in the list.
      const isSolid = pattern?.attributes.patternType === "solid";
      return withoutUndefined({
        color: isSolid ? readColor(child(pattern, "fgColor")) : undefined,
      });
    }),
    numFmts: styleEntries(styles, "numFmts").map(({ attributes }) => ({
      numFmtId: toNumber(attributes.numFmtId) ?? 0,
      formatCode: attributes.formatCode ?? "",
    })),
    cellXfs: styleEntries(styles, "cellXfs").map((entry) => {
      const alignment = child(entry, "alignment")?.attributes;
      return withoutUndefined({
        fontId: toNumber(entry.attributes.fontId) ?? 0,
        fillId: toNumber(entry.attributes.fillId) ?? 0,
        numFmtId: toNumber(entry.attributes.numFmtId) ?? 0,
        alignment:
          alignment &&
          withoutUndefined({ horizontal: alignment.horizontal, vertical: alignment.vertical }),
      });
    }),
  };
}
