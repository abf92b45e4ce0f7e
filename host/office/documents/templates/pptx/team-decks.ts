/*
 * Holds six decks for use within a team or company, from a status update to a retrospective. Every
 * deck goes through builtDeck, which joins the label with the common palette and the 16:9 size, so
 * only wording and slide order are decided here. Tables take one of two shared width lists, and
 * both describe three columns. The decks are constants built at load time, and an importer
 * receives the same object each time.
 */
import {
  bulletSlide,
  closingSlide,
  coverSlide,
  statsSlide,
  tableSlide,
} from "../../model/slide-forms.ts";
import { builtDeck, equalThirds, timelineWidths } from "./building-blocks.ts";

/**
 * The label has only a title; category and description can be left out, and builtDeck then adds no
 * substitute for them. The three figures are samples in brackets, such as "[92%]", that show the
 * kind of value expected: a share, an amount and a change. In the table each row gives workstream,
 * status and owner, in the order of the headings.
 */
export const update = builtDeck({ title: "Business Update Presentation" }, [
  coverSlide(
    "STATUS UPDATE",
    "[Project / Team Name]",
    "[One-line summary of what this update covers]",
    "[Presenter Name]  •  [Date]",
  ),
  statsSlide("Highlights", [
    ["[92%]", "[Metric one]"],
    ["[$1.2M]", "[Metric two]"],
    ["[+18%]", "[Metric three]"],
  ]),
  tableSlide(
    "Progress by Workstream",
    timelineWidths,
    ["Workstream", "Status", "Owner"],
    [
      ["[Workstream one]", "[On track]", "[Owner]"],
      ["[Workstream two]", "[At risk]", "[Owner]"],
      ["[Workstream three]", "[On track]", "[Owner]"],
    ],
  ),
  bulletSlide("Risks & Blockers", [
    "[First risk and its impact.]",
    "[Second risk.]",
    "[Mitigation plan or ask for help.]",
  ]),
  bulletSlide("Next Steps", [
    "[First next step, with owner and date.]",
    "[Second next step, with owner and date.]",
    "[Third next step, with owner and date.]",
  ]),
  closingSlide("Questions?", "[Contact / follow-up details]"),
]);

/**
 * Agenda times are part of the bullet text and count from the start of the session: the exercise
 * at 00:45 begins 30 minutes after the first topic at 00:15. Nothing sorts or checks them, so a
 * moved item needs its time edited by hand. The deck contains one section, and its "Section 1" is
 * typed into the title; a further section would repeat the statistics and takeaways slides with
 * the next number.
 */
export const training = builtDeck({ title: "Training Workshop Presentation" }, [
  coverSlide(
    "TRAINING",
    "[Workshop / Course Title]",
    "[One-line description of what attendees will learn]",
    "[Facilitator Name]  •  [Date]",
  ),
  bulletSlide("Learning Objectives", [
    "[What attendees will understand.]",
    "[What they will be able to do.]",
    "[Where they will apply it.]",
  ]),
  bulletSlide("Agenda", [
    "[00:00 — Introduction]",
    "[00:15 — Topic one]",
    "[00:45 — Hands-on exercise]",
    "[01:15 — Q&A and wrap-up]",
  ]),
  statsSlide("Section 1: [Topic Name]", [
    ["01", "[Key concept one]"],
    ["02", "[Key concept two]"],
    ["03", "[Key concept three]"],
  ]),
  bulletSlide("Key Takeaways", [
    "[The main takeaway of this section.]",
    "[Second takeaway.]",
    "[Third takeaway.]",
  ]),
  closingSlide("Thank You", "Questions?  •  [Contact / resources link]"),
]);

/**
 * Figures open the deck and the later slides are bullets with two entries each, which leaves room
 * for the speaker. The question round has no slide of its own: it is the second line of the
 * closing slide, so removing that slide removes the prompt for questions as well.
 */
export const allHands = builtDeck(
  {
    title: "All-Hands",
    category: "People",
    description: "Company all-hands: updates, wins, hiring, and Q&A.",
  },
  [
    coverSlide(
      "ALL-HANDS",
      "[Company Name] — [Month] [Year]",
      "[One-line theme for the month]",
      "[CEO / Host]  •  [Date]",
    ),
    statsSlide("Company Pulse", [
      ["[X]", "[Team size]"],
      ["[X%]", "[Revenue growth]"],
      ["[X]", "[Customers]"],
    ]),
    bulletSlide("Business Update", [
      "[Progress against the company's goals.]",
      "[The most important change this month.]",
    ]),
    bulletSlide("Wins & Shoutouts", [
      "[A team win and why it matters.]",
      "[A person who went above and beyond.]",
    ]),
    bulletSlide("Hiring", ["[New colleagues to welcome.]", "[Open roles that need referrals.]"]),
    bulletSlide("What's Ahead", ["[The top priority for next month.]", "[Dates to remember.]"]),
    closingSlide("Thank You", "[Q&A — ask anything]"),
  ],
);

/**
 * This deck addresses the new colleague directly, so the cover's third string holds the start date
 * or role instead of a summary, and the fourth names the manager and the buddy instead of a
 * presenter and date. It is made of bullet slides alone between cover and closing, so no figures
 * or column widths need care when it is changed.
 */
export const onboarding = builtDeck(
  {
    title: "Onboarding Deck",
    category: "People",
    description: "New-hire onboarding: mission, org, and how to get started.",
  },
  [
    coverSlide(
      "WELCOME",
      "Welcome to [Company Name]",
      "[Your start date / role]",
      "[Manager]  •  [Buddy]",
    ),
    bulletSlide("Our Mission", [
      "[Why the company exists.]",
      "[The values that guide its decisions.]",
    ]),
    bulletSlide("The Team", [
      "[How the company is organized.]",
      "[The people you will work with most.]",
    ]),
    bulletSlide("Your First 30 Days", [
      "[What to set up and learn in week one.]",
      "[What to have delivered by day 30.]",
    ]),
    bulletSlide("How We Work", [
      "[Tools, meetings and working hours.]",
      "[Where to find answers and whom to ask.]",
    ]),
    closingSlide("Welcome Aboard!", "[Manager name]  •  [Email]"),
  ],
);

/**
 * The two tables use different widths on purpose of content: equal thirds of 3,600,000 give
 * responsibilities as much room as names, while the timeline gives its first column 4,200,000 and
 * its last 3,420,000. The scope bullets keep "In scope:" and "Out of scope:" outside the brackets,
 * so these words remain when the placeholders are filled in.
 */
export const projectKickoff = builtDeck(
  {
    title: "Project Kickoff",
    category: "Project Management",
    description: "Kickoff deck: objectives, scope, roles, timeline, and risks.",
  },
  [
    coverSlide("KICKOFF", "[Project Name]", "[One-line project goal]", "[PM]  •  [Date]"),
    bulletSlide("Objectives", [
      "[The main objective and how it is measured.]",
      "[Second objective.]",
    ]),
    bulletSlide("Scope", ["In scope: [what we'll deliver].", "Out of scope: [what we won't]."]),
    tableSlide(
      "Roles & Responsibilities",
      equalThirds,
      ["Role", "Owner", "Responsibility"],
      [
        ["Sponsor", "[Name]", "[Approves scope / budget]"],
        ["PM", "[Name]", "[Plans / coordinates]"],
        ["Team", "[Names]", "[Executes work]"],
      ],
    ),
    tableSlide(
      "Timeline",
      timelineWidths,
      ["Phase", "Dates", "Milestone"],
      [
        ["Kickoff", "[Date]", "[Charter approved]"],
        ["Execution", "[Dates]", "[Key milestone]"],
        ["Close", "[Date]", "[Launch / handoff]"],
      ],
    ),
    bulletSlide("Risks & Decisions", [
      "[The biggest risk and its mitigation.]",
      "[A decision that is needed, and by when.]",
    ]),
    closingSlide("Let's Build", "[PM contact]"),
  ],
);

/**
 * The slides run from what went well, through problems and lessons, to the actions that follow
 * from them. Each action row needs all three cells, action, owner and due date, to match the
 * headings and the three equal widths. More actions can be added as further rows without touching
 * the widths. The cover puts project and date together in its title, which leaves its last string
 * for the facilitator alone.
 */
export const retrospective = builtDeck(
  {
    title: "Retrospective",
    category: "Project Management",
    description: "Sprint/project retro: what went well, what didn't, actions.",
  },
  [
    coverSlide("RETROSPECTIVE", "[Project / Sprint] — [Date]", "[One-line theme]", "[Facilitator]"),
    bulletSlide("What Went Well", [
      "[A result to be proud of.]",
      "[A practice to keep.]",
      "[A moment of good teamwork.]",
    ]),
    bulletSlide("What Didn't Go Well", ["[What slowed us down.]", "[What surprised us.]"]),
    bulletSlide("What We Learned", ["[The main lesson.]", "[What we would do differently.]"]),
    tableSlide(
      "Action Items",
      equalThirds,
      ["Action", "Owner", "Due"],
      [
        ["[Action one]", "[Owner]", "[Date]"],
        ["[Action two]", "[Owner]", "[Date]"],
      ],
    ),
    closingSlide("Thank You", "Keep improving 🚀"),
  ],
);
