/*
 * Holds four decks addressed to people outside the team or to a market: a pitch, a proposal, an
 * investor update and a marketing plan. Each is a label plus an ordered list of slides made from
 * strings by shared slide functions, then wrapped by builtDeck, which sets palette and size. In
 * tables the widths, the headings and each row describe the same columns, so the three have to
 * change together. Nothing is computed from the texts, which are starting content for the user to
 * edit.
 */
import {
  bulletSlide,
  closingSlide,
  coverSlide,
  statsSlide,
  tableSlide,
} from "../../model/slide-forms.ts";
import { builtDeck, timelineWidths } from "./building-blocks.ts";

/**
 * The business model table sets its own widths instead of a shared set: 4,800,000, 3,600,000 and
 * 2,400,000 give the stream names the most room and the short status the least. Together they make
 * 10,800,000, the same total as the equal thirds used by other decks. The bullets under "The Ask"
 * are sentences with gaps, so only the bracketed parts need replacing.
 */
export const pitchDeck = builtDeck(
  {
    title: "Pitch Deck",
    category: "Investor",
    description: "Investor pitch: problem, solution, market, traction, ask.",
  },
  [
    coverSlide(
      "PITCH DECK",
      "[Company Name]",
      "[One-line value proposition]",
      "[Founder Name]  •  [Date]",
    ),
    bulletSlide("The Problem", [
      "[The problem, with a number that shows its size.]",
      "[Why existing solutions fall short.]",
      "[Who feels it most.]",
    ]),
    bulletSlide("Our Solution", [
      "[How the product solves the problem.]",
      "[What sets it apart.]",
      "[Why now is the time.]",
    ]),
    statsSlide("Market Opportunity", [
      ["[$50B]", "[TAM]"],
      ["[$5B]", "[SAM]"],
      ["[$1B]", "[SOM]"],
    ]),
    tableSlide(
      "Business Model",
      [4_800_000, 3_600_000, 2_400_000],
      ["Stream", "Model", "Status"],
      [
        ["[Revenue stream one]", "[Subscription / usage / SaaS]", "[Live / planned]"],
        ["[Revenue stream two]", "[Model]", "[Live / planned]"],
      ],
    ),
    bulletSlide("Traction", [
      "[Headline metric.]",
      "[Second proof point.]",
      "[Third proof point.]",
    ]),
    bulletSlide("The Ask", [
      "We are raising [amount] to [what it funds].",
      "Use of funds: [split by area].",
      "This round takes us to [milestones].",
    ]),
    closingSlide("Thank You", "[Founder Name]  •  [Email]  •  [Phone]"),
  ],
);

/**
 * The cover's third string carries the client and the date, and the last one the sender, where the
 * other covers here put a summary and then the presenter with the date. The timeline uses the
 * shared widths, so changing those also affects tables in other decks. Its phase names are fixed
 * text, while durations and deliverables are placeholders. The pricing slide shows three pairs,
 * with the figure before its caption.
 */
export const salesProposal = builtDeck(
  {
    title: "Sales Proposal",
    category: "Sales",
    description: "Solution proposal with problem, approach, timeline, and pricing.",
  },
  [
    coverSlide(
      "PROPOSAL",
      "[Proposal Title]",
      "Prepared for [Client Name]  •  [Date]",
      "[Your Company Name]",
    ),
    bulletSlide("Executive Summary", [
      "[The opportunity and what we propose.]",
      "[The outcome the client can expect.]",
      "[Why we are the right partner.]",
    ]),
    bulletSlide("Understanding & Approach", [
      "[Our understanding of the problem.]",
      "[How we will approach it.]",
      "[What we will deliver.]",
    ]),
    tableSlide(
      "Timeline",
      timelineWidths,
      ["Phase", "Duration", "Deliverable"],
      [
        ["Discovery", "[2 weeks]", "[Discovery report]"],
        ["Design", "[3 weeks]", "[Design / plan]"],
        ["Delivery", "[4 weeks]", "[Implementation]"],
      ],
    ),
    statsSlide("Pricing", [
      ["[$ X]", "[Fixed / monthly]"],
      ["[X wk]", "[Timeline]"],
      ["[X]", "[Team size]"],
    ]),
    bulletSlide("Why Us", [
      "[Relevant experience.]",
      "[Credentials and references.]",
      "[Our guarantee.]",
    ]),
    closingSlide("Let's Talk", "[Contact Name]  •  [Email]  •  [Phone]"),
  ],
);

/**
 * This deck has no table, only one row of figures followed by bullet slides. Its cover joins the
 * company and the period in a single title string, so a long company name lengthens that line.
 * "Asks" comes last before the closing slide, after the challenges and priorities that give the
 * reader a reason to help, and it holds two bullets where the other lists have three.
 */
export const investorUpdate = builtDeck(
  {
    title: "Investor Update",
    category: "Investor",
    description: "Monthly/quarterly investor update with metrics, wins, and asks.",
  },
  [
    coverSlide(
      "INVESTOR UPDATE",
      "[Company Name] — [Month / Quarter] [Year]",
      "[One-line summary of the period]",
      "[Founder Name]  •  [Date]",
    ),
    statsSlide("Key Metrics", [
      ["[$ X]", "[Revenue / MRR]"],
      ["[X%]", "[Growth]"],
      ["[X]", "[Customers]"],
    ]),
    bulletSlide("Highlights", [
      "[The biggest win of the period.]",
      "[A product milestone.]",
      "[A key hire or partnership.]",
    ]),
    bulletSlide("Challenges", [
      "[What did not go to plan.]",
      "[Why it happened.]",
      "[What we are doing about it.]",
    ]),
    bulletSlide("Focus Next Period", [
      "[First priority.]",
      "[Second priority.]",
      "[Third priority.]",
    ]),
    bulletSlide("Asks", [
      "[Introductions that would help.]",
      "[Advice or candidates we are looking for.]",
    ]),
    closingSlide("Thank You", "[Founder Name]  •  [Email]"),
  ],
);

/**
 * The channels table borrows the widths named for timelines: 4,200,000 for the channel, 3,200,000
 * for the goal and 3,420,000 for the budget. They fit because this table also has three columns. A
 * fourth column would need a width list of its own, since extending the shared one would alter the
 * proposal's timeline as well.
 */
export const marketingPlan = builtDeck(
  {
    title: "Marketing Plan",
    category: "Marketing",
    description: "Marketing plan: audience, channels, budget, and goals.",
  },
  [
    coverSlide(
      "MARKETING PLAN",
      "[Campaign / Period]",
      "[One-line marketing goal]",
      "[Marketer]  •  [Date]",
    ),
    bulletSlide("Audience", [
      "[The primary audience and what it needs.]",
      "[The secondary audience.]",
    ]),
    bulletSlide("Positioning & Message", [
      "[How we differ from the alternatives.]",
      "[The one message to remember.]",
    ]),
    tableSlide(
      "Channels",
      timelineWidths,
      ["Channel", "Goal", "Budget"],
      [
        ["Paid search", "[Acquisition]", "[$ X]"],
        ["Social", "[Awareness]", "[$ X]"],
        ["Email", "[Retention]", "[$ X]"],
      ],
    ),
    statsSlide("Goals", [
      ["[X]", "[Leads]"],
      ["[X%]", "[Conversion]"],
      ["[$ X]", "[CAC]"],
    ]),
    bulletSlide("Measurement", [
      "[What we track and with which tools.]",
      "[How often we review and adjust.]",
    ]),
    closingSlide("Thank You", "[Contact]"),
  ],
);
