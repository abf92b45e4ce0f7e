/*
 * Holds one constant master whose text styles are computed when the module loads, while its
 * colours, fonts and names are written out. The title, body and other styles each pass a function
 * to a shared helper that asks it for one level at a time, by index from 0. Body levels look their
 * values up in short arrays and fall back to a constant or a formula past the end. The styles name
 * the fonts only as "major" or "minor", which the theme's font entries resolve.
 */
import type { SlideMaster, TextLevel } from "#bridge/shared/office/slide-master.ts";

const bodySizes = [32, 28, 24];
/**
 * Only the first two levels are listed, since they are off the formula: it would give 228_600 and
 * 685_800. Index 2 is the first to use it and gets 228_600 + 2 * 457_200 = 1_143_000.
 */
const bodyMargins = [342_900, 742_950];
/**
 * Negative, so that the bullet hangs left of its text. With the margins, bullets start at 0,
 * 457_200 and 914_400 for the first three levels, an even step that is lost if only one of the two
 * arrays changes.
 */
const bodyIndents = [-342_900, -285_750];
const bodyBullets = ["•", "–", "•", "–", "»"];

/**
 * The result has nine entries even where a level has no format: null keeps its place, as in the
 * title style, where only index 0 is set.
 */
const nineLevels = (level: (index: number) => TextLevel | null) =>
  Array.from({ length: 9 }, (_, index) => level(index));

const bodyScriptFonts = {
  Jpan: "游ゴシック",
  Hang: "맑은 고딕",
  Hans: "等线",
  Hant: "新細明體",
  Arab: "Arial",
  Hebr: "Arial",
  Thai: "Cordia New",
  Ethi: "Nyala",
  Beng: "Vrinda",
  Gujr: "Shruti",
  Khmr: "DaunPenh",
  Knda: "Tunga",
  Guru: "Raavi",
  Cans: "Euphemia",
  Cher: "Plantagenet Cherokee",
  Yiii: "Microsoft Yi Baiti",
  Tibt: "Microsoft Himalaya",
  Thaa: "MV Boli",
  Deva: "Mangal",
  Telu: "Gautami",
  Taml: "Latha",
  Syrc: "Estrangelo Edessa",
  Orya: "Kalinga",
  Mlym: "Kartika",
  Laoo: "DokChampa",
  Sinh: "Iskoola Pota",
  Mong: "Mongolian Baiti",
  Viet: "Arial",
  Uigh: "Microsoft Uighur",
  Geor: "Sylfaen",
  Armn: "Arial",
  Bugi: "Leelawadee UI",
  Bopo: "Microsoft JhengHei",
  Java: "Javanese Text",
  Lisu: "Segoe UI",
  Mymr: "Myanmar Text",
  Nkoo: "Ebrima",
  Olck: "Nirmala UI",
  Osma: "Ebrima",
  Phag: "Phagspa",
  Syrn: "Estrangelo Edessa",
  Syrj: "Estrangelo Edessa",
  Syre: "Estrangelo Edessa",
  Sora: "Nirmala UI",
  Tale: "Microsoft Tai Le",
  Talu: "Microsoft New Tai Lue",
  Tfng: "Ebrima",
};

/**
 * The spread comes first so that the keys below it win. A script not named here, such as Hang,
 * keeps its body font in headings.
 */
const headingScriptFonts = {
  ...bodyScriptFonts,
  Jpan: "游ゴシック Light",
  Hans: "等线 Light",
  Arab: "Times New Roman",
  Hebr: "Times New Roman",
  Viet: "Times New Roman",
  Thai: "Angsana New",
  Khmr: "MoolBoran",
};

/** A blank master with the theme that presentation programs start with. */
export const defaultSlideMaster: SlideMaster = {
  name: "Office Theme",
  colorMapping: {
    bg1: "lt1",
    tx1: "dk1",
    bg2: "lt2",
    tx2: "dk2",
    accent1: "accent1",
    accent2: "accent2",
    accent3: "accent3",
    accent4: "accent4",
    accent5: "accent5",
    accent6: "accent6",
    hlink: "hlink",
    folHlink: "folHlink",
  },
  textStyles: {
    title: nineLevels((index) =>
      index === 0 ? { alignment: "center", size: 44, font: "major", spaceBeforePercent: 0 } : null,
    ),
    body: nineLevels((index) => ({
      alignment: "left",
      size: bodySizes[index] ?? 20,
      font: "minor",
      marginIndent: bodyMargins[index] ?? 228_600 + index * 457_200,
      indent: bodyIndents[index] ?? -228_600,
      bullet: bodyBullets[index] ?? "•",
      spaceBeforePercent: 20,
    })),
    other: nineLevels((index) => ({
      alignment: "left",
      size: 18,
      font: "minor",
      marginIndent: index * 457_200,
    })),
  },
  theme: {
    name: "Office Theme",
    colors: {
      dk1: { system: "windowText", lastColor: "000000" },
      lt1: { system: "window", lastColor: "FFFFFF" },
      dk2: "44546A",
      lt2: "E7E6E6",
      accent1: "4472C4",
      accent2: "ED7D31",
      accent3: "A5A5A5",
      accent4: "FFC000",
      accent5: "5B9BD5",
      accent6: "70AD47",
      hlink: "0563C1",
      folHlink: "954F72",
    },
    fonts: {
      major: {
        latin: "Calibri Light",
        panose: "020F0302020204030204",
        scripts: headingScriptFonts,
      },
      minor: { latin: "Calibri", panose: "020F0502020204030204", scripts: bodyScriptFonts },
    },
  },
  layouts: [{ name: "DEFAULT" }],
};
