/*
 * Extends the styles part of a workbook with the formats that written cells need. `indexOf` takes
 * a cell's style, lays it over its base format, adds the font, fill, border and number format it
 * asks for, and returns the position that the cell has to name. Additions gather as markup in
 * `#tables`, behind the entries already there, while `#root` stays as it was read. They reach the
 * package only in `save`, which therefore has to come after the last `indexOf`.
 */
import { localDateFormat } from "#bridge/shared/office/local-forms.ts";
import type { CellFont, CellStyle } from "#bridge/shared/office/workbook-tree.ts";
import { namespaces, officeContentType, type OfficePackage } from "../office-package.ts";
import { hexColor } from "../values.ts";
import { child, toNumber, type XmlElement } from "../xml-reader.ts";
import { outerXml, setChildren, tag, valueTag, words } from "../xml-writer.ts";
import { styleEntries } from "./read-styles.ts";

/**
 * The format prescribes the order of these children, as it does for those of a font and a border
 * below.
 */
const tableOrder = words(
  "numFmts fonts fills borders cellStyleXfs cellXfs cellStyles dxfs tableStyles colors extLst",
);
const fontOrder = words(
  "b i strike condense extend outline shadow u vertAlign sz color name family charset scheme",
);
const borderSides = ["left", "right", "top", "bottom"] as const;
const borderOrder = [...borderSides, "diagonal", "vertical", "horizontal"];
/**
 * Lower ids belong to the formats built into spreadsheet programs.
 */
const firstCustomFormatId = 164;

const plainFormat = { numFmtId: 0, fontId: 0, fillId: 0, borderId: 0 };
/**
 * What a package without a styles part starts from. Programs reserve the first two fills for none
 * and gray125, so the first fill of a cell gets index 2.
 */
const emptyStyleSheet = tag(
  "styleSheet",
  { xmlns: namespaces.sheet },
  tag("fonts", { count: 1 }, tag("font", {}, valueTag("sz", 11), valueTag("name", "Calibri"))),
  tag(
    "fills",
    { count: 2 },
    ["none", "gray125"].map((patternType) => tag("fill", {}, tag("patternFill", { patternType }))),
  ),
  tag("borders", { count: 1 }, tag("border")),
  tag("cellStyleXfs", { count: 1 }, tag("xf", plainFormat)),
  tag("cellXfs", { count: 1 }, tag("xf", { ...plainFormat, xfId: 0 })),
  tag("cellStyles", { count: 1 }, tag("cellStyle", { name: "Normal", xfId: 0, builtinId: 0 })),
);

/**
 * Puts an opaque alpha in front: 00FF00 is written as FF00FF00. Without a readable colour it gives
 * empty markup.
 */
function colorTag(name: string, color: string | null | undefined): string {
  const rgb = hexColor(color);
  return rgb ? tag(name, { rgb: `FF${rgb}` }) : "";
}

/**
 * "#,##0.00 €" as spreadsheet programs write it. Where a blank parts thousands, as in France, LibreOffice saves
 * a plain one as such a sign, and then shows 49.20 € as 0.05 €.
 */
const withEscapedBlanks = (code: string) =>
  code.replaceAll(/"[^"]*"|\\.|\[[^\]]*\]|(?<=[0#?]) (?![0#?])/g, (part) =>
    part === " " ? "\\ " : part,
  );

/** The styles of a workbook. New ones are appended, so the indexes in its cells stay true. */
export class StyleSheet {
  readonly #archive: OfficePackage;
  readonly #path: string;
  readonly #root: XmlElement;
  /** The markup of all entries of each table that was used. */
  readonly #tables = new Map<string, string[]>();
  /**
   * Keyed by the code after `withEscapedBlanks`, so look up only codes that went through it.
   */
  readonly #formatIds = new Map<string | undefined, number>();
  readonly #indexes = new Map<string, number>();
  /**
   * The formats that the file came with. Appended ones don't get in, so a `base` or a numeric
   * style can only mean one of the file's own.
   */
  readonly #baseFormats: XmlElement[];

  constructor(archive: OfficePackage, workbookPath: string) {
    const existing = archive.relatedPart(workbookPath, "styles");
    this.#archive = archive;
    this.#path = existing ?? "xl/styles.xml";
    if (!existing) {
      archive.add(this.#path, officeContentType("spreadsheetml.styles+xml"), emptyStyleSheet);
      archive.relate(workbookPath, "styles", this.#path);
    }
    this.#root = archive.xml(this.#path);
    this.#baseFormats = styleEntries(this.#root, "cellXfs");
    const formats = styleEntries(this.#root, "numFmts").map(({ attributes }) => attributes);
    const codes = formats.map(({ formatCode = "" }) => withEscapedBlanks(formatCode));
    for (const [index, code] of codes.entries())
      this.#formatIds.set(code, toNumber(formats[index]?.numFmtId) ?? 0);
    // Only when escaping changed a code does the table count as used. `save` then writes the
    // corrected codes even if no cell adds a style.
    if (formats.some(({ formatCode }, index) => formatCode !== codes[index]))
      this.#tables.set(
        "numFmts",
        formats.map((format, index) => tag("numFmt", { ...format, formatCode: codes[index] })),
      );
    // Programs show these two in the order of the reader's country.
    this.#formatIds.set(localDateFormat, 14).set(`${localDateFormat} h:mm`, 22);
  }

  indexOf(style: CellStyle | number | undefined): number {
    if (!style) return 0;
    // A number that the file has no format for falls back to the default format 0.
    if (typeof style === "number") return this.#baseFormats[style] ? style : 0;
    const { base, font, fill, border, alignment, numFmt } = style;
    // Naming the properties fixes their order, so a style gives the same key whichever was set
    // first. It also leaves out the rest, such as a `formula` in the style, which has no part in
    // the look.
    const key = JSON.stringify({ base, font, fill, border, alignment, numFmt });
    const index = this.#indexes.get(key) ?? this.#add("cellXfs", this.#cellFormat(style));
    this.#indexes.set(key, index);
    return index;
  }

  save(): void {
    // No table was touched, so the part keeps its markup as it is.
    if (this.#tables.size === 0) return;
    const changes = [...this.#tables].map(([name, entries]) => [
      name,
      tag(name, { count: entries.length }, entries),
    ]);
    const content = setChildren(this.#root, tableOrder, Object.fromEntries(changes));
    this.#archive.setContent(this.#path, content, {
      xmlns: namespaces.sheet,
      ...this.#root.attributes,
    });
  }

  #cellFormat({ base = 0, font, fill, border, alignment, numFmt }: CellStyle): string {
    const format = this.#baseFormats[base];
    // Finds the entry that the base format points at, to be changed rather than replaced. Without
    // a base format the position is NaN and the result undefined.
    const inherited = (table: string, id: string) =>
      styleEntries(this.#root, table)[Number(format?.attributes[id])];
    // Later spreads win: defaults, then the base format, then what the style sets. Over a base
    // with fontId 3, a style with only a fill keeps font 3. For `fill` and `numFmt`, undefined
    // keeps the base's value, while null resets it to 0.
    const attributes = {
      ...plainFormat,
      ...format?.attributes,
      ...(font && {
        fontId: this.#add("fonts", writeFont(font, inherited("fonts", "fontId"))),
        applyFont: true,
      }),
      ...(fill !== undefined && { fillId: this.#fillId(fill?.color), applyFill: true }),
      ...(border && {
        borderId: this.#add("borders", writeBorder(border, inherited("borders", "borderId"))),
        applyBorder: true,
      }),
      ...(numFmt !== undefined && { numFmtId: this.#formatId(numFmt), applyNumberFormat: true }),
      ...(alignment && { applyAlignment: true }),
    };
    const old = child(format, "alignment")?.attributes;
    // What the new alignment leaves undefined comes from the old one, so setting `horizontal`
    // alone keeps an old `indent`.
    const {
      horizontal = old?.horizontal,
      vertical = old?.vertical,
      indent = old?.indent,
    } = alignment ?? {};
    const changes = {
      alignment: alignment && tag("alignment", { ...old, horizontal, vertical, indent }),
    };
    return tag("xf", attributes, setChildren(format, ["alignment", "protection"], changes));
  }

  #fillId(color: string | undefined): number {
    const foreground = colorTag("fgColor", color);
    // Entry 0 is the fill without a pattern, which is how a colour is taken away.
    if (!foreground) return 0;
    return this.#add(
      "fills",
      tag("fill", {}, tag("patternFill", { patternType: "solid" }, foreground)),
    );
  }

  #formatId(code: string | null): number {
    if (!code) return 0;
    const formatCode = withEscapedBlanks(code);
    const known = this.#formatIds.get(formatCode);
    if (known !== undefined) return known;
    // One above the highest id in use, and at least 164: with 14, 22 and 170 known, the next is
    // 171.
    const numFmtId = Math.max(firstCustomFormatId - 1, ...this.#formatIds.values()) + 1;
    this.#formatIds.set(formatCode, numFmtId);
    // The position that `#add` returns is of no use here, since cell formats name a number format
    // by its id.
    this.#add("numFmts", tag("numFmt", { numFmtId, formatCode }));
    return numFmtId;
  }

  /** Returns the index of the entry, which is that of an equal one when there is one. */
  #add(table: string, markup: string): number {
    // Takes the children as they stand, not through `styleEntries`, so an entry with alternative
    // versions is written back whole. Both give one entry per child, so positions agree.
    const entries =
      this.#tables.get(table) ?? child(this.#root, table)?.children.map(outerXml) ?? [];
    this.#tables.set(table, entries);
    const index = entries.indexOf(markup);
    // `push` returns the new length: a fourth entry gives 4, so its index is 3.
    return index === -1 ? entries.push(markup) - 1 : index;
  }
}

function writeFont(font: CellFont, base: XmlElement | undefined): string {
  // Keeps two cases apart for `setChildren`: undefined where the style says nothing about the
  // property, and empty markup where it switches it off.
  const toggle = (name: string, isOn: boolean | undefined) => {
    if (isOn === undefined) return undefined;
    return isOn ? tag(name) : "";
  };
  const changes = {
    b: toggle("b", font.bold),
    i: toggle("i", font.italic),
    u: toggle("u", font.underline),
    strike: toggle("strike", font.strike),
    sz: font.size === undefined ? undefined : valueTag("sz", font.size),
    color: font.color === undefined ? undefined : colorTag("color", font.color),
  };
  return tag("font", {}, setChildren(base, fontOrder, changes));
}

function writeBorder(
  border: NonNullable<CellStyle["border"]>,
  base: XmlElement | undefined,
): string {
  // Only the four sides can be set; a diagonal line can come from nowhere but the base.
  const changes = borderSides.map((side) => {
    const line = border[side];
    return [side, line && tag(side, { style: line.style }, colorTag("color", line.color))];
  });
  return tag("border", {}, setChildren(base, borderOrder, Object.fromEntries(changes)));
}
