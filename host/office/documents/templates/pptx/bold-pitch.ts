/*
 * Assembles a short pitch deck from three slide forms: a dark slide for the start and the end, a
 * split slide for an argument, and a row of cards. Each form takes only text, plus a headline size
 * for the cards, and computes the frames itself. The colours declared at the top serve both as
 * fills and as keys of the deck's colour map, so a changed hex value reaches both places.
 */
import type { SlideElement } from "#bridge/shared/office/presentation-tree.ts";
import {
  cardFrame,
  centered,
  contentFrame,
  frameAt,
  sideMargin,
  slideCard,
  slideParagraph,
  slideRect,
  wideSlide,
} from "../../model/pptx-elements.ts";
import { designedDeck, designedSlide, numberBadge, textAt } from "./building-blocks.ts";

const [coral, navy, indigo, gold] = ["F96167", "233066", "2F3C7E", "F9E795"];
const [cream, lavender, periwinkle, white] = ["FFF7F0", "CBD3F0", "9AA6D6", "FFFFFF"];
/**
 * Spread into a text style, this replaces the Calibri that textAt would otherwise supply.
 */
const display = { font: "Arial", bold: true };

/**
 * The three texts share one left edge and width through the local helper, clear of the gold stripe
 * that covers the first 400,000. The subtitle is anchored to the top so that a single line stays
 * close under the title instead of floating in the middle of its 800,000-high frame.
 */
function darkSlide(title: string, subtitle: string, byline: string) {
  const line = (y: number, height: number) => frameAt(1_200_000, y, 10_000_000, height);
  return designedSlide(
    navy,
    slideRect(frameAt(0, 0, 400_000, wideSlide.height), gold),
    textAt(line(2_100_000, 1_300_000), title, { ...display, size: 52, color: white }),
    textAt(line(3_450_000, 800_000), subtitle, { size: 22, color: lavender }, "top"),
    textAt(line(5_900_000, 400_000), byline, { size: 13, color: periwinkle }),
  );
}

/** The title on a panel at the left, three numbered points at the right. */
function argumentSlide(title: string, claim: string, points: string[]) {
  // Points start at y = 1,750,000, 3,130,000 and 4,510,000. The text frame begins 200,000 above
  // its badge and is 994,360 high, which is the badge's 594,360 plus 200,000 on both sides, so
  // both have their centre at y + 297,180. Changing the badge size or either number alone breaks
  // that alignment.
  const rows = points.flatMap((point, index) => {
    const y = 1_750_000 + index * 1_380_000;
    return [
      ...numberBadge(5_200_000, y, index, indigo),
      textAt(frameAt(6_000_000, y - 200_000, 5_500_000, 994_360), point, { size: 20, color: navy }),
    ];
  });
  // The coral panel has to precede its texts, which lie on top of it. The rows can stay a nested
  // array because designedSlide flattens one level.
  return designedSlide(
    cream,
    slideRect(frameAt(0, 0, 4_500_000, wideSlide.height), coral),
    textAt(frameAt(500_000, 2_300_000, 3_600_000, 900_000), title, {
      ...display,
      size: 34,
      color: white,
    }),
    textAt(
      frameAt(500_000, 3_250_000, 3_600_000, 1_600_000),
      claim,
      { size: 18, color: cream },
      "top",
    ),
    rows,
  );
}

/**
 * The size applies to the card headlines only; the slide title stays at 34. Callers lower it as
 * headlines get longer: 36 for "[TAM]", 22 for "[Second member]".
 */
function cardsSlide(title: string, size: number, cards: Record<string, string>) {
  const row = frameAt(sideMargin + 91_440, 2_000_000, 10_637_520, 3_200_000);
  const content = Object.entries(cards).flatMap(
    ([headline, caption], index, all): SlideElement[] => {
      // The frame is computed from the number of entries, so adding a card needs no new
      // coordinates here.
      const frame = cardFrame(row, index, all.length, 350_000);
      // The indigo strip reuses the card's frame with a height of 70,000, so it covers the top
      // edge at full width. It comes after the card in order to lie over it.
      return [
        slideCard(frame, cream, [
          slideParagraph(headline, { ...display, size, color: coral }, centered),
          slideParagraph(
            caption,
            { font: "Calibri", size: 16, color: navy },
            { ...centered, spaceBefore: 12 },
          ),
        ]),
        slideRect({ ...frame, height: 70_000 }, indigo),
      ];
    },
  );
  return designedSlide(
    white,
    textAt(contentFrame(650_000, 800_000), title, { ...display, size: 34, color: navy }),
    content,
  );
}

/**
 * White is used on the slides but has no role in this map.
 */
export const boldPitch = designedDeck(
  {
    title: "Startup Pitch",
    category: "Investor",
    description: "Bold, short pitch: problem, solution, market, traction, team, and ask.",
  },
  {
    [coral]: "primary",
    [navy]: "primary",
    [indigo]: "secondary",
    [gold]: "secondary",
    [cream]: "surface",
    [lavender]: "surface",
    [periwinkle]: "surface",
  },
  [
    darkSlide("[Company Name]", "[One-line value proposition]", "[Founder Name]  •  [Date]"),
    argumentSlide("Problem", "[The problem in one sentence]", [
      "[Who has the problem]",
      "[What it costs them]",
      "[Why today's options fail]",
    ]),
    argumentSlide("Solution", "[The product in one sentence]", [
      "[What it does]",
      "[Why it is better]",
      "[Why it is hard to copy]",
    ]),
    cardsSlide("Market", 36, {
      "[TAM]": "Total market",
      "[SAM]": "Serviceable market",
      "[SOM]": "Obtainable market",
    }),
    cardsSlide("Traction", 32, {
      "[Revenue]": "Annual revenue",
      "[Customers]": "Paying customers",
      "[Growth]": "Monthly growth",
    }),
    cardsSlide("Team", 22, {
      "[Founder Name]": "[Founder role]",
      "[Second member]": "[Second role]",
      "[Third member]": "[Third role]",
    }),
    darkSlide(
      "Raising [Amount]",
      "[What the round pays for and what it achieves]",
      "[Founder Name]  •  [Email]",
    ),
  ],
);
