/*
 * Lays out a report as a single section: a coloured banner, a row of three facts, then headed
 * texts, lists and a metrics table, closed by a rule and a contact line. The small helpers return
 * lists of blocks that are spread into the section, so their order there is the order on the page.
 * Wording and table layout come from the shared report design, while colours, margins and spacing
 * are set here.
 */
import type { TableCell } from "#bridge/shared/office/document-tree.ts";
import {
  cellMargins,
  gridTable,
  marginText,
  shadedWith,
  singleLine,
  spacerParagraph,
  standardPageSetup,
  standardTextWidth,
  textParagraph,
  twips,
} from "../../model/docx-elements.ts";
import type { DocxTemplate } from "../template.ts";
import {
  closingRule,
  justified,
  metricsTable,
  plainHeading,
  reportList,
  reportPrompts,
  reportTable,
} from "./report-design.ts";

/**
 * The names are bound by position, so the two lists must keep the same order. The same constants
 * colour the blocks and serve as keys of the colour map below, which keeps both in step when a
 * shade changes.
 */
const [navy, white, paleBlue, surface, grey, lightGrey] = [
  "0B2545",
  "FFFFFF",
  "CBD5E1",
  "F2F4F7",
  "555555",
  "999999",
];

/**
 * The only cell of a table as wide as the text, so its shading forms one block behind title and
 * subtitle. Light text needs the dark ground: the shading maps to "primary" and both text colours
 * to "primaryText", so they are recoloured as a pair.
 */
const banner: TableCell = {
  width: twips(standardTextWidth),
  shading: shadedWith(navy),
  margins: cellMargins(260, 260),
  children: [
    textParagraph(
      "[Report Title Goes Here]",
      { bold: true, color: white, size: 20 },
      { spacing: { after: 60 } },
    ),
    textParagraph("[Subtitle or one-line description of report scope]", {
      italic: true,
      color: paleBlue,
      size: 11,
    }),
  ],
};

/**
 * The width must equal the column widths given to the table of facts, three times 3360. A fourth
 * fact would need a new width here and a new list of columns there.
 */
const factCell = (label: string, value: string): TableCell => ({
  width: twips(3360),
  shading: shadedWith(surface),
  margins: cellMargins(120, 160),
  children: [
    textParagraph(label, { bold: true, size: 7.5, color: grey, characterSpacing: 10 }),
    textParagraph(value, { size: 9.5 }, { spacing: { before: 40 } }),
  ],
});

const facts = [
  factCell("PREPARED FOR", "[Client / Recipient]"),
  factCell("PREPARED BY", "[Author Name]"),
  factCell("DATE", "[Report Date]"),
];

/**
 * Returns a heading and its paragraph as a list, to be spread by the caller. "Next Steps" passes
 * 100 instead of the usual 200, as the closing rule after it brings its own space before.
 */
const prose = (heading: string, text: string, after = 200) => [
  plainHeading(heading),
  justified(text, after),
];
/**
 * The items are only 70 apart, so a spacer paragraph follows to set the list off from the next
 * heading.
 */
const points = (heading: string, items: string[]) => [
  plainHeading(heading),
  ...reportList(items, 70),
  spacerParagraph(80),
];

/**
 * The title here is used when the caller chooses none. Header and footer belong to the section, so
 * their colours and placeholders, such as "[COMPANY / TEAM NAME]", are handled together with the
 * body. In the page margins, top and bottom come after the spread so that they replace the
 * standard values, and the sides stay standard.
 */
export const professionalReport: DocxTemplate = {
  title: "Professional_Report_Template",
  colorMap: {
    [navy]: "primary",
    [white]: "primaryText",
    [paleBlue]: "primaryText",
    [surface]: "surface",
    [grey]: "muted",
    [lightGrey]: "border",
  },
  sections: [
    {
      children: [
        gridTable([standardTextWidth], [[banner]], "auto"),
        spacerParagraph(100),
        gridTable([3360, 3360, 3360], [facts], "auto"),
        spacerParagraph(160),
        ...prose("Executive Summary", reportPrompts.summary),
        ...points("Key Findings", reportPrompts.findings),
        plainHeading("Summary Metrics"),
        reportTable(standardTextWidth, metricsTable, {
          header: {
            shading: shadedWith(navy),
            margins: cellMargins(90, 140),
            format: { bold: true, color: white, size: 9 },
          },
          data: { margins: cellMargins(80, 140), format: { size: 9 } },
        }),
        spacerParagraph(160),
        ...prose("Methodology and Scope", reportPrompts.methodology),
        ...prose("Analysis", reportPrompts.analysis),
        ...points("Risks and Considerations", reportPrompts.risks),
        ...points("Recommendations", reportPrompts.recommendations),
        ...prose("Next Steps", reportPrompts.nextSteps, 100),
        closingRule(lightGrey, 4, { before: 160, after: 80 }),
        textParagraph("Contact: [Name]  •  [Email]  •  [Phone]", { color: grey, size: 8.5 }),
      ],
      properties: {
        ...standardPageSetup,
        pageMargin: { ...standardPageSetup.pageMargin, top: 1000, bottom: 1000 },
      },
      headers: marginText(
        "header",
        textParagraph(
          "[COMPANY / TEAM NAME]",
          { bold: true, allCaps: true, color: navy, characterSpacing: 15, size: 9 },
          {
            alignment: "left",
            border: { bottom: singleLine(navy, 10, 6) },
            spacing: { after: 160 },
          },
        ),
      ),
      footers: marginText(
        "footer",
        textParagraph("Confidential  |  Page ", { color: grey, size: 8 }, { alignment: "right" }),
      ),
    },
  ],
};
