/*
 * Builds a single sparse report template, with serif titles, thin rules and a table without
 * shading. Small local helpers return arrays of blocks for the recurring sections, and each result
 * is spread into the flat list of children. The prompts and the metrics data come from the shared
 * report design, while colours, page margins, header and footer are set here.
 */
import {
  cellMargins,
  marginText,
  ruleParagraph,
  singleLine,
  spacerParagraph,
  sideMargins,
  standardPageSetup,
  textParagraph,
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
  typeface,
} from "./report-design.ts";

/**
 * The last two greys both map to "border" in the colour map, so table lines and the closing rule
 * share one role.
 */
const [ink, grey, rowLine, closingLine] = ["1A1A1A", "8A8A8A", "DDDDDD", "CCCCCC"];
const serif = typeface("Georgia");

/**
 * Returns two text runs, not a paragraph, so that several facts can share a single line. The
 * spaces at the end of the values are what separates one fact from the next.
 */
const fact = (label: string, value: string) => [
  { text: `${label}  `, color: grey, size: 9 },
  { text: value, bold: true, color: ink, size: 9 },
];

/**
 * The gap below defaults to 220; the last section passes 160 because the closing rule adds space
 * of its own before it.
 */
const prose = (heading: string, text: string, after = 220) => [
  plainHeading(heading),
  justified(text, after),
];
/**
 * The spacer ends the list, so the gap to the next heading does not depend on the number of items.
 */
const points = (heading: string, items: string[]) => [
  plainHeading(heading),
  ...reportList(items, 80),
  spacerParagraph(100),
];

/**
 * The table is 9360 wide, and sideMargins receives the same number so that the text area matches
 * it; change both together. pageMargin is rebuilt from the standard margins because a nested
 * object given alone would replace them all, and the side margins are spread last so that they
 * win. The label has no category, which listOfficeTemplates shows as "General".
 */
export const minimalistReport: DocxTemplate = {
  title: "Report_Design1_Minimalist",
  colorMap: { [ink]: "primary", [grey]: "muted", [rowLine]: "border", [closingLine]: "border" },
  sections: [
    {
      children: [
        textParagraph(
          "[Report Title Goes Here]",
          { ...serif, color: ink, size: 22 },
          { alignment: "left", spacing: { after: 40 } },
        ),
        textParagraph(
          "[Subtitle describing report scope and purpose]",
          { ...serif, italic: true, color: grey, size: 12 },
          { spacing: { after: 200 } },
        ),
        ruleParagraph(singleLine(ink, 4, 6), { after: 160 }),
        {
          paragraph: {
            spacing: { after: 260 },
            children: [
              ...fact("Prepared for", "[Client / Recipient]     "),
              ...fact("Prepared by", "[Author Name]     "),
              ...fact("Date", "[Report Date]"),
            ],
          },
        },
        ...prose("Executive Summary", reportPrompts.summary),
        ...points("Key Findings", reportPrompts.findings),
        plainHeading("Summary Metrics"),
        reportTable(9360, metricsTable, {
          header: {
            margins: cellMargins(80, 0),
            borders: { bottom: singleLine(ink, 6) },
            format: { bold: true, color: ink, size: 8.5 },
          },
          data: {
            margins: cellMargins(80, 0),
            borders: { bottom: singleLine(rowLine, 2) },
            format: { size: 9.5 },
          },
        }),
        spacerParagraph(200),
        ...prose("Analysis", reportPrompts.analysis),
        ...points("Recommendations", reportPrompts.recommendations),
        ...prose("Next Steps", reportPrompts.nextSteps, 160),
        closingRule(closingLine, 6, { before: 140, after: 80 }),
        textParagraph("[Name]  •  [Email]  •  [Phone]", { color: grey, size: 8.5 }),
      ],
      properties: {
        ...standardPageSetup,
        pageMargin: {
          ...standardPageSetup.pageMargin,
          top: 1400,
          bottom: 1200,
          ...sideMargins(9360),
        },
      },
      headers: marginText(
        "header",
        textParagraph(
          "REPORT",
          { allCaps: true, color: grey, characterSpacing: 40, size: 7.5 },
          { alignment: "center" },
        ),
      ),
      footers: marginText("footer", { paragraph: { alignment: "center" } }),
    },
  ],
};
