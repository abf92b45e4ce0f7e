/*
 * Builds a six-slide deck as plain data when the module loads. Two slide forms carry it: a dark
 * one that opens and closes the deck, and a light one that puts a fixed heading above whatever
 * content it is given. Small generators turn heading-to-text records into positioned elements, and
 * their arrays go to the slide builder as they are, because it flattens them. Positions are
 * absolute, so frames that must line up share numbers such as the 1,554,480 top edge.
 */
import type { ColumnChart, SlideElement } from "#bridge/shared/office/presentation-tree.ts";
import {
  bulletFormat,
  centeredSlideText,
  frameAt,
  slideParagraph,
  slideRect,
  slideRun,
  slideTextBox,
  solid,
} from "../../model/pptx-elements.ts";
import { designedDeck, designedSlide, numberBadge, textAt } from "./building-blocks.ts";

/**
 * Colours are six hex digits without a leading #. These four are also the keys of the deck's
 * colour map below; the four on the next line are used directly and have no role there.
 */
const [charcoal, steel, paper, gridline] = ["36454F", "8C9BA5", "F2F2F2", "E5E5E5"];
const [white, ink, bodyGrey, captionGrey] = ["FFFFFF", "212121", "333333", "555555"];
const left = 548_640;

/**
 * The heading ends at y = 1,188,720 (457,200 + 731,520), and the content passed in here starts at
 * 1,508,760 or lower. Nothing is moved to make room, so new content has to keep below the heading
 * itself.
 */
function contentSlide(
  title: string,
  background: string,
  ...content: (SlideElement | SlideElement[])[]
) {
  const heading = textAt(frameAt(left, 457_200, 8_229_600, 731_520), title, {
    font: "Cambria",
    size: 32,
    bold: true,
    color: ink,
  });
  return designedSlide(background, heading, ...content);
}

/**
 * Name and details are two runs of one paragraph, so that only the name is bold. No separator is
 * added between them: callers end the name with two spaces to keep it off the "|" that follows.
 */
function darkSlide(title: string, subtitle: string, name: string, details: string) {
  const byline = { font: "Calibri", size: 13, color: paper };
  return designedSlide(
    charcoal,
    textAt(frameAt(731_520, 2_286_000, 10_698_480, 1_097_280), title, {
      font: "Cambria",
      size: 40,
      bold: true,
      color: white,
    }),
    textAt(frameAt(731_520, 3_337_560, 10_058_400, 548_640), subtitle, {
      size: 16,
      italic: true,
      color: paper,
    }),
    slideRect(frameAt(731_520, 4_160_520, 1_463_040, 36_576), steel),
    slideTextBox(
      frameAt(731_520, 4_343_400, 9_601_200, 457_200),
      [{ children: [slideRun(name, { ...byline, bold: true }), slideRun(details, byline)] }],
      "center",
    ),
  );
}

/**
 * Rows follow Object.entries, which keeps the written order for ordinary words but moves
 * integer-like keys such as "2024" to the front, so such a heading would change the numbering.
 */
function numberedItems(items: Record<string, string>): SlideElement[] {
  return Object.entries(items).flatMap(([title, description], index) => {
    // Each row is 1,143,000 below the last. The fourth (index 3) is shifted by 3,429,000, so its
    // description ends at 1,874,520 + 3,429,000 + 457,200 = 5,760,720. A longer list simply runs
    // further down, as the step does not shrink.
    const shift = index * 1_143_000;
    return [
      ...numberBadge(left, 1_554_480 + shift, index, charcoal),
      textAt(frameAt(1_371_600, 1_508_760 + shift, 9_326_880, 365_760), title, {
        size: 18,
        bold: true,
        color: ink,
      }),
      textAt(frameAt(1_371_600, 1_874_520 + shift, 9_326_880, 457_200), description, {
        size: 13,
        color: captionGrey,
      }),
    ];
  });
}

function cards(prompts: Record<string, string>): SlideElement[] {
  const outline = { color: "DDDDDD", width: 12_700 };
  const shadow = { blur: 76_200, distance: 25_400, direction: 90, color: "000000", opacity: 15 };
  return Object.entries(prompts).flatMap(([heading, prompt], index) => {
    // Cards are 3,520,440 wide on a step of 3,794,760, which leaves a gap of 274,320. The third
    // starts at 8,138,160 and ends at 11,658,600. The step does not depend on the number of
    // prompts, so a fourth card would not narrow the others.
    const x = left + index * 3_794_760;
    const band = frameAt(x, 1_554_480, 3_520_440, 502_920);
    // Order matters, because later elements lie over earlier ones: the white body comes first,
    // then the band on its top edge, then the text. The body copies the band's corner and width
    // and replaces only the height, so the two stay aligned.
    return [
      slideRect({ ...band, height: 4_023_360 }, white, { outline, shadow }),
      slideRect(band, charcoal),
      centeredSlideText(band, heading, { font: "Calibri", size: 15, bold: true, color: white }),
      textAt(
        frameAt(x + 228_600, 2_240_280, 3_063_240, 3_108_960),
        prompt,
        { size: 13, color: bodyGrey },
        "top",
      ),
    ];
  });
}

/**
 * Categories and values pair up by position, so both lists need the same length: "[Group C]" gets
 * 55. The frame ends at x = 7,132,320, which leaves 274,320 before the observations column at
 * 7,406,640.
 */
const chart: ColumnChart = {
  ...frameAt(left, 1_554_480, 6_583_680, 4_023_360),
  title: slideRun("[Result Summary by Group]", {
    font: "Calibri",
    size: 14,
    bold: false,
    color: ink,
  }),
  categories: ["[Group A]", "[Group B]", "[Group C]", "[Group D]"],
  series: { name: "[Metric]", values: [42, 68, 55, 77], color: charcoal },
  valueLabels: { numFmt: "#,##0", font: "Arial", size: 11, fill: solid(ink) },
  axes: {
    color: "888888",
    gridlineColor: gridline,
    labels: { font: "Arial", size: 11, fill: solid(captionGrey) },
  },
};

/**
 * Each observation is a text box of its own, 822,960 high on a step of 914,400, so 91,440 stays
 * free between them. The first starts at 2,011,680, below the "Key Observations" heading, which
 * ends at 1,920,240.
 */
const observations = [
  "[Describe the main pattern in the data.]",
  "[Note a result that was not expected.]",
  "[Relate the results to the research questions.]",
].map((text, index) =>
  slideTextBox(
    frameAt(7_406_640, 2_011_680 + index * 914_400, 4_206_240, 822_960),
    [
      slideParagraph(
        text,
        { font: "Calibri", size: 12, color: bodyGrey },
        bulletFormat(0, "–", 342_900),
      ),
    ],
    "center",
  ),
);

/**
 * The colour map uses the hex strings themselves as keys, so two constants with the same value
 * would collapse into one entry and the later role would win.
 */
export const academic = designedDeck(
  { title: "Academic Presentation" },
  { [charcoal]: "primary", [steel]: "secondary", [paper]: "surface", [gridline]: "surface" },
  [
    darkSlide(
      "A STUDY OF [RESEARCH TOPIC]",
      "[Subtitle that states the focus of the study]",
      "[Author Name]  ",
      "|  [Department / Institution]  |  [Date]",
    ),
    contentSlide(
      "Overview",
      white,
      numberedItems({
        "Introduction & Background": "The context, and the gap in what is known",
        "Research Questions": "What this study sets out to answer",
        Methodology: "Design, data collection and analysis",
        "Findings & Discussion": "The results and what they mean",
      }),
    ),
    contentSlide(
      "Methodology",
      paper,
      cards({
        Design: "[Describe the design of the study and why it fits the questions.]",
        "Data Collection": "[Describe the sample, the instruments and the procedure.]",
        Analysis: "[Describe how the data was analyzed and validated.]",
      }),
    ),
    contentSlide(
      "Preliminary Findings",
      white,
      { chart },
      textAt(frameAt(7_406_640, 1_554_480, 4_206_240, 365_760), "Key Observations", {
        size: 15,
        bold: true,
        color: ink,
      }),
      observations,
    ),
    contentSlide(
      "Conclusions",
      white,
      numberedItems({
        Answer: "[Answer the main research question.]",
        Contribution: "[State what the study adds to the field.]",
        Limitations: "[Name what the results cannot show.]",
        "Future Work": "[Say what should be studied next.]",
      }),
    ),
    darkSlide("Thank You", "Questions & Discussion", "[Author Name]  ", "|  [Email]"),
  ],
);
