/*
 * Adds slide masters to a package, each with its layouts and its theme, and returns the list that
 * the presentation part needs to name them. A master's layouts are added before the master,
 * because its markup holds their relationship ids. One counter gives out the ids of all masters
 * and layouts, in the order they are written.
 */
import type { SlideMaster, TextLevel } from "#bridge/shared/office/slide-master.ts";
import type { OfficePackage } from "../office-package.ts";
import { whole } from "../values.ts";
import { tag, valueTag } from "../xml-writer.ts";
import { alignmentCodes, contentType, followMasterColors, prefixes, shapeTree } from "./markup.ts";
import { addTheme } from "./write-theme.ts";

/** Masters and layouts share one range of ids, which begins here. */
const firstMasterId = 2 ** 31;

/**
 * The colour is named through the scheme rather than given, so the background follows the theme
 * and the colour mapping of the master.
 */
const themeBackground = tag(
  "p:bg",
  {},
  tag("p:bgRef", { idx: 1001 }, valueTag("a:schemeClr", "bg1")),
);

/** Adds the masters with their layouts and themes, and returns the presentation's list of them. */
export function addMasters(
  archive: OfficePackage,
  presentationPath: string,
  masters: SlideMaster[],
) {
  // Must not restart for each master, as ids have to be unique across both kinds. A first master
  // with two layouts takes 2147483648 to 2147483650, and the next master 2147483651.
  let nextId = firstMasterId;
  const entries = masters.map((master) => {
    const id = nextId++;
    const path = archive.freePath("ppt/slideMasters/slideMaster#.xml");
    // The layouts are related to the master's path although no part is there yet; it is added
    // further down, once these ids are known.
    const layouts = master.layouts.map(({ name }) =>
      tag("p:sldLayoutId", { id: nextId++, "r:id": addLayout(archive, path, name) }),
    );
    const textStyles = (["title", "body", "other"] as const).map((name) =>
      tag(`p:${name}Style`, {}, master.textStyles[name].map(writeTextLevel)),
    );
    const markup = tag(
      "p:sldMaster",
      prefixes,
      tag("p:cSld", {}, themeBackground, shapeTree()),
      tag("p:clrMap", master.colorMapping),
      tag("p:sldLayoutIdLst", {}, layouts),
      tag("p:hf", { sldNum: false, hdr: false, ftr: false, dt: false }),
      tag("p:txStyles", {}, textStyles),
    );
    archive.add(path, contentType("slideMaster"), markup);
    addTheme(archive, path, master.theme);
    const relationshipId = archive.relate(presentationPath, "slideMaster", path);
    return tag("p:sldMasterId", { id, "r:id": relationshipId });
  });
  return tag("p:sldMasterIdLst", {}, entries);
}

/**
 * Relates the two parts in both directions, as the format asks. The id returned is that of the
 * link from master to layout, which the master's list of layouts refers to. The layout gets a name
 * and a background, but no shapes.
 */
function addLayout(archive: OfficePackage, masterPath: string, name: string): string {
  const path = archive.freePath("ppt/slideLayouts/slideLayout#.xml");
  const content = [tag("p:cSld", { name }, themeBackground, shapeTree()), followMasterColors];
  archive.add(
    path,
    contentType("slideLayout"),
    tag("p:sldLayout", { ...prefixes, preserve: true }, content),
  );
  archive.relate(path, "slideMaster", masterPath);
  return archive.relate(masterPath, "slideLayout", path);
}

/**
 * The index counts from 0 and the element from 1, so index 0 gives lvl1pPr. A null level writes
 * nothing but still takes up its index, and the levels after it keep their numbers.
 */
export function writeTextLevel(level: TextLevel | null, index: number): string {
  if (!level) return "";
  const { alignment, size, font, marginIndent, indent, bullet, spaceBeforePercent } = level;
  // These names point to the heading and body fonts of the theme, so the text changes with the
  // theme. The suffix picks the font for Latin, East Asian or complex scripts.
  const themeFont = font === "major" ? "+mj" : "+mn";
  // Space before is compared with undefined so that 0 is still written. Percentages go out in
  // thousandths and sizes in hundredths of a point: 20 percent as 20000, 18 points as 1800. A
  // level without a bullet says so outright, or it could inherit one.
  return tag(
    `a:lvl${index + 1}pPr`,
    {
      marL: marginIndent,
      indent,
      algn: alignmentCodes.get(alignment),
      defTabSz: 914_400,
      rtl: false,
      eaLnBrk: true,
      latinLnBrk: false,
      hangingPunct: true,
    },
    spaceBeforePercent !== undefined &&
      tag("a:spcBef", {}, valueTag("a:spcPct", whole(spaceBeforePercent, 1000))),
    bullet
      ? [tag("a:buFont", { typeface: "Arial" }), tag("a:buChar", { char: bullet })]
      : tag("a:buNone"),
    tag(
      "a:defRPr",
      { sz: whole(size, 100), kern: 1200 },
      tag("a:solidFill", {}, valueTag("a:schemeClr", "tx1")),
      tag("a:latin", { typeface: `${themeFont}-lt` }),
      tag("a:ea", { typeface: `${themeFont}-ea` }),
      tag("a:cs", { typeface: `${themeFont}-cs` }),
    ),
  );
}
