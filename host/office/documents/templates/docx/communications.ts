/*
 * Composes four templates for announcements and internal communication, all through
 * businessDocument, so they share its page setup, colour map, header and footer. Each content list
 * mixes plain strings, which become body paragraphs, with chapters and tables from the shared
 * building blocks. bodyParagraph is called directly where a paragraph needs formatting of its own.
 * The constants are built when the module loads and hold placeholder text in brackets, not values.
 */
import { bodyParagraph, spacerParagraph, titleBlock } from "../../model/docx-elements.ts";
import { bullets, businessDocument, chapter, dataTable, factTable } from "./building-blocks.ts";

/**
 * The release notice has to precede the title block, so the headline is the second item of the
 * list. In the quote paragraph the quotation marks stand outside the brackets, so they remain when
 * the bracketed text alone is replaced. The contact chapter takes a table as its content, which
 * blocks passes through unchanged.
 */
export const pressRelease = businessDocument(
  {
    title: "Press Release",
    category: "Marketing",
    description: "Announcement with headline, quote, company boilerplate, and media contact.",
  },
  [
    bodyParagraph("FOR IMMEDIATE RELEASE", { bold: true, size: 9, characterSpacing: 20 }),
    titleBlock("[Headline]", "[Subheadline that adds one key detail]"),
    "[City], [Date] — [Company Name] today announced [the news in one sentence].",
    "[Explain who benefits, what changes for them and why it matters now.]",
    bodyParagraph("“[Quote]”, said [Spokesperson Name], [Spokesperson Title] at [Company Name].", {
      italic: true,
    }),
    chapter(
      "Highlights",
      bullets("[First highlight.]", "[Second highlight.]", "[Third highlight.]"),
    ),
    chapter("Availability", "[State when, where and at what price it is available.]"),
    chapter("About [Company Name]", "[Describe the company in two or three sentences.]"),
    chapter(
      "Media Contact",
      factTable({ NAME: "[Contact Name]", EMAIL: "[Email]", PHONE: "[Phone]" }),
    ),
  ],
);

/**
 * The title block has no second argument here because the fact table carries the details. Body
 * text follows that table directly, without a chapter heading between them, so the spacer of 80
 * sets the two apart.
 */
export const memo = businessDocument(
  {
    title: "Memo",
    category: "Business",
    description: "Internal memo with summary, background, and the action requested.",
  },
  [
    titleBlock("MEMORANDUM"),
    factTable({ TO: "[Recipients]", FROM: "[Author]", DATE: "[Date]", SUBJECT: "[Subject]" }),
    spacerParagraph(80),
    "[State the main point and what you need from the reader.]",
    chapter("Background", "[Give the context that the reader needs, and no more.]"),
    chapter("Key Points", bullets("[First point.]", "[Second point.]", "[Third point.]")),
    chapter("Action Requested", "Please [action requested] by [Deadline]."),
  ],
);

/**
 * The three widths add up to 10080, as in factTable. The opening and closing rows have fixed
 * topics and durations, 5 and 10 minutes, while the rows between them are placeholders; no total
 * is worked out. A further topic is one more row of three texts before the closing row, numbered
 * in its wording like the others.
 */
export const meetingAgenda = businessDocument(
  {
    title: "Meeting Agenda",
    category: "Business",
    description: "Timed agenda with objective, topic leads, and preparation.",
  },
  [
    titleBlock("Meeting Agenda", "[Meeting Title]"),
    factTable({
      WHEN: "[Date], [Time]",
      WHERE: "[Location / Link]",
      FACILITATOR: "[Facilitator]",
      ATTENDEES: "[Attendees]",
    }),
    chapter("Objective", "[State what must be decided or achieved by the end of the meeting.]"),
    chapter(
      "Agenda",
      dataTable(
        [5760, 2520, 1800],
        [
          ["Topic", "Lead", "Duration"],
          ["Welcome and objective", "[Facilitator]", "5 min"],
          ["[Topic one]", "[Lead one]", "[Duration one]"],
          ["[Topic two]", "[Lead two]", "[Duration two]"],
          ["Decisions and next steps", "[Facilitator]", "10 min"],
        ],
      ),
    ),
    chapter("Preparation", bullets("[What to read beforehand.]", "[What to bring.]")),
  ],
);

/**
 * The conclusion comes before the first chapter, bold and at size 12, so it stands out from the
 * plain strings. In the figures table the first column takes 5040 of 10080, half the width, and
 * the two value columns share the rest.
 */
export const executiveSummary = businessDocument(
  {
    title: "Executive Summary",
    category: "Business",
    description: "One-page brief with situation, key figures, recommendation, and decision.",
  },
  [
    titleBlock("Executive Summary", "[Topic]  •  [Author]  •  [Date]"),
    bodyParagraph("[State the conclusion in one sentence.]", { bold: true, size: 12 }),
    chapter("Situation", "[Describe the problem or opportunity and why it needs attention now.]"),
    chapter(
      "Key Figures",
      dataTable(
        [5040, 2520, 2520],
        [
          ["Measure", "Today", "Expected"],
          ["[Measure one]", "[Today one]", "[Expected one]"],
          ["[Measure two]", "[Today two]", "[Expected two]"],
        ],
      ),
    ),
    chapter("Findings", bullets("[First finding.]", "[Second finding.]", "[Third finding.]")),
    chapter("Recommendation", "[Say what should be done, what it costs and what it returns.]"),
    chapter("Decision Needed", "[Decision] by [Decision Date]."),
  ],
);
