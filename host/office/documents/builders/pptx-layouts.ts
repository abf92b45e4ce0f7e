// One function for each layout of the presentation builder.
import type { SlideElement, TextParagraph } from "#bridge/shared/office/presentation-tree.ts";
import { bodyTextColor, type OfficeColorScheme } from "../model/color-schemes.ts";
import {
  bulletFormat,
  cardFrame,
  centered,
  centeredSlideText,
  contentFrame,
  contentWidth,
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
  listOf,
  longestRow,
  type LooseRecord,
  recordOf,
  textOf,
  textsOf,
  widthsOf,
} from "./loose-input.ts";

interface SlideSpec extends LooseRecord {
  title: string;
  subtitle: string;
}

export type SlideLayout = (spec: SlideSpec, scheme: OfficeColorScheme) => SlideElement[];

const accentStrip = ({ secondary }: OfficeColorScheme) => slideTopBar(80_000, secondary);

// Every text is the user's own: whatever a slide lacks stays away.

const eyebrowOf = ({ eyebrow, category }: SlideSpec) => textOf(eyebrow ?? category).toUpperCase();

function slideHeader(spec: SlideSpec, scheme: OfficeColorScheme): SlideElement[] {
  const eyebrow = eyebrowOf(spec);
  const eyebrowStyle = { bold: true, size: 11, color: scheme.secondary };
  return [
    accentStrip(scheme),
    ...(eyebrow ? [slideText(contentFrame(380_000, 280_000), eyebrow, eyebrowStyle)] : []),
    slideText(contentFrame(660_000, 600_000), spec.title, {
      bold: true,
      size: 26,
      color: scheme.primary,
    }),
    slideRect(contentFrame(1_300_000, 18_000), scheme.border),
  ];
}

export const coverLayout: SlideLayout = (spec, scheme) => {
  const eyebrow = eyebrowOf(spec);
  const bottomLine = textOf(spec.meta ?? spec.author ?? spec.date);
  const pill = frameAt(sideMargin, 1_500_000, 2_400_000, 380_000);
  return [
    slideBackdrop(scheme.primary),
    ...(eyebrow
      ? [
          slideRect(pill, scheme.secondary),
          centeredSlideText(pill, eyebrow, { bold: true, size: 11, color: "FFFFFF" }),
        ]
      : []),
    slideText(contentFrame(2_150_000, 1_600_000), spec.title, {
      bold: true,
      size: 38,
      color: scheme.primaryText,
    }),
    ...(spec.subtitle
      ? [slideText(contentFrame(3_850_000, 600_000), spec.subtitle, { size: 17, color: "94A3B8" })]
      : []),
    ...(bottomLine
      ? [slideText(contentFrame(6_008_000, 350_000), bottomLine, { size: 11.5, color: "64748B" })]
      : []),
  ];
};

export const statsLayout: SlideLayout = (spec, scheme) => {
  const stats = listOf(spec.stats ?? spec.items).map(recordOf);
  const cards = stats.map(({ value, label }, index) =>
    slideCard(
      cardFrame(contentFrame(1_650_000, 2_800_000), index, stats.length, 350_000),
      scheme.surface,
      [
        slideParagraph(textOf(value), { bold: true, size: 40, color: scheme.primary }, centered),
        slideParagraph(
          textOf(label).toUpperCase(),
          { bold: true, size: 11.5, color: scheme.muted },
          { ...centered, spaceBefore: 12 },
        ),
      ],
      { color: scheme.border, width: 15_000 },
    ),
  );
  return [...slideHeader(spec, scheme), ...cards];
};

export const tableLayout: SlideLayout = (spec, scheme) => {
  const [firstRow, ...otherRows] = listOf(spec.data);
  const rows = [spec.headers ?? firstRow, ...listOf(spec.rows ?? otherRows)].map(textsOf);
  const count = longestRow(rows);
  const widths =
    widthsOf(spec.columnWidths, count) ??
    Array<number>(count).fill(Math.floor(contentWidth / count));
  return [...slideHeader(spec, scheme), slideTable(1_550_000, widths, rows, scheme.primary)];
};

export const splitLayout: SlideLayout = (spec, scheme) => {
  const items = listOf(spec.items);
  const half = Math.ceil(items.length / 2);
  const left = spec.left ?? { items: items.slice(0, half) };
  const right = spec.right ?? { items: items.slice(half) };
  const panels = [left, right].flatMap((panel, index) => {
    const {
      title,
      text,
      items: points,
    } = typeof panel === "string" ? recordOf({ text: panel }) : recordOf(panel);
    const bodyStyle = { size: 14, color: bodyTextColor };
    const paragraphs = [
      ...(title
        ? [
            slideParagraph(
              textOf(title),
              { bold: true, size: 18, color: scheme.primary },
              { spaceAfter: 12 },
            ),
          ]
        : []),
      ...(text ? [slideParagraph(textOf(text), bodyStyle, { spaceAfter: 12 })] : []),
      ...textsOf(points).map((item) => slideParagraph(item, bodyStyle, bulletFormat(10))),
    ];
    const frame = cardFrame(contentFrame(1_500_000, 4_758_000), index, 2, sideMargin);
    const inner = frameAt(frame.x + 250_000, 1_750_000, 4_567_300, 4_258_000);
    return [slideRect(frame, scheme.surface), slideTextBox(inner, paragraphs)];
  });
  return [...slideHeader(spec, scheme), ...panels];
};

export const quoteLayout: SlideLayout = (spec, scheme) => {
  const quotation = `“${textOf(spec.quote) || spec.title}”`;
  const attribution = textOf(spec.author) || spec.subtitle;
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
    slideTextBox(frameAt(1_028_700, 2_229_000, 10_134_600, 2_200_000), paragraphs, "center"),
  ];
};

export const sectionLayout: SlideLayout = ({ index, title, subtitle }, scheme) => [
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
    ? [slideText(contentFrame(4_200_000, 600_000), subtitle, { size: 16, color: scheme.muted })]
    : []),
];

export const closingLayout: SlideLayout = ({ title, subtitle, contact }, scheme) => [
  slideBackdrop(scheme.primary),
  centeredSlideText(contentFrame(2_829_000, 800_000), title || "Thank You", {
    bold: true,
    size: 38,
    color: scheme.primaryText,
  }),
  centeredSlideText(contentFrame(3_679_000, 500_000), subtitle || textOf(contact), {
    size: 17,
    color: "D6E0EA",
  }),
];

export const bulletsLayout: SlideLayout = (spec, scheme) => {
  const given = [
    ...[spec.items, spec.bullets, spec.paragraphs].flatMap(textsOf),
    ...[spec.content, spec.text].filter(isFilledText),
  ];
  const texts = given.length > 0 ? given : [spec.subtitle].filter(Boolean);
  return [
    ...slideHeader(spec, scheme),
    slideTextBox(
      contentFrame(1_550_000, 4_758_000),
      texts.map((text) => bulletParagraph(text, scheme)),
    ),
  ];
};

/** The colon of an address or of a time of day ends no label. */
const labelled = /^([^:]+):(?!\/\/|(?<=\d:)\d)\s*(\S.*)$/s;

function bulletParagraph(marked: string, { primary }: OfficeColorScheme): TextParagraph {
  const text = marked.replaceAll("**", "");
  const [, label, rest = ""] = labelled.exec(text) ?? [];
  const children = label
    ? [
        slideRun(`${label}: `, { bold: true, size: 15.5, color: primary }),
        slideRun(rest, { size: 14.5, color: bodyTextColor }),
      ]
    : [slideRun(text, { size: 15, color: bodyTextColor })];
  return { properties: { ...bulletFormat(14), spaceBefore: 6 }, children };
}
