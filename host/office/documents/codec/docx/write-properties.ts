// Each function returns the children of a properties element by name, "" for those that the node
// does not set. Comparing the results for a node as read and as edited shows what to rewrite.
import type {
  Border,
  PageSetup,
  Paragraph,
  RunFormat,
  Shading,
  Table,
  TableCell,
  Width,
} from "#bridge/shared/office/document-tree.ts";
import { hexColor, whole } from "../values.ts";
import type { XmlElement } from "../xml-reader.ts";
import { rewrite, setChildren, words } from "../xml-writer.ts";
import type { Definitions } from "./definitions.ts";
import { mirrorAlignment, w } from "./markup.ts";

/**
 * A key has to be the local name of the element in its value, because old and new are compared,
 * and children placed, by key.
 */
export type PropertyMarkup = Record<string, string>;

/**
 * The schema of WordprocessingML fixes the sequence of children in these elements, and a file that
 * breaks it may be refused. A property added to one of the functions below needs its name in the
 * list here.
 */
const childOrders = {
  rPr: words(`rStyle rFonts b bCs i iCs caps smallCaps strike dstrike outline shadow emboss imprint
    noProof snapToGrid vanish webHidden color spacing w kern position sz szCs highlight u effect bdr
    shd fitText vertAlign rtl cs em lang eastAsianLayout specVanish oMath rPrChange`),
  pPr: words(`pStyle keepNext keepLines pageBreakBefore framePr widowControl numPr
    suppressLineNumbers pBdr shd tabs suppressAutoHyphens kinsoku wordWrap overflowPunct
    topLinePunct autoSpaceDE autoSpaceDN bidi adjustRightInd snapToGrid spacing ind
    contextualSpacing mirrorIndents suppressOverlap jc textDirection textAlignment textboxTightWrap
    outlineLvl divId cnfStyle rPr sectPr pPrChange`),
  tblPr: words(`tblStyle tblpPr tblOverlap bidiVisual tblStyleRowBandSize tblStyleColBandSize tblW
    jc tblCellSpacing tblInd tblBorders shd tblLayout tblCellMar tblLook tblCaption tblDescription
    tblPrChange`),
  tcPr: words(`cnfStyle tcW gridSpan hMerge vMerge tcBorders shd noWrap tcMar textDirection
    tcFitText vAlign hideMark tcPrChange`),
  sectPr: words(`headerReference footerReference footnotePr endnotePr type pgSz pgMar paperSrc
    pgBorders lnNumType pgNumType cols formProt vAlign noEndnote titlePg textDirection bidi
    rtlGutter docGrid printerSettings sectPrChange`),
};

/** Writes a properties element. Of an `old` one, only what differs from `asRead` is replaced. */
export function writeProperties(
  name: keyof typeof childOrders,
  markup: PropertyMarkup,
  old?: { element: XmlElement | undefined; asRead: PropertyMarkup },
): string {
  // With an `old` element, "" is a change too: if bold was read as a `b` element and is now "",
  // the key stays in and the old child goes. Without `old`, "" equals the fallback and drops out.
  // Children that no function here produces, such as `highlight`, never appear among the changes.
  const changes = Object.entries(markup).filter(([key, xml]) => xml !== (old?.asRead[key] ?? ""));
  const content = setChildren(old?.element, childOrders[name], Object.fromEntries(changes));
  // An existing element is written even if no child is left in it, while a new one without content
  // gives "".
  if (old?.element) return rewrite(old.element, {}, content);
  return content && w(name, {}, content);
}

/** For a new node that looks like an old one. */
export function copyProperties(
  element: XmlElement | undefined,
  changes: PropertyMarkup = {},
): string {
  // Without an element to copy, `changes` are not written either.
  if (!element) return "";
  const order = Object.entries(childOrders).find(([name]) => name === element.name)?.[1] ?? [];
  return rewrite(element, {}, setChildren(element, order, changes));
}

/**
 * Goes by truthiness, so 0 and an empty string count as not set: a `characterSpacing` of 0 writes
 * no `spacing`. An empty object does count as set.
 */
const optional = <T>(value: T | undefined, write: (value: T) => string): string =>
  value ? write(value) : "";

/**
 * False and undefined both give "", so a run read without bold and one edited with `bold: false`
 * compare as equal.
 */
const flag = (name: string, isOn: boolean | undefined) => (isOn ? w(name) : "");
const colorValue = (color: string | undefined) => hexColor(color) ?? "auto";
/**
 * Sizes in the tree are points, and `sz` counts halves of them: 11.5 becomes 23.
 */
const halfPoints = (name: string, size: number | undefined) =>
  optional(size, (points) => w(name, { val: whole(points, 2) }));

const shading = (value: Shading | undefined) =>
  optional(value, ({ type = "clear", color, fill }) =>
    w("shd", { val: type, color: colorValue(color), fill: colorValue(fill) }),
  );

/**
 * The unit is written as `dxa`, twentieths of a point, so a size of 1440 is one inch.
 */
const width = (name: string, value: Width | undefined) =>
  optional(value, ({ size }) => w(name, { w: whole(size), type: "dxa" }));

/**
 * Also the order in which the schema wants the children of border and cell margin elements, so it
 * must not be rearranged.
 */
const sides = ["top", "left", "bottom", "right"] as const;
const edges = [
  ...sides.map((side) => [side, side] as const),
  ["insideHorizontal", "insideH"],
  ["insideVertical", "insideV"],
] as const;

/**
 * Edges that are not set leave no line. A value without edges still writes the container, and only
 * a missing value gives "".
 */
function borders(name: string, value: Partial<Record<string, Border>> | undefined): string {
  const lines = edges.map(([edge, element]) =>
    optional(value?.[edge], ({ style, color, size, space }) =>
      w(element, { val: style, sz: whole(size), space: whole(space), color: colorValue(color) }),
    ),
  );
  return value ? w(name, {}, lines) : "";
}

/**
 * The complex script variants follow the plain ones unless set themselves: `bold: true` alone
 * gives both `b` and `bCs`, and size 12 both `sz` and `szCs`.
 */
export function runProperties(run: RunFormat): PropertyMarkup {
  // A font's `name` fills `ascii`, `hAnsi` and `cs` where these are missing, but not `eastAsia`.
  // Underlining is written as "single" whatever its kind. As the read run gives the same markup,
  // an old double underline is no change and stays.
  return {
    rFonts: optional(run.font, ({ name, ascii, hAnsi, eastAsia, complexScript }) =>
      w("rFonts", {
        ascii: ascii ?? name,
        hAnsi: hAnsi ?? name,
        eastAsia,
        cs: complexScript ?? name,
      }),
    ),
    b: flag("b", run.bold),
    bCs: flag("bCs", run.boldComplexScript ?? run.bold),
    i: flag("i", run.italic),
    iCs: flag("iCs", run.italicComplexScript ?? run.italic),
    caps: flag("caps", run.allCaps),
    strike: flag("strike", run.strike),
    color: optional(run.color, (color) => w("color", { val: colorValue(color) })),
    spacing: optional(run.characterSpacing, (val) => w("spacing", { val: whole(val) })),
    sz: halfPoints("sz", run.size),
    szCs: halfPoints("szCs", run.sizeComplexScript ?? run.size),
    u: optional(run.underline, () => w("u", { val: "single" })),
    shd: shading(run.shading),
  };
}

/**
 * Besides the names that the format knows, it accepts two common words for "both". Other names
 * find nothing here, and then no `jc` is written.
 */
const alignments = new Map([
  ...words("left center right both start end distribute").map((name) => [name, name] as const),
  ["justify", "both"],
  ["justified", "both"],
]);

/**
 * With `isMirrored`, the alignment passes through `mirrorAlignment` before it is looked up.
 */
export function paragraphProperties(
  paragraph: Paragraph,
  definitions: Definitions,
  isMirrored = false,
): PropertyMarkup {
  const { heading, style, numbering, bullet, alignment = "" } = paragraph;
  // True where the style brings a list but the paragraph names none. It then gets a `numId` of 0,
  // which switches off the inherited numbering; leaving `numPr` out would keep the paragraph in
  // the list.
  const isTakenOutOfList = !heading && !numbering && !bullet && definitions.listOfStyle(style);
  // A heading takes precedence over `style`, and `numbering` over `bullet`. A list entry without a
  // level is on level 0, the outermost.
  return {
    pStyle: optional(heading ?? style, (name) => w("pStyle", { val: definitions.styleId(name) })),
    keepNext: flag("keepNext", paragraph.keepNext),
    numPr: isTakenOutOfList
      ? w("numPr", {}, w("numId", { val: 0 }))
      : optional(numbering ?? bullet, ({ level = 0 }) =>
          w(
            "numPr",
            {},
            w("ilvl", { val: whole(level) }),
            w("numId", { val: definitions.listId(numbering ?? bullet) }),
          ),
        ),
    pBdr: borders("pBdr", paragraph.border),
    shd: shading(paragraph.shading),
    spacing: optional(paragraph.spacing, ({ before, after, line, lineRule }) =>
      w("spacing", { before: whole(before), after: whole(after), line: whole(line), lineRule }),
    ),
    ind: optional(paragraph.indent, ({ left, right }) =>
      w("ind", { left: whole(left), right: whole(right) }),
    ),
    jc: optional(alignments.get(isMirrored ? mirrorAlignment(alignment) : alignment), (val) =>
      w("jc", { val }),
    ),
  };
}

/**
 * Given column widths bring the fixed layout with them, as programs may otherwise fit the columns
 * to their content.
 */
export function tableProperties(table: Table): PropertyMarkup {
  return {
    tblW: width("tblW", table.width),
    tblBorders: borders("tblBorders", table.borders),
    tblLayout: optional(table.columnWidths, () => w("tblLayout", { type: "fixed" })),
  };
}

/**
 * Cell margins reuse `width` with the side as element name, so a left margin of 100 becomes a
 * `left` element with `w` 100 and type `dxa`. Sides that are not set write nothing.
 */
export function cellProperties(cell: TableCell): PropertyMarkup {
  return {
    tcW: width("tcW", cell.width),
    gridSpan: optional(cell.columnSpan, (val) => w("gridSpan", { val: whole(val) })),
    tcBorders: borders("tcBorders", cell.borders),
    shd: shading(cell.shading),
    tcMar: optional(cell.margins, (margins) =>
      w(
        "tcMar",
        {},
        sides.map((side) => width(side, margins[side])),
      ),
    ),
  };
}

/**
 * One inch on each side, in twentieths of a point.
 */
const defaultMargins = { top: 1440, right: 1440, bottom: 1440, left: 1440 };

/**
 * `pgMar` needs all its attributes, so a partial margin is filled up: `{ left: 720 }` keeps 1440
 * on the other three sides, 708 for header and footer, and a gutter of 0. Without `pageMargin`
 * none of these defaults are written.
 */
export function pageProperties({ pageSize, pageMargin, grid }: PageSetup): PropertyMarkup {
  return {
    pgSz: optional(pageSize, (size) =>
      w("pgSz", { w: whole(size.width), h: whole(size.height), orient: size.orientation }),
    ),
    pgMar: optional(pageMargin, (margins) =>
      w("pgMar", { ...defaultMargins, header: 708, footer: 708, gutter: 0, ...margins }),
    ),
    docGrid: optional(grid, ({ linePitch }) => w("docGrid", { linePitch: whole(linePitch) })),
  };
}
