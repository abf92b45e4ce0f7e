/*
 * Builds the theme part of a slide master and relates the master to it. Colours, fonts and name
 * come from the given theme, while the format scheme is the same for all themes and is put
 * together once, when the module loads. Its fills, lines and backgrounds hold no colour of their
 * own: they change the one that a shape supplies.
 */
import type { Theme, ThemeFont } from "#bridge/shared/office/slide-master.ts";
import { namespaces, officeContentType, type OfficePackage } from "../office-package.ts";
import { tag, valueTag } from "../xml-writer.ts";
import { writeShadow } from "./write-shapes.ts";

/** Changes to the colour that a shape supplies, in percent. */
type ColorChanges = Partial<Record<"lumMod" | "satMod" | "tint" | "shade", number>>;

/**
 * The markup counts in thousandths of a percent, so a lumMod of 110 becomes 110000. The steps
 * apply one after the other, so the order of the keys in each object matters.
 */
function placeholderColor(changes: ColorChanges): string {
  const steps = Object.entries(changes).map(([name, value]) => valueTag(`a:${name}`, value * 1000));
  return tag("a:schemeClr", { val: "phClr" }, steps);
}

const solid = (changes: ColorChanges = {}) => tag("a:solidFill", {}, placeholderColor(changes));

/**
 * The three stops lie at 0, 50000 and 100000, which is the start, the middle and the end. The
 * angle counts in 60000ths of a degree, so 5400000 is 90 degrees, from top to bottom.
 */
function gradient(...stops: [ColorChanges, ColorChanges, ColorChanges]): string {
  const list = stops.map((stop, at) => tag("a:gs", { pos: at * 50_000 }, placeholderColor(stop)));
  const downwards = tag("a:lin", { ang: 5_400_000, scaled: false });
  return tag("a:gradFill", { rotWithShape: true }, tag("a:gsLst", {}, list), downwards);
}

/**
 * The width is in EMU, of which a point has 12700. The three line styles are thus 0.5, 1 and 1.5
 * points wide.
 */
const line = (w: number) =>
  tag(
    "a:ln",
    { w, cap: "flat", cmpd: "sng", algn: "ctr" },
    solid(),
    valueTag("a:prstDash", "solid"),
    tag("a:miter", { lim: 800_000 }),
  );

const shadow = { blur: 57_150, distance: 19_050, direction: 90, color: "000000", opacity: 63 };

/** The subtle, moderate and intense styles that a presentation program offers for new shapes. */
const formatScheme = tag(
  "a:fmtScheme",
  { name: "Office" },
  tag(
    "a:fillStyleLst",
    {},
    solid(),
    gradient(
      { lumMod: 110, satMod: 105, tint: 67 },
      { lumMod: 105, satMod: 103, tint: 73 },
      { lumMod: 105, satMod: 109, tint: 81 },
    ),
    gradient(
      { satMod: 103, lumMod: 102, tint: 94 },
      { satMod: 110, lumMod: 100, shade: 100 },
      { lumMod: 99, satMod: 120, shade: 78 },
    ),
  ),
  tag("a:lnStyleLst", {}, [6350, 12_700, 19_050].map(line)),
  tag(
    "a:effectStyleLst",
    {},
    ["", "", writeShadow(shadow, "ctr")].map((effect) =>
      tag("a:effectStyle", {}, tag("a:effectLst", {}, effect)),
    ),
  ),
  tag(
    "a:bgFillStyleLst",
    {},
    solid(),
    solid({ tint: 95, satMod: 170 }),
    gradient(
      { tint: 93, satMod: 150, shade: 98, lumMod: 102 },
      { tint: 98, satMod: 130, shade: 90, lumMod: 103 },
      { shade: 63, satMod: 120 },
    ),
  ),
);

function writeFont(name: string, { latin, panose, scripts }: ThemeFont): string {
  return tag(
    name,
    {},
    tag("a:latin", { typeface: latin, panose }),
    ["a:ea", "a:cs"].map((slot) => tag(slot, { typeface: "" })),
    Object.entries(scripts).map(([script, typeface]) => tag("a:font", { script, typeface })),
  );
}

/** Every master, also that of the notes, needs a theme part of its own. */
export function addTheme(archive: OfficePackage, masterPath: string, theme: Theme): void {
  // Characters that are not word characters are dropped from the key, so "accent-1" would become
  // a:accent1. The schema fixes the order of the colours, and they are written in the order of the
  // keys in the theme.
  const colors = Object.entries(theme.colors).map(([name, color]) =>
    tag(
      `a:${name.replaceAll(/\W/g, "")}`,
      {},
      typeof color === "string"
        ? valueTag("a:srgbClr", color)
        : tag("a:sysClr", { val: color.system, lastClr: color.lastColor }),
    ),
  );
  const fonts = [
    writeFont("a:majorFont", theme.fonts.major),
    writeFont("a:minorFont", theme.fonts.minor),
  ];
  const elements = tag(
    "a:themeElements",
    {},
    tag("a:clrScheme", { name: "Office" }, colors),
    tag("a:fontScheme", { name: "Office" }, fonts),
    formatScheme,
  );
  const path = archive.freePath("ppt/theme/theme#.xml");
  const markup = tag("a:theme", { "xmlns:a": namespaces.drawing, name: theme.name }, elements);
  archive.add(path, officeContentType("theme+xml"), markup);
  archive.relate(masterPath, "theme", path);
}
