/*
 * Lays out an academic proposal as a single section: centred title lines and a rule, then headed
 * chapters with text, lists and a schedule table. All its text is set in one serif typeface, which
 * the local helpers pass on to the shared report functions. The helpers build blocks while the
 * module loads, and the template spreads them into the section in reading order.
 */
import type { DocumentBlock, RunFormat } from "#bridge/shared/office/document-tree.ts";
import {
  cellMargins,
  marginText,
  ruleParagraph,
  shadedWith,
  singleLine,
  sideMargins,
  standardPageSetup,
  textParagraph,
} from "../../model/docx-elements.ts";
import type { DocxTemplate } from "../template.ts";
import { justified, reportList, reportTable, typeface } from "./report-design.ts";

/**
 * These shades become the keys of the colour map, so they must differ from each other: two equal
 * values would merge into one key, and the later role would win for both.
 */
const [charcoal, ink, warmGrey, lightGrey, grey, darkGrey, line] = [
  "2C2C2C",
  "1A1A1A",
  "E8E6E1",
  "777777",
  "555555",
  "444444",
  "999999",
];
const serif = typeface("Cambria");

/**
 * The typeface comes first and the given format after it, so a caller can add size and colour or
 * even replace the font. The space after is given each time because the title lines sit at
 * different distances, from 120 below the title to 0 before the rule.
 */
const centeredLine = (text: string, format: RunFormat, after: number) =>
  textParagraph(text, { ...serif, ...format }, { alignment: "center", spacing: { after } });

/**
 * Formats the title itself but keeps the Heading1 role, so Word still treats it as a heading. The
 * content is a rest parameter: a single block from prose is passed as it is, whereas the list from
 * points has to be spread.
 */
function chapter(title: string, ...content: DocumentBlock[]): DocumentBlock[] {
  return [
    textParagraph(
      title,
      { ...serif, bold: true, color: charcoal, size: 12.5 },
      { heading: "Heading1" },
    ),
    ...content,
  ];
}

/**
 * The serif format names only fonts, so the size of 10.5 set by the shared function remains.
 */
const prose = (text: string) => justified(text, 120, serif);
const points = (...items: string[]) => reportList(items, 60, serif);

/**
 * The width of 9360 is the same number that the page passes to sideMargins below, so the two must
 * change together for the table to fit the text. Phases are fixed words and the other cells are
 * placeholders, each worded differently so that no two rows share a value.
 */
const schedule = reportTable(
  9360,
  [
    ["Phase", "Period", "Outcome"],
    ["Literature review", "[Review period]", "[Review outcome]"],
    ["Data collection", "[Collection period]", "[Collection outcome]"],
    ["Analysis and writing", "[Analysis period]", "[Final deliverable]"],
  ],
  {
    header: {
      shading: shadedWith(warmGrey),
      margins: cellMargins(80, 140),
      format: { ...serif, bold: true, color: charcoal, size: 9.5 },
    },
    data: { margins: cellMargins(70, 140), format: { ...serif, size: 9.5 } },
  },
  line,
);

/**
 * Seven shades map to four roles, so tones that differ slightly here, such as the three greys of
 * the title lines, share the role "muted" when a colour scheme is applied. The side margins are
 * spread last in order to replace the standard ones. "[Author Name]" stands under the title and in
 * the footer, and one value fills both.
 */
export const researchProposal: DocxTemplate = {
  title: "Research Proposal",
  category: "Academic",
  description: "Proposal with abstract, research questions, methodology, timeline, and references.",
  colorMap: {
    [charcoal]: "primary",
    [ink]: "primary",
    [warmGrey]: "surface",
    [lightGrey]: "muted",
    [grey]: "muted",
    [darkGrey]: "muted",
    [line]: "border",
  },
  sections: [
    {
      children: [
        centeredLine("RESEARCH PROPOSAL", { color: lightGrey, size: 9, characterSpacing: 40 }, 100),
        centeredLine("[Title of the Proposed Research]", { bold: true, color: ink, size: 21 }, 120),
        centeredLine(
          "[Author Name]  •  [Department / Institution]",
          { color: darkGrey, size: 10.5 },
          40,
        ),
        centeredLine(
          "Supervisor: [Supervisor Name]  •  [Date]",
          { italic: true, color: grey, size: 9.5 },
          0,
        ),
        ruleParagraph(singleLine(charcoal, 6, 1), { after: 80 }),
        ...chapter(
          "Abstract",
          prose(
            "[Summarize the problem, the approach and the expected contribution in about 150 words.]",
          ),
        ),
        ...chapter(
          "1. Background",
          prose("[Describe what is known, what is missing and why the gap matters.]"),
        ),
        ...chapter(
          "2. Research Questions",
          ...points("[Primary research question.]", "[Secondary research question.]"),
        ),
        ...chapter(
          "3. Methodology",
          prose("[Describe the design, the data, the analysis and any ethical considerations.]"),
        ),
        ...chapter("4. Timeline", schedule),
        ...chapter(
          "5. Expected Contribution",
          prose("[State what the field will know or be able to do afterwards.]"),
        ),
        ...chapter("References", ...points("[First reference.]", "[Second reference.]")),
      ],
      properties: {
        ...standardPageSetup,
        pageMargin: {
          ...standardPageSetup.pageMargin,
          top: 1200,
          bottom: 1200,
          ...sideMargins(9360),
        },
      },
      footers: marginText(
        "footer",
        centeredLine("[Author Name]  •  Research Proposal", { color: lightGrey, size: 8 }, 0),
      ),
    },
  ],
};
