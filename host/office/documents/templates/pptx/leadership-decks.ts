/*
 * Holds four decks for planning and reporting, each written as a label followed by its slides in
 * reading order. The slide functions turn plain strings into slides, and builtDeck adds the shared
 * colour map and the 16:9 size, so no positions or colours appear here. Text in square brackets is
 * for the user to replace, while unbracketed titles and row names are meant to stand. The decks
 * are built once, when the module loads.
 */
import {
  bulletSlide,
  closingSlide,
  coverSlide,
  sectionSlide,
  statsSlide,
  tableSlide,
} from "../../model/slide-forms.ts";
import { builtDeck } from "./building-blocks.ts";

/**
 * The "Now" and "Next" slides both receive this same array, so an edit here changes both. To let
 * them differ, give one a list of its own, as "Later" has.
 */
const themes = ["[Theme one] — [Outcome it drives].", "[Theme two] — [Outcome it drives]."];

/**
 * Section slides come directly before the bullet slide they introduce. Their numbers are typed by
 * hand, so adding or moving a section means renumbering "01" to "03". The metrics are pairs with
 * the figure first and its caption second.
 */
export const productRoadmap = builtDeck(
  {
    title: "Product Roadmap Deck",
    category: "Product",
    description: "Now/Next/Later roadmap with themes, outcomes, and metrics.",
  },
  [
    coverSlide(
      "ROADMAP",
      "[Product Area] — [Planning Horizon]",
      "[One-line product vision]",
      "[Product Owner]  •  [Date]",
    ),
    bulletSlide("Vision & Goals", [
      "[Where the product is going.]",
      "[The goal for this horizon.]",
    ]),
    sectionSlide("01", "Now", "[Current quarter focus]"),
    bulletSlide("Now", themes),
    sectionSlide("02", "Next", "[Next quarter focus]"),
    bulletSlide("Next", themes),
    sectionSlide("03", "Later", "[Longer-horizon bets]"),
    bulletSlide("Later", ["[Exploratory bet one].", "[Exploratory bet two]."]),
    statsSlide("Success Metrics", [
      ["[X]", "[North-star metric]"],
      ["[X%]", "[Supporting metric]"],
      ["[X]", "[Supporting metric]"],
    ]),
    closingSlide("Questions?", "[Contact]"),
  ],
);

/**
 * The priorities reuse the statistics form with "01" to "03" in the place of the figures. These
 * are plain strings too, so reordering the pairs does not renumber them.
 */
export const strategy = builtDeck(
  {
    title: "Strategy Deck",
    category: "Strategy",
    description: "Strategy narrative: where we play, how we win, and priorities.",
  },
  [
    coverSlide(
      "STRATEGY",
      "[Strategy Title] — [Horizon]",
      "[One-line strategy summary]",
      "[Author]  •  [Date]",
    ),
    bulletSlide("Context", ["[What is changing in the market.]", "[Where we stand today.]"]),
    bulletSlide("Where We Play", [
      "[The customers and markets we choose.]",
      "[Those we leave to others.]",
    ]),
    bulletSlide("How We Win", ["[Our advantage.]", "[The capabilities it depends on.]"]),
    statsSlide("Strategic Priorities", [
      ["01", "[Priority one]"],
      ["02", "[Priority two]"],
      ["03", "[Priority three]"],
    ]),
    bulletSlide("Measures of Success", [
      "[First metric and its target.]",
      "[Second metric and its target.]",
    ]),
    closingSlide("Thank You", "[Contact]"),
  ],
);

/**
 * The figures come before the wins and risks that explain them, and the plan for the next quarter
 * comes last. Lists may differ in length: two bullets on most slides here, three for the
 * priorities.
 */
export const quarterlyReview = builtDeck(
  {
    title: "Quarterly Business Review (Deck)",
    category: "Business",
    description: "QBR presentation: performance, wins, risks, and next plan.",
  },
  [
    coverSlide(
      "QBR",
      "[Team / Business Unit] — [Quarter] [Year]",
      "[One-line quarter summary]",
      "[Presenter]  •  [Date]",
    ),
    statsSlide("Performance", [
      ["[X%]", "[vs. goal]"],
      ["[$ X]", "[Revenue]"],
      ["[X]", "[Wins]"],
    ]),
    bulletSlide("Wins", ["[The biggest win and its impact.]", "[Second win.]"]),
    bulletSlide("Challenges & Risks", [
      "[The main challenge and its cause.]",
      "[A risk to watch.]",
    ]),
    bulletSlide("Learnings", ["[What we learned.]", "[What we will change.]"]),
    bulletSlide("Next Quarter", [
      "[First priority, owner and target.]",
      "[Second priority, owner and target.]",
      "[Third priority, owner and target.]",
    ]),
    closingSlide("Questions?", "[Contact]"),
  ],
);

/**
 * The table rows are generated, so a name added to the list yields a complete row: "COGS" becomes
 * ["COGS", "[$ X]", "[$ X]"]. Each row has to keep one cell per heading and per width, three here,
 * and the widths add up to 10,800,000. Both amount cells are the same placeholder, so a line that
 * needs different text has to be written out instead of mapped.
 */
export const financialReview = builtDeck(
  {
    title: "Financial Review",
    category: "Finance",
    description: "Finance presentation: revenue, margin, cash, and forecast.",
  },
  [
    coverSlide(
      "FINANCIAL REVIEW",
      "[Company] — [Period]",
      "[One-line financial summary]",
      "[CFO / Finance]  •  [Date]",
    ),
    statsSlide("Headline Numbers", [
      ["[$ X]", "[Revenue]"],
      ["[X%]", "[Gross margin]"],
      ["[$ X]", "[Cash on hand]"],
    ]),
    tableSlide(
      "P&L Summary",
      [4_800_000, 3_000_000, 3_000_000],
      ["Line", "Actual", "Budget"],
      ["Revenue", "COGS", "OpEx", "Net income"].map((line) => [line, "[$ X]", "[$ X]"]),
    ),
    bulletSlide("Drivers & Variances", [
      "[What drove revenue.]",
      "[The largest variance from budget, and why.]",
    ]),
    bulletSlide("Forecast & Risks", [
      "[The outlook for the next period.]",
      "[The main risk to the forecast.]",
    ]),
    closingSlide("Thank You", "[Contact]"),
  ],
);
