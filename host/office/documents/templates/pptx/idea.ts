/*
 * Produces a deck that argues for an idea, with a dark slide at each end and light content slides
 * between them. The content slide draws a small label and a title, then takes one ready array of
 * elements, which comes from a statement panel, a row of numbered cards or a row of figures. Cards
 * and figures share one row definition, so their columns begin at the same left edge. The
 * generators work on records whose key is the heading and whose value is the text below it.
 */
import type { SlideElement } from "#bridge/shared/office/presentation-tree.ts";
import {
  cardFrame,
  contentFrame,
  frameAt,
  sideMargin,
  slideRect,
} from "../../model/pptx-elements.ts";
import { circle, designedDeck, designedSlide, numberBadge, textAt } from "./building-blocks.ts";

const [pine, sage, eucalyptus, slate] = ["2A3A36", "84B59F", "69A297", "50808E"];
const [mist, paper, card, white] = ["C9D9D2", "F0F5F3", "E5EFEC", "FFFFFF"];
const serif = { font: "Georgia", bold: true };

/**
 * The text column is 7,600,000 wide and the circles take the right side. They overlap: the large
 * one spans y 1,750,000 to 4,500,000, the small one starts at 3,750,000 and, being listed later,
 * lies in front. The arguments run from top to bottom as they appear on the slide.
 */
function darkSlide(eyebrow: string, title: string, subtitle: string, byline: string) {
  const line = (y: number, height: number) => frameAt(sideMargin, y, 7_600_000, height);
  return designedSlide(
    pine,
    circle(8_750_000, 1_750_000, 2_750_000, sage),
    circle(8_400_000, 3_750_000, 1_150_000, mist),
    textAt(line(1_900_000, 400_000), eyebrow, { size: 13, bold: true, color: mist }),
    textAt(line(2_300_000, 1_300_000), title, { ...serif, size: 42, color: white }),
    textAt(line(3_650_000, 800_000), subtitle, { size: 18, color: mist }, "top"),
    textAt(line(5_900_000, 400_000), byline, { size: 12, color: mist }),
  );
}

/**
 * The title frame ends at y = 1,500,000, and the generators below place their first element at
 * 1,750,000 or lower. The background is the last parameter so that it can be left out; of the
 * slides here, only the figures slide passes another colour than white.
 */
function contentSlide(eyebrow: string, title: string, content: SlideElement[], background = white) {
  return designedSlide(
    background,
    textAt(contentFrame(480_000, 320_000), eyebrow, { size: 12, bold: true, color: slate }),
    textAt(contentFrame(780_000, 720_000), title, { ...serif, size: 30, color: pine }),
    content,
  );
}

/** A statement on a dark panel, and three points beside it. */
function statementWithPoints(statement: string, points: Record<string, string>): SlideElement[] {
  // Each bar is 1,000,000 high, exactly the heading's 400,000 plus the text's 600,000, so a change
  // to one of these needs the others adjusted. With a step of 1,400,000 the third point starts at
  // 4,750,000 and ends at 5,750,000, still above the panel's lower edge at 6,000,000.
  const rows = Object.entries(points).flatMap(([heading, text], index) => {
    const y = 1_950_000 + index * 1_400_000;
    return [
      slideRect(frameAt(5_900_000, y, 45_000, 1_000_000), eucalyptus),
      textAt(frameAt(6_050_000, y, 5_450_000, 400_000), heading, {
        size: 18,
        bold: true,
        color: pine,
      }),
      textAt(
        frameAt(6_050_000, y + 400_000, 5_450_000, 600_000),
        text,
        { size: 15, color: pine },
        "top",
      ),
    ];
  });
  // The panel is listed before the statement, which would otherwise be hidden behind it. The
  // statement's frame keeps 250,000 from the panel's top and bottom: 2,000,000 to 5,750,000 within
  // 1,750,000 to 6,000,000.
  return [
    slideRect(frameAt(sideMargin + 91_440, 1_750_000, 4_600_000, 4_250_000), pine),
    textAt(frameAt(1_100_000, 2_000_000, 3_950_000, 3_750_000), statement, {
      font: "Georgia",
      italic: true,
      size: 22,
      color: white,
    }),
    ...rows,
  ];
}

/**
 * Only the vertical placement varies, so rows made here keep the same left edge and total width.
 */
const cardRow = (y: number, height: number) => frameAt(sideMargin + 91_440, y, 10_637_520, height);

/**
 * Badges count in the order of Object.entries. An integer-like heading such as "1" would move
 * ahead of the word headings and take the first number, wherever it was written.
 */
function numberedCards(steps: Record<string, string>, fill: string): SlideElement[] {
  return Object.entries(steps).flatMap(([heading, text], index, all) => {
    // The width follows from the number of steps, but the vertical positions inside a card are
    // fixed for a row from 1,850,000 to 5,550,000. The text ends at 5,350,000, which leaves
    // 200,000 at the bottom, so moving the row means moving the badge and both texts too.
    const frame = cardFrame(cardRow(1_850_000, 3_700_000), index, all.length, 300_000);
    // An inset of 200,000 on the left and the right, hence 400,000 off the width.
    const [x, width] = [frame.x + 200_000, frame.width - 400_000];
    return [
      slideRect(frame, fill),
      ...numberBadge(x + 91_440, 2_200_000, index, slate),
      textAt(frameAt(x, 3_000_000, width, 500_000), heading, { size: 20, bold: true, color: pine }),
      textAt(frameAt(x, 3_550_000, width, 1_800_000), text, { size: 15, color: pine }, "top"),
    ];
  });
}

function figures(values: Record<string, string>): SlideElement[] {
  return Object.entries(values).flatMap(([value, label], index, all) => {
    // Only x and width are taken from the frame, so the row's zero top and height have no effect.
    // The vertical positions are set below: rule at 2,500,000, value at 2,700,000, label at
    // 3,750,000.
    const { x, width } = cardFrame(cardRow(0, 0), index, all.length, 400_000);
    return [
      slideRect(frameAt(x, 2_500_000, width, 45_000), sage),
      textAt(frameAt(x - 91_440, 2_700_000, width, 1_000_000), value, {
        ...serif,
        size: 36,
        color: pine,
      }),
      textAt(
        frameAt(x - 91_440, 3_750_000, width, 900_000),
        label,
        { size: 16, color: pine },
        "top",
      ),
    ];
  });
}

/**
 * Every colour constant except white is given a role here. Both card slides pass the mapped card
 * colour as their fill.
 */
export const idea = designedDeck(
  {
    title: "Idea Presentation",
    description: "Present an idea: the problem, the concept, its impact, and the next steps.",
  },
  {
    [pine]: "primary",
    [sage]: "secondary",
    [eucalyptus]: "secondary",
    [slate]: "secondary",
    [mist]: "surface",
    [paper]: "surface",
    [card]: "surface",
  },
  [
    darkSlide(
      "AN IDEA WORTH TRYING",
      "[Idea Title]",
      "[The idea in one sentence]",
      "[Presenter Name]  •  [Date]",
    ),
    contentSlide(
      "THE PROBLEM",
      "[What is not working today]",
      statementWithPoints("[A quote or fact that makes the problem real]", {
        "Who it affects": "[The people who feel the problem most]",
        "What it costs": "[The time, money or trust that is lost]",
        "Why now": "[What has changed that makes it urgent]",
      }),
    ),
    contentSlide(
      "THE IDEA",
      "How it works",
      numberedCards(
        {
          "[Step one]": "[What happens first]",
          "[Step two]": "[What happens next]",
          "[Step three]": "[What the result is]",
        },
        card,
      ),
    ),
    contentSlide(
      "THE IMPACT",
      "What we expect to gain",
      figures({
        "[Figure 1]": "[First benefit]",
        "[Figure 2]": "[Second benefit]",
        "[Figure 3]": "[Third benefit]",
      }),
      paper,
    ),
    contentSlide(
      "NEXT STEPS",
      "From idea to result",
      numberedCards(
        {
          Validate: "[What to test first, and by when]",
          Pilot: "[Where to try it, and with whom]",
          Scale: "[How to roll it out]",
        },
        card,
      ),
    ),
    darkSlide(
      "THE ASK",
      "[The decision you need]",
      "[The people, time and budget it takes]",
      "[Presenter Name]  •  [Email]",
    ),
  ],
);
