import { describe, expect, test, vi } from "vitest";
import { collectOfficeText } from "#bridge/shared/office/text.ts";
import {
  generateOfficeDocument,
  generateOfficePresentation,
  generateOfficeWorkbook,
  parseOfficeWorkbook,
} from "../codec/index.ts";
import { sampleMarkdown, sampleSheet, sampleSlides } from "../test-support/builder-samples.ts";
import { validationErrors } from "../test-support/office-files.ts";
import { buildDocxFromToolInput, type DocumentInput } from "./docx.ts";
import { buildPptxFromToolInput } from "./pptx.ts";
import { buildXlsxFromToolInput } from "./xlsx.ts";
import { typedValue } from "./xlsx-table.ts";

// The validator is slow to start on a busy machine.
vi.setConfig({ testTimeout: 120_000 });

const texts = (node: unknown) => collectOfficeText(node).join("|");

describe("documents", () => {
  const blocksOf = (input: DocumentInput) =>
    buildDocxFromToolInput(input).sections[0]?.children ?? [];

  test("Markdown becomes valid headings, runs, tables, callouts and lists in the scheme", async () => {
    const input = {
      markdown: sampleMarkdown,
      colorScheme: "ocean",
      colors: { primary: "#2f5233", border: "red" },
    };
    const blocks = blocksOf(input);
    expect(blocks.map(texts)).toEqual([
      "Results",
      "Sales |rose| by |a third|, see |report.csv|: 2 * 3.",
      "Regions",
      "Region|Sales||North|10||South|12|extra",
      "",
      "Growth came from the south.",
      "",
      "Plans",
      "Hire",
      "Expand",
      "#### Not a heading",
    ]);
    expect(blocks.slice(0, 4)).toMatchObject([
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
    ]);
    expect(
      await validationErrors(await generateOfficeDocument(buildDocxFromToolInput(input)), "docx"),
    ).toEqual([]);
  });

  test.each<[DocumentInput, string]>([
    [
      { author: "Ann" },
      "Document Summary|This document was generated with professional custom styling.",
    ],
    [
      { title: "T", author: "Ann", date: "May", markdown: " ", content: "Body" },
      "T|Ann  •  May|Body",
    ],
    [
      {
        blocks: [
          "skipped",
          { type: "table", headers: ["no rows"] },
          { type: "list", items: [1, "b"] },
          { text: "c" },
        ],
      },
      "1|b|c",
    ],
    [{ sections: ["# A", { title: "B", children: [{ type: "quote", text: "c" }] }] }, "A|B|c"],
    [{ title: "T", sections: [{ children: [{ paragraph: { text: "As given" } }] }] }, "As given"],
  ])("%j gives %s", (input, expected) => {
    expect(texts(blocksOf(input))).toBe(expected);
  });
});

test("each slide gets the layout that its name or its fields ask for, and the deck is valid", async () => {
  const tree = buildPptxFromToolInput({ slides: sampleSlides });
  expect(tree.slides.map(texts)).toEqual([
    "2027|Annual Plan|Where we go next|Velkrin Studio  •  Confidential",
    "TOPIC|Goals|Growth: |double the revenue|Meet at 10:30|See https://example.com",
    "PERFORMANCE|Key Metrics & Impact|42%|GROWTH|7|MARKETS",
    "SUMMARY|Data Overview|Plan|Price|Basic|10|Pro|",
    "COMPARISON|Strategy Comparison|Before|Slow|Manual|After|Fast",
    "“It just works.”|— A customer",
    "01|Outlook|The next year",
    "Thank You|team@example.com",
  ]);
  expect(await validationErrors(await generateOfficePresentation(tree), "pptx")).toEqual([]);
});

describe("workbooks", () => {
  test("totals cover exactly the data rows of the columns with numbers, and the file is valid", async () => {
    const bytes = await generateOfficeWorkbook(buildXlsxFromToolInput({ sheets: [sampleSheet] }));
    const [sheet] = (await parseOfficeWorkbook(bytes)).worksheets;
    expect(texts(sheet?.rows[4])).toBe("Nuts, salted|00501|1250|0.125|2.75|-42");
    expect(sheet?.rows[6]?.cells.map(({ formula, value }) => [formula, value])).toEqual([
      [undefined, "Total"],
      [undefined, null],
      ["SUM(C5:C6)", 1253.5],
      ["SUM(D5:D6)", 0.195],
      ["SUM(E5:E6)", 2.85],
      ["SUM(F5:F6)", -40],
    ]);
    expect(await validationErrors(bytes, "xlsx")).toEqual([]);
  });

  test.each([
    [
      {
        records: [
          { a: 1, b: "x" },
          { b: "y", c: 2 },
        ],
      },
      "a|b|1|x||y",
    ],
    [{ sheets: [{ rows: [["x", "y"]] }] }, "Col 1|Col 2|x|y"],
  ])("%j gives %s", (input, expected) => {
    expect(texts(buildXlsxFromToolInput(input))).toBe(expected);
  });

  test.each([
    ["$1,250.00", 1250, "$#,##0.00"],
    [" 7% ", 0.07, "0.0%"],
    ["-42", -42, "#,##0"],
    [2.75, 2.75, undefined],
    ["0.5", 0.5, undefined],
    ["007", "007", undefined],
    ["123456789012", "123456789012", undefined],
    ["-$5.00", "-$5.00", undefined],
    ["1.2.3%", "1.2.3%", undefined],
  ])("the value %j becomes %j in the format %s", (raw, value, numFmt) => {
    expect(typedValue(raw)).toEqual({ value, numFmt });
  });
});
