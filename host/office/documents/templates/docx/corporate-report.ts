/*
 * Builds a single formal report template from the low-level paragraph helpers and the shared
 * report prompts. It does not go through businessDocument, so it supplies its own colour map, page
 * properties, header and footer. The hex colours do double duty: paragraphs and tables use them
 * directly, and the colour map assigns each a role. The section's children form a flat list, which
 * is why each chapter call is spread into it.
 */
import type { DocumentBlock } from "#bridge/shared/office/document-tree.ts";
import {
  cellMargins,
  marginText,
  ruleParagraph,
  shadedWith,
  singleLine,
  spacerParagraph,
  standardPageSetup,
  standardTextWidth,
  textParagraph,
} from "../../model/docx-elements.ts";
import type { DocxTemplate } from "../template.ts";
import {
  justified,
  metricsTable,
  reportList,
  reportPrompts,
  reportTable,
  typeface,
} from "./report-design.ts";

/**
 * Names and values are matched by position, so both lists must keep the same order. The colour map
 * uses these constants as computed keys, so changing a value here updates the document and its
 * mapping together, whereas a hex written straight into a paragraph would have no role.
 */
const [darkRed, gold, cream, darkGrey, grey, white] = [
  "5B1A18",
  "9C7A3C",
  "F7F3EC",
  "555555",
  "666666",
  "FFFFFF",
];
const serif = typeface("Cambria");

/**
 * Unlike the function of the same name in the building blocks, this one accepts only finished
 * blocks: a plain string has to be wrapped in a paragraph first.
 */
function chapter(title: string, ...content: DocumentBlock[]): DocumentBlock[] {
  // The paragraph keeps the "Heading1" style for its place in the document structure, while the
  // direct formatting below sets its look.
  const fields = {
    heading: "Heading1",
    spacing: { before: 260, after: 120 },
    border: { bottom: singleLine(gold, 4, 2) },
  };
  return [
    textParagraph(title, { ...serif, bold: true, color: darkRed, size: 13 }, fields),
    ...content,
  ];
}

/**
 * The box is one paragraph with shading and a thick left border, not a table. With Word's "auto"
 * rule a line value of 240 is single spacing, so 300 means 1.25 lines.
 */
const summaryBox = textParagraph(
  reportPrompts.summary,
  { size: 10.5, color: darkGrey },
  {
    shading: shadedWith(cream),
    border: { left: singleLine(gold, 24, 10) },
    indent: { left: 240 },
    spacing: { after: 160, line: 300, lineRule: "auto" },
  },
);

/**
 * Both greys map to "muted", so the two shades share one role. White is mapped to "primaryText"
 * because it is the text colour on the dark red table header.
 */
export const corporateReport: DocxTemplate = {
  title: "Corporate Report",
  category: "Business",
  description:
    "Formal report with serif headings, a summary box, metrics, risks, and recommendations.",
  colorMap: {
    [darkRed]: "primary",
    [gold]: "secondary",
    [cream]: "surface",
    [darkGrey]: "muted",
    [grey]: "muted",
    [white]: "primaryText",
  },
  sections: [
    {
      children: [
        textParagraph(
          "[Report Type]",
          { bold: true, allCaps: true, color: gold, size: 9, characterSpacing: 30 },
          { spacing: { before: 240, after: 60 } },
        ),
        textParagraph(
          "[Report Title Goes Here]",
          { ...serif, bold: true, color: darkRed, size: 26 },
          { spacing: { after: 80 } },
        ),
        textParagraph("Prepared for [Client / Recipient]  •  [Author Name]  •  [Report Date]", {
          color: grey,
          size: 9.5,
        }),
        ruleParagraph(singleLine(darkRed, 18, 1), { after: 80 }),
        ...chapter("Executive Summary", summaryBox),
        ...chapter("Key Findings", ...reportList(reportPrompts.findings, 70)),
        ...chapter(
          "Performance",
          reportTable(
            standardTextWidth,
            metricsTable,
            {
              header: {
                shading: shadedWith(darkRed),
                margins: cellMargins(90, 140),
                format: { bold: true, color: white, size: 9 },
              },
              data: {
                shading: shadedWith(cream),
                margins: cellMargins(80, 140),
                format: { size: 9.5 },
              },
            },
            white,
          ),
          spacerParagraph(0),
          justified(reportPrompts.analysis, 120),
        ),
        ...chapter("Risks", ...reportList(reportPrompts.risks, 70)),
        ...chapter("Recommendations", ...reportList(reportPrompts.recommendations, 70)),
        ...chapter("Next Steps", justified(reportPrompts.nextSteps, 120)),
      ],
      properties: standardPageSetup,
      headers: marginText(
        "header",
        textParagraph(
          "[Company Name]",
          { ...serif, allCaps: true, color: darkRed, size: 8.5, characterSpacing: 20 },
          { alignment: "right" },
        ),
      ),
      footers: marginText(
        "footer",
        textParagraph(
          "[Name]  •  [Email]  •  [Phone]",
          { color: grey, size: 8 },
          { alignment: "center" },
        ),
      ),
    },
  ],
};
