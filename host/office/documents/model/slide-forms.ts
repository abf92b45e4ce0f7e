// Whole slides in the template palette.
import type { Slide, SlideElement } from "#bridge/shared/office/presentation-tree.ts";
import { templatePalette } from "./color-schemes.ts";
import {
  bulletFormat,
  cardFrame,
  centered,
  centeredSlideText,
  contentFrame,
  sideMargin,
  slideBackdrop,
  slideCard,
  slideParagraph,
  slideTable,
  slideText,
  slideTextBox,
  slideTopBar,
} from "./pptx-elements.ts";

const { primary, primaryText, secondary, surface, muted } = templatePalette;
/**
 * This colour is not in the template palette, so recolouring changes it only if the colour map
 * lists it as well.
 */
const lightSubtitle = { size: 16, color: "D6E0EA" };

/**
 * The title box ends at 500_000 + 700_000 = 1_200_000, so content has to start below that. The bar
 * comes first in the children, and later shapes are drawn over earlier ones.
 */
function titledSlide(title: string, ...content: SlideElement[]): Slide {
  const titleBox = slideText(contentFrame(500_000, 700_000), title, {
    bold: true,
    size: 28,
    color: primary,
  });
  return { children: [slideTopBar(130_000, primary), titleBox, ...content] };
}

export function bulletSlide(title: string, items: string[]): Slide {
  const bullets = items.map((item) =>
    slideParagraph(item, { size: 16, color: "2B2B2B" }, bulletFormat(12)),
  );
  return titledSlide(title, slideTextBox(contentFrame(1_500_000, 4_858_000), bullets));
}

/**
 * The headers are put in front of the rows because slideTable takes the first row as the header
 * and fills it with the given colour. The table's frame spans the content width whatever the
 * columns add up to.
 */
export function tableSlide(
  title: string,
  columnWidths: number[],
  headers: string[],
  rows: string[][],
): Slide {
  return titledSlide(title, slideTable(1_600_000, columnWidths, [headers, ...rows], primary));
}

export function statsSlide(title: string, statistics: [value: string, label: string][]): Slide {
  const row = contentFrame(2_000_000, 1_900_000);
  // The gap between cards equals the side margin. Three cards are (10_820_400 - 2 * 685_800) / 3 =
  // 3_149_600 wide, and the second starts at 685_800 + 3_835_400 = 4_521_200. With no statistics
  // the callback does not run, so nothing is divided by zero.
  const cards = statistics.map(([value, label], index) =>
    slideCard(cardFrame(row, index, statistics.length, sideMargin), surface, [
      slideParagraph(value, { bold: true, size: 32, color: primary }, centered),
      slideParagraph(label, { size: 12, color: muted }, centered),
    ]),
  );
  return titledSlide(title, ...cards);
}

/**
 * The backdrop must stay first, or it would cover the texts.
 */
export function sectionSlide(number: string, title: string, subtitle: string): Slide {
  return {
    children: [
      slideBackdrop(surface),
      slideText(contentFrame(1_600_000, 1_200_000), number, {
        bold: true,
        size: 48,
        color: secondary,
      }),
      slideText(contentFrame(3_000_000, 1_000_000), title, {
        bold: true,
        size: 32,
        color: primary,
      }),
      slideText(contentFrame(4_100_000, 600_000), subtitle, { size: 16, color: muted }),
    ],
  };
}

/**
 * The boxes are stacked by hand: the eyebrow ends at 2_529_000 + 400_000 = 2_929_000, where the
 * title starts, and the subtitle follows 100_000 below the title's end. Moving or resizing one
 * means shifting those below it.
 */
export function coverSlide(
  eyebrow: string,
  title: string,
  subtitle: string,
  footer: string,
): Slide {
  return {
    children: [
      slideBackdrop(primary),
      slideText(contentFrame(2_529_000, 400_000), eyebrow, {
        bold: true,
        size: 14,
        color: lightSubtitle.color,
      }),
      slideText(contentFrame(2_929_000, 900_000), title, {
        bold: true,
        size: 40,
        color: primaryText,
      }),
      slideText(contentFrame(3_929_000, 500_000), subtitle, lightSubtitle),
      slideText(contentFrame(5_958_000, 300_000), footer, { size: 12, color: lightSubtitle.color }),
    ],
  };
}

/**
 * Each text is centred both across and down its box. The title's box ends at 3_729_000, exactly
 * where the subtitle's begins.
 */
export function closingSlide(title: string, subtitle: string): Slide {
  return {
    children: [
      slideBackdrop(primary),
      centeredSlideText(contentFrame(2_929_000, 800_000), title, {
        bold: true,
        size: 36,
        color: primaryText,
      }),
      centeredSlideText(contentFrame(3_729_000, 500_000), subtitle, lightSubtitle),
    ],
  };
}
