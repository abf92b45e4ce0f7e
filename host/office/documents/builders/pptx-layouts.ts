// One function for each layout of the presentation builder.
import type {
  Slide,
  SlideElement,
  TextParagraph,
} from "#bridge/shared/office/presentation-tree.ts";
import { isRecord } from "#bridge/shared/json.ts";
import { bodyTextColor, type OfficeColorScheme } from "../model/color-schemes.ts";
import {
  bulletFormat,
  cardFrame,
  centered,
  centeredSlideText,
  contentFrame,
  contentWidth,
  fits,
  fittingSize,
  frameAt,
  sideMargin,
  slideBackdrop,
  slideCard,
  slideParagraph,
  slideRect,
  slideRun,
  slideTable,
  slideText,
  slideTextBox,
  slideTopBar,
} from "../model/pptx-elements.ts";
import {
  isFilledText,
  itemText,
  listOf,
  longestRow,
  type LooseRecord,
  textOf,
  widthsOf,
} from "./loose-input.ts";
import { tableRowsOf } from "./table-rows.ts";

/**
 * Title and subtitle are strings, though they may be empty, which the layouts test for. Every
 * other field is unknown and has to pass through helpers such as textOf or listOf.
 */
interface SlideSpec extends LooseRecord {
  title: string;
  subtitle: string;
}

export type SlideLayout = (spec: SlideSpec, scheme: OfficeColorScheme) => SlideElement[];

const accentStrip = ({ secondary }: OfficeColorScheme) => slideTopBar(80_000, secondary);

// Every text is the user's own: whatever a slide lacks stays away.

/** All running text that a slide may name. */
const bodyTexts = ({ items, bullets, paragraphs, content, text }: LooseRecord): string[] => [
  ...[items, bullets, paragraphs, content].flatMap(listOf).map(itemText),
  ...[content, text].filter(isFilledText),
];

/** The left or right half of a slide, which may be just a text or its points. */
function panelOf(panel: unknown): LooseRecord {
  // Brings the three forms to one: a record stays, a list becomes items, and anything else becomes
  // a text.
  if (isRecord(panel)) return panel;
  return Array.isArray(panel) ? { items: panel } : { text: textOf(panel) };
}

/** What a slide says, whatever its layout: lines below a title, or a table. */
export function outlineOf(spec: LooseRecord): { lines: string[]; rows: string[][] } {
  // The lines run from subtitle, quote, author and stats to the slide's own texts and then the
  // panels, left before right. A panel's title is taken out first and leads its texts.
  const panels = [spec.left, spec.right].filter(Boolean).flatMap((panel) => {
    const { title, ...body } = panelOf(panel);
    return [textOf(title), ...bodyTexts(body)];
  });
  // A record such as { value: "42%", label: "Growth" } becomes "42% Growth".
  const stats = listOf(spec.stats).map((one) =>
    isRecord(one) ? [one.value, one.label].map(textOf).join(" ") : textOf(one),
  );
  // An empty quote stays an empty string and is filtered out below, so no lone pair of quotation
  // marks is left. The dash of the author works the same way.
  const quote = textOf(spec.quote) && `“${textOf(spec.quote)}”`;
  const author = textOf(spec.author) && `— ${textOf(spec.author)}`;
  const lines = [textOf(spec.subtitle ?? spec.desc), quote, author, ...stats, ...bodyTexts(spec)];
  return {
    lines: [...lines, ...panels].filter(Boolean),
    rows: tableRowsOf(spec),
  };
}

const eyebrowOf = ({ eyebrow, category }: SlideSpec) => textOf(eyebrow ?? category).toUpperCase();

/**
 * slideHeader draws this rule and readHeaderColors finds a header by its place. If it moves,
 * slides that were drawn before are no longer recognized.
 */
const headerRule = contentFrame(1_300_000, 18_000);

function slideHeader(spec: SlideSpec, scheme: OfficeColorScheme): SlideElement[] {
  const eyebrow = eyebrowOf(spec);
  const eyebrowStyle = { bold: true, size: 14, color: scheme.secondary };
  const oneLine = contentFrame(660_000, 600_000);
  // A title that fits on one line at size 26 starts at 660,000 and leaves the room from 340,000 to
  // 660,000 for the eyebrow. A longer one takes that room itself, up to 1,280,000, just above the
  // rule at 1,300,000. The eyebrow is then left out; the check below compares the frame objects
  // themselves, so oneLine must not be copied.
  const titleFrame = fits(spec.title, 26, oneLine) ? oneLine : contentFrame(340_000, 940_000);
  const titleSize = fittingSize([spec.title], titleFrame, [26, 22, 18]);
  // readHeaderColors relies on this order: the strip is the first shape, and the title stands
  // directly before the rule.
  return [
    accentStrip(scheme),
    ...(eyebrow && titleFrame === oneLine
      ? [slideText(contentFrame(340_000, 320_000), eyebrow, eyebrowStyle)]
      : []),
    slideText(titleFrame, spec.title, { bold: true, size: titleSize, color: scheme.primary }),
    slideRect(headerRule, scheme.border),
  ];
}

/** Those in which a slide with such a header was drawn. Undefined for any other slide. */
export function readHeaderColors({ children }: Slide): Partial<OfficeColorScheme> | undefined {
  const shapes = children.flatMap((element) => ("shape" in element ? [element.shape] : []));
  // Other programs round the frames of the slides that they save.
  const place = shapes.findIndex(
    ({ y, height }) => Math.abs(y - headerRule.y) + Math.abs(height - headerRule.height) < 1000,
  );
  // If no rule was found, place is -1 and both title and rule are undefined, which ends in
  // undefined below. The same happens if the title or one of the three colours is missing.
  const [strip, title, rule] = [shapes[0], shapes[place - 1], shapes[place]];
  const secondary = strip?.fill?.color;
  const primary = title?.textBody?.paragraphs[0]?.children[0]?.fill?.color;
  const border = rule?.fill?.color;
  return primary && secondary && border ? { primary, secondary, border } : undefined;
}

/** Text on the primary colour of every scheme. */
const onDark = "D6E0EA";

/** What a slide of few words has beyond them. */
function linesBelow(y: number, texts: string[], color: string, alignment = {}): SlideElement[] {
  // The frame ends at 5,850,000 wherever it begins, which keeps the lines above the cover's bottom
  // line at 5,958,000. From 4,450,000 there are 1,400,000 left.
  const frame = contentFrame(y, 5_850_000 - y);
  const size = fittingSize(texts, frame, [20, 18, 16, 14]);
  const lines = texts.map((text) =>
    slideParagraph(text, { size, color }, { ...alignment, spaceAfter: 6 }),
  );
  return lines.length > 0 ? [slideTextBox(frame, lines)] : [];
}

export const coverLayout: SlideLayout = (spec, scheme) => {
  const eyebrow = eyebrowOf(spec);
  // Just one of the three is shown, the first that is neither null nor undefined.
  const bottomLine = textOf(spec.meta ?? spec.author ?? spec.date);
  // The pill grows with its text, by 130,000 for each character. Up to 18 characters (2,340,000)
  // the minimum width holds; 19 need 2,470,000.
  const pill = frameAt(
    sideMargin,
    1_500_000,
    Math.max(2_400_000, eyebrow.length * 130_000),
    380_000,
  );
  return [
    slideBackdrop(scheme.primary),
    ...(eyebrow
      ? [
          slideRect(pill, scheme.secondary),
          centeredSlideText(pill, eyebrow, { bold: true, size: 12, color: "FFFFFF" }),
        ]
      : []),
    slideText(contentFrame(2_150_000, 1_600_000), spec.title, {
      bold: true,
      size: 38,
      color: scheme.primaryText,
    }),
    ...(spec.subtitle
      ? [slideText(contentFrame(3_850_000, 600_000), spec.subtitle, { size: 20, color: onDark })]
      : []),
    ...linesBelow(4_450_000, bodyTexts(spec), onDark),
    ...(bottomLine
      ? [slideText(contentFrame(5_958_000, 400_000), bottomLine, { size: 14, color: onDark })]
      : []),
  ];
};

export const statsLayout: SlideLayout = (spec, scheme) => {
  const stats = listOf(spec.stats ?? spec.items).map((one) =>
    isRecord(one) ? one : { value: one },
  );
  // At most four cards stand in a row, and the rows are filled evenly: five stats give two rows
  // with three and two cards, not four and one. Two rows are (4,700,000 - 250,000) / 2 = 2,225,000
  // high each. Without stats, no frame is computed and the slide is just its header.
  const rowCount = Math.ceil(stats.length / 4);
  const inRow = Math.ceil(stats.length / rowCount);
  const rowHeight = rowCount > 1 ? (4_700_000 - (rowCount - 1) * 250_000) / rowCount : 2_800_000;
  // With three in a row, the fourth card (index 3) is in column 0 of the second row, at 1,650,000
  // + 2,225,000 + 250,000 = 4,125,000.
  const frames = stats.map((_, index) => {
    const y = 1_650_000 + Math.floor(index / inRow) * (rowHeight + 250_000);
    return cardFrame(
      contentFrame(Math.round(y), Math.round(rowHeight)),
      index % inRow,
      inRow,
      350_000,
    );
  });
  // One size for all, at which the longest figure stays whole.
  const values = stats.map(({ value }) => textOf(value));
  // The cards are equally large, so the first frame can stand for all. Undefined if even 20 is too
  // large for one figure; the cards then use 18.
  const size = [40, 36, 32, 28, 24, 20].find((each) =>
    values.every((value) => fits(value, each, frames[0]!)),
  );
  // The value is taken out under another name so that it does not come back among the others,
  // whose filled texts become further lines below the label, in the order of the record's fields.
  const cards = stats.map(({ value: _value, label, ...others }, index) =>
    slideCard(
      frames[index]!,
      scheme.surface,
      [
        slideParagraph(
          values[index]!,
          { bold: true, size: size ?? 18, color: scheme.primary },
          centered,
        ),
        slideParagraph(
          textOf(label).toUpperCase(),
          { bold: true, size: 14, color: scheme.muted },
          { ...centered, spaceBefore: 12 },
        ),
        ...Object.values(others)
          .filter(isFilledText)
          .map((text) =>
            slideParagraph(
              text,
              { size: 14, color: bodyTextColor },
              { ...centered, spaceBefore: 6 },
            ),
          ),
      ],
      { color: scheme.border, width: 15_000 },
    ),
  );
  return [...slideHeader(spec, scheme), ...cards];
};

export const tableLayout: SlideLayout = (spec, scheme) => {
  const rows = tableRowsOf(spec);
  const count = longestRow(rows);
  // Given widths count only if there is one positive number for each column of the longest row;
  // otherwise all columns are equal. longestRow is at least 1, so the division is never by zero,
  // and rounding down keeps the table within the content's width.
  const widths =
    widthsOf(spec.columnWidths, count) ??
    Array<number>(count).fill(Math.floor(contentWidth / count));
  return [...slideHeader(spec, scheme), slideTable(1_550_000, widths, rows, scheme.primary)];
};

/**
 * The room for text in a panel: 250,000 inside the card at the top and at the bottom (4,758,000 -
 * 2 × 250,000 = 4,258,000). The x of 0 is replaced for each panel.
 */
const panelText = frameAt(0, 1_750_000, 4_567_300, 4_258_000);

export const splitLayout: SlideLayout = (spec, scheme) => {
  const items = bodyTexts(spec);
  // The left half gets the odd item: five are split into three and two. The halves are used only
  // for a side that the slide does not name itself.
  const half = Math.ceil(items.length / 2);
  const left = spec.left ?? { items: items.slice(0, half) };
  const right = spec.right ?? { items: items.slice(half) };
  const panels = [left, right].flatMap((panel, index) => {
    const { title, ...body } = panelOf(panel);
    const [heading, points] = [textOf(title), listOf(body.items ?? body.bullets).map(itemText)];
    const texts = [body.text, body.content].filter(isFilledText);
    // Each panel gets its own size, so the two may differ. The heading counts towards the fit,
    // although it is drawn at 22 in any case.
    const size = fittingSize([heading, ...texts, ...points], panelText, [20, 18, 16, 14]);
    const bodyStyle = { size, color: bodyTextColor };
    const headingStyle = { bold: true, size: 22, color: scheme.primary };
    const paragraphs = [
      ...(heading ? [slideParagraph(heading, headingStyle, { spaceAfter: 12 })] : []),
      ...texts.map((text) => slideParagraph(text, bodyStyle, { spaceAfter: 12 })),
      ...points.map((item) => slideParagraph(item, bodyStyle, bulletFormat(10))),
    ];
    const frame = cardFrame(contentFrame(1_500_000, 4_758_000), index, 2, sideMargin);
    const inner = { ...panelText, x: frame.x + 250_000 };
    return [slideRect(frame, scheme.surface), slideTextBox(inner, paragraphs)];
  });
  return [...slideHeader(spec, scheme), ...panels];
};

export const quoteLayout: SlideLayout = (spec, scheme) => {
  // Without a quote, the title is the quotation, and the condition below then keeps it from
  // standing above as well.
  const quotation = `“${textOf(spec.quote) || spec.title}”`;
  // Either part may be missing: "Rosa" and "Head of Sales" become "Rosa, Head of Sales", and one
  // alone has no comma.
  const attribution = [textOf(spec.author), spec.subtitle].filter(Boolean).join(", ");
  const paragraphs = [
    slideParagraph(quotation, { italic: true, size: 26, color: scheme.primary }, centered),
  ];
  if (attribution) {
    const style = { bold: true, size: 16, color: scheme.secondary };
    paragraphs.push(slideParagraph(`— ${attribution}`, style, { ...centered, spaceBefore: 28 }));
  }
  return [
    slideBackdrop(scheme.surface),
    accentStrip(scheme),
    ...(spec.quote && spec.title
      ? [
          centeredSlideText(contentFrame(660_000, 600_000), spec.title, {
            bold: true,
            size: 20,
            color: scheme.primary,
          }),
        ]
      : []),
    slideTextBox(frameAt(1_028_700, 2_229_000, 10_134_600, 2_200_000), paragraphs, "center"),
  ];
};

/**
 * The fields with a place of their own are taken out, and the remaining texts go below the
 * subtitle.
 */
export const sectionLayout: SlideLayout = ({ index, title, subtitle, ...body }, scheme) => [
  slideBackdrop(scheme.surface),
  accentStrip(scheme),
  ...(textOf(index)
    ? [
        slideText(contentFrame(1_600_000, 1_200_000), textOf(index), {
          bold: true,
          size: 52,
          color: scheme.secondary,
        }),
      ]
    : []),
  slideText(contentFrame(3_000_000, 1_000_000), title, {
    bold: true,
    size: 34,
    color: scheme.primary,
  }),
  ...(subtitle
    ? [slideText(contentFrame(4_200_000, 600_000), subtitle, { size: 20, color: scheme.muted })]
    : []),
  ...linesBelow(4_800_000, bodyTexts(body), scheme.muted),
];

export const closingLayout: SlideLayout = ({ title, subtitle, contact, ...body }, scheme) => {
  const lines = [subtitle, ...bodyTexts(body), textOf(contact)].filter(Boolean);
  // The stock phrase appears only on a slide that has no words at all. With lines but no title,
  // the heading stays empty.
  const heading = title || (lines.length > 0 ? "" : "Thank You");
  return [
    slideBackdrop(scheme.primary),
    centeredSlideText(contentFrame(2_200_000, 900_000), heading, {
      bold: true,
      size: 38,
      color: scheme.primaryText,
    }),
    ...linesBelow(3_300_000, lines, onDark, centered),
  ];
};

export const bulletsLayout: SlideLayout = (spec, scheme) => {
  const texts = bodyTexts(spec);
  const frame = contentFrame(1_550_000, 4_758_000);
  // The subtitle is measured together with the points, since both share one frame and one size.
  const size = fittingSize([spec.subtitle, ...texts], frame, [24, 22, 20, 18, 16, 14]);
  const lead = { size, color: scheme.muted };
  return [
    ...slideHeader(spec, scheme),
    slideTextBox(frame, [
      ...(spec.subtitle ? [slideParagraph(spec.subtitle, lead, { spaceAfter: 14 })] : []),
      ...texts.map((text) => bulletParagraph(text, size, scheme)),
    ]),
  ];
};

/** The colon of an address or of a time of day ends no label. */
const labelled = /^([^:]+):(?!\/\/|(?<=\d:)\d)\s*(\S.*)$/s;

function bulletParagraph(
  text: string,
  size: number,
  { primary }: OfficeColorScheme,
): TextParagraph {
  // "Price: 500 €" gives the label "Price" and the rest "500 €". Only the first colon can end a
  // label, so "Start 10:30: lobby" has none, and neither has "Price:" with nothing after it. Such
  // texts become a single plain run.
  const [, label, rest = ""] = labelled.exec(text) ?? [];
  const children = label
    ? [
        slideRun(`${label}: `, { bold: true, size, color: primary }),
        slideRun(rest, { size, color: bodyTextColor }),
      ]
    : [slideRun(text, { size, color: bodyTextColor })];
  return { properties: { ...bulletFormat(14), spaceBefore: 6 }, children };
}
