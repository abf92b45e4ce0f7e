/*
 * Builds five planning documents as constants when the module loads, each from one
 * businessDocument call that takes a title, category and description and then the content in
 * reading order. Text in square brackets is a placeholder that instantiation later finds and
 * replaces, while the rest, such as column headers, stays as written. Replacement goes by the
 * exact text, so a placeholder used twice in a document gets the same value in both places, and
 * cells that need separate values carry separate wording. The column widths of each data table add
 * up to 10080, which keeps the tables equally wide.
 */
import { titleBlock } from "../../model/docx-elements.ts";
import {
  boxPairs,
  bullets,
  businessDocument,
  chapter,
  dataTable,
  factTable,
  signatureLines,
  signatures,
} from "./building-blocks.ts";

/**
 * The project charter and the business case both show this table, so an edit here changes both. It
 * has to stand above them, because they read it while the module loads. The rows are numbered in
 * words to keep their placeholders apart: with a plain "[Risk]" in both, one value would fill both
 * rows.
 */
const risks = dataTable(
  [4320, 1440, 4320],
  [
    ["Risk", "Impact", "Mitigation"],
    ["[Risk one]", "[Impact one]", "[Mitigation one]"],
    ["[Risk two]", "[Impact two]", "[Mitigation two]"],
  ],
);

/**
 * "[Sponsor Name]" and "[Manager Name]" stand in the fact table and again under the signatures, so
 * one value fills both places and the spelling must stay identical. "[Date]" is shared by the two
 * signature blocks, which therefore get the same date.
 */
export const projectCharter = businessDocument(
  {
    title: "Project Charter",
    category: "Project Management",
    description: "Charter with objectives, scope, milestones, risks, and approval.",
  },
  [
    titleBlock("Project Charter", "[Project Name]"),
    factTable({
      SPONSOR: "[Sponsor Name]",
      "PROJECT MANAGER": "[Manager Name]",
      BUDGET: "[Budget]",
    }),
    chapter(
      "Objectives",
      bullets("[First measurable objective.]", "[Second measurable objective.]"),
    ),
    chapter(
      "Scope",
      boxPairs([
        ["IN SCOPE", ["[What the project delivers]"]],
        ["OUT OF SCOPE", ["[What it leaves out]"]],
      ]),
    ),
    chapter(
      "Milestones",
      dataTable(
        [7560, 2520],
        [
          ["Milestone", "Date"],
          ["[First milestone]", "[First milestone date]"],
          ["[Final milestone]", "[Final milestone date]"],
        ],
      ),
    ),
    chapter("Risks", risks),
    signatures(
      ["SPONSOR", signatureLines("[Sponsor Name]", "[Sponsor Title]", "[Date]")],
      ["PROJECT MANAGER", signatureLines("[Manager Name]", "[Manager Title]", "[Date]")],
    ),
  ],
);

/**
 * "Do nothing" and its benefit "None" have no brackets, so they remain in every filled file as the
 * baseline that the other options are compared with. Only the cost of that row is a placeholder.
 */
export const businessCase = businessDocument(
  {
    title: "Business Case",
    category: "Strategy",
    description: "Investment case with problem, options, return, risks, and recommendation.",
  },
  [
    titleBlock("Business Case", "[Initiative Name]  •  [Author]  •  [Date]"),
    chapter("Problem", "[Describe the problem and what it costs to leave it unsolved.]"),
    chapter(
      "Options",
      dataTable(
        [3600, 2160, 4320],
        [
          ["Option", "Cost", "Benefit"],
          ["Do nothing", "[Cost of inaction]", "None"],
          ["[Option one]", "[Cost one]", "[Benefit one]"],
          ["[Option two]", "[Cost two]", "[Benefit two]"],
        ],
      ),
    ),
    chapter("Recommendation", "[Name the preferred option and the reasons for it.]"),
    chapter(
      "Financials",
      factTable({
        INVESTMENT: "[Investment]",
        "ANNUAL BENEFIT": "[Annual Benefit]",
        PAYBACK: "[Payback Period]",
      }),
    ),
    chapter("Risks", risks),
    chapter("Next Steps", "[List the approvals needed and the first actions after them.]"),
  ],
);

/**
 * The line under the title holds three placeholders, for the team, the quarter and the year, and
 * the dash between them is fixed text. "Revenue" is a fixed metric, while the other two rows let
 * the user name their own.
 */
export const quarterlyBusinessReview = businessDocument(
  {
    title: "Quarterly Business Review",
    category: "Business",
    description: "Quarterly results against targets, with wins, challenges, and priorities.",
  },
  [
    titleBlock("Quarterly Business Review", "[Team / Business Unit] — [Quarter] [Year]"),
    chapter("Summary", "[Sum up the quarter in two or three sentences.]"),
    chapter(
      "Results",
      dataTable(
        [4320, 1920, 1920, 1920],
        [
          ["Metric", "Target", "Actual", "Status"],
          ["Revenue", "[Revenue target]", "[Revenue actual]", "[Revenue status]"],
          ["[Metric two]", "[Target two]", "[Actual two]", "[Status two]"],
          ["[Metric three]", "[Target three]", "[Actual three]", "[Status three]"],
        ],
      ),
    ),
    chapter("Wins", bullets("[Biggest win and its impact.]", "[Second win.]")),
    chapter("Challenges", bullets("[Biggest challenge and its cause.]", "[Second challenge.]")),
    chapter(
      "Priorities for Next Quarter",
      dataTable(
        [5040, 2520, 2520],
        [
          ["Priority", "Owner", "Goal"],
          ["[Priority one]", "[Owner one]", "[Goal one]"],
          ["[Priority two]", "[Owner two]", "[Goal two]"],
        ],
      ),
    ),
  ],
);

/**
 * The bullet sign stands outside the brackets, so it survives when the placeholder is replaced.
 * For "Strength" the first line is "•  [Strength one]" and the last is "•  [Strength three]".
 */
const threeOf = (what: string) => ["one", "two", "three"].map((number) => `•  [${what} ${number}]`);

/**
 * Each argument of boxPairs is one pair of boxes, so the two arguments give the four fields of the
 * analysis. The sentence before them is a bare string without a chapter heading.
 */
export const swotAnalysis = businessDocument(
  {
    title: "SWOT Analysis",
    category: "Strategy",
    description:
      "Strengths, weaknesses, opportunities, and threats, with the actions they suggest.",
  },
  [
    titleBlock("SWOT Analysis", "[Subject]  •  [Date]"),
    "[State the decision or question that this analysis informs.]",
    boxPairs(
      [
        ["STRENGTHS", threeOf("Strength")],
        ["WEAKNESSES", threeOf("Weakness")],
      ],
      [
        ["OPPORTUNITIES", threeOf("Opportunity")],
        ["THREATS", threeOf("Threat")],
      ],
    ),
    chapter(
      "What We Will Do",
      factTable({
        "BUILD ON": "[How a strength captures an opportunity]",
        IMPROVE: "[Which weakness to fix first]",
        "DEFEND AGAINST": "[How to limit the biggest threat]",
      }),
    ),
    chapter("Conclusion", "[Say what the analysis means for the decision.]"),
  ],
);

/**
 * Makes one chapter of the roadmap with two initiatives. It is handed straight to map, which also
 * passes an index and the array, so a second parameter added here would receive the index.
 */
function horizon(name: string) {
  // The name of the horizon is part of each placeholder, as the three tables would otherwise share
  // their values. For "Now" and "one" the row is "[Now initiative one]", "[Now outcome one]",
  // "[Now owner one]".
  const initiative = (number: string) =>
    ["initiative", "outcome", "owner"].map((what) => `[${name} ${what} ${number}]`);
  return chapter(
    name,
    dataTable(
      [3960, 3960, 2160],
      [["Initiative", "Outcome", "Owner"], initiative("one"), initiative("two")],
    ),
  );
}

/**
 * The three horizon chapters are spread into the content between the vision and the metrics, in
 * the order of the names in the array. Another name there adds a chapter with its own
 * placeholders.
 */
export const productRoadmap = businessDocument(
  {
    title: "Product Roadmap",
    category: "Product",
    description: "Now/Next/Later plan with vision, initiatives, outcomes, and success metrics.",
  },
  [
    titleBlock("Product Roadmap", "[Product Name] — [Planning Horizon]"),
    chapter("Vision", "[Describe where the product is going and for whom.]"),
    ...["Now", "Next", "Later"].map(horizon),
    chapter(
      "Success Metrics",
      bullets("[North-star metric and its target.]", "[Supporting metric and its target.]"),
    ),
  ],
);
