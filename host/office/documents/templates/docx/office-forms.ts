/*
 * Builds the invoice, resume and meeting minutes templates through formTemplate, which adds the
 * standard page setup and colour map. That function takes a finished section, so each template
 * calls blocks itself to turn its mix of strings, tables and chapters into one flat list. Headers
 * and footers are optional here: the invoice sets both, the other two set neither.
 */
import { templatePalette } from "../../model/color-schemes.ts";
import {
  bodyParagraph,
  centeredFooter,
  gridTable,
  rightAlignedHeader,
  ruleParagraph,
  shadedCell,
  spacerParagraph,
  textCell,
  titleParagraph,
} from "../../model/docx-elements.ts";
import {
  blocks,
  boxPairs,
  bullets,
  chapter,
  dataRows,
  dataTable,
  formTemplate,
  halfWidth,
} from "./building-blocks.ts";

/**
 * These values come from the shared palette, so they go with the standard colour map that
 * formTemplate attaches.
 */
const { primary, muted } = templatePalette;
const smallPrint = (text: string) => bodyParagraph(text, { color: muted, size: 9 });

/**
 * One wide column and three narrow ones: 5760 + 3 × 1440 = 10080. The item rows and the total row
 * both use this list, which keeps their cells aligned.
 */
const itemWidths = [5760, 1440, 1440, 1440];
/**
 * Uses dataRows instead of dataTable because a differently styled row has to follow the data. The
 * total row picks its text by column index: 0 and 1 are empty, 2 is "Total" and 3 the amount. A
 * new column needs a new entry in that array, or the label and amount would sit under the wrong
 * headings.
 */
const invoiceItems = gridTable(itemWidths, [
  ...dataRows(itemWidths, [
    ["Description", "Qty", "Rate", "Amount"],
    ["[Service / item one]", "1", "[$ rate]", "[$ amount]"],
    ["[Service / item two]", "1", "[$ rate]", "[$ amount]"],
  ]),
  itemWidths.map((width, column) =>
    shadedCell(textCell(["", "", "Total", "[$ total]"][column] ?? "", width, { bold: true })),
  ),
]);

/**
 * boxPairs places the client and the invoice details side by side, with the labels in one row and
 * the lines below. The amounts and the total are placeholders, so nothing is multiplied or added
 * up.
 */
export const invoice = formTemplate(
  { title: "Invoice_Template" },
  {
    children: blocks(
      titleParagraph("INVOICE"),
      smallPrint("[Your Company Name]  •  [Address]  •  [Email / Phone]"),
      ruleParagraph(),
      boxPairs([
        ["BILL TO", ["[Client Name]", "[Client Address]", "[Client Email]"]],
        ["INVOICE DETAILS", ["Invoice #: [INV-0001]", "Date: [Issue Date]", "Due: [Due Date]"]],
      ]),
      spacerParagraph(200),
      chapter("Items", invoiceItems),
      spacerParagraph(200),
      chapter(
        "Payment",
        "[Payment instructions, bank or wallet details and terms such as net 30. Thank you for your business.]",
      ),
    ),
    headers: rightAlignedHeader("[Your Company Name]"),
    footers: centeredFooter("[Email]", "[Phone]  •  [Website]"),
  },
);

/**
 * Gives one job entry as an array of blocks, with a bullet for each accomplishment. chapter
 * splices the array in, so entries can follow each other with a spacer between them.
 */
const position = (...accomplishments: string[]) =>
  blocks(
    bodyParagraph("[Job Title] — [Company Name]", { bold: true, color: primary, size: 11 }),
    smallPrint("[Start Date] – [End Date]  •  [Location]"),
    bullets(...accomplishments),
  );

export const resume = formTemplate(
  { title: "Resume_Template" },
  {
    children: blocks(
      titleParagraph("[Full Name]", { after: 20 }),
      smallPrint(
        "[Professional Title]  •  [Email]  •  [Phone]  •  [Location]  •  [Portfolio / LinkedIn URL]",
      ),
      ruleParagraph(),
      chapter(
        "Summary",
        "[Two or three sentences on your experience, your strengths and the role you seek.]",
      ),
      chapter(
        "Experience",
        position(
          "[An accomplishment, with a metric that shows its impact.]",
          "[Accomplishment two.]",
          "[Accomplishment three.]",
        ),
        spacerParagraph(120),
        position("[Accomplishment one.]", "[Accomplishment two.]"),
        spacerParagraph(160),
      ),
      chapter("Education", "[Degree, Institution] — [Graduation Year]"),
      chapter("Skills", "[Skill one] • [Skill two] • [Skill three] • [Skill four] • [Skill five]"),
    ),
  },
);

/**
 * These four cells have no header row. dataTable would format the first pair as one, so the cells
 * are made here and given to gridTable directly.
 */
const meetingFacts = [
  ["Date: [Date]", "Time: [Time]"],
  ["Location: [Location / Link]", "Facilitator: [Name]"],
].map((row) => row.map((text) => textCell(text, halfWidth)));

/**
 * The facts table needs two widths to match the two cells in each of its rows. The action items do
 * have a header row and go through dataTable, with 4320 + 2880 + 2880 = 10080.
 */
export const meetingMinutes = formTemplate(
  { title: "Meeting_Minutes_Template" },
  {
    children: blocks(
      titleParagraph("Meeting Minutes", { size: 22 }),
      bodyParagraph("[Meeting Title]", { color: muted, italic: true, size: 11 }),
      ruleParagraph(),
      gridTable([halfWidth, halfWidth], meetingFacts),
      spacerParagraph(160),
      chapter("Attendees", "[Name one], [Name two], [Name three], [Name four]"),
      chapter(
        "Agenda",
        bullets("[Agenda item one]", "[Agenda item two]", "[Agenda item three]"),
        spacerParagraph(120),
      ),
      chapter("Discussion", "[Summarize the key points, the decisions and the reasons for them.]"),
      chapter(
        "Action Items",
        dataTable(
          [4320, 2880, 2880],
          [
            ["Action", "Owner", "Due Date"],
            ["[Action item one]", "[Owner]", "[Date]"],
            ["[Action item two]", "[Owner]", "[Date]"],
          ],
        ),
      ),
      spacerParagraph(160),
      chapter("Next Meeting", "[Date / time of next meeting, if scheduled.]"),
    ),
  },
);
