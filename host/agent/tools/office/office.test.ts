/*
 * Runs the office tools the way a model would call them and checks both the sentences they answer
 * and the files they leave on disk. A test opens a new app on the one shared host, puts files into
 * its folder, calls tools by name and reads the result back through the read tool or by parsing
 * the bytes. The tools keep a memory per caller of what it has read or written, so the order of
 * calls within a test matters: a read or a write beforehand often decides whether the next edit
 * passes. Files made outside the tools are placed straight on disk, which is how the tests play
 * the user or another program. The last block covers the batch tool, which turns records into many
 * files.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import ExcelJS from "exceljs";
import { describe, expect, onTestFinished, test } from "vitest";
import { setUserCountry, userForms } from "#bridge/shared/office/local-forms.ts";
import { parseOfficeBatchRecords } from "#host/office/documents/batch/records.ts";
import {
  generateOfficeDocument,
  generateOfficeWorkbook,
  officeKindOf,
  parseOfficeDocument,
  parseOfficeWorkbook,
} from "#host/office/documents/codec/index.ts";
import { changeWorkbook } from "#host/office/documents/edits/workbook.ts";
import {
  changedParts,
  partsOf,
  readForeignFile,
  validationErrors,
} from "#host/office/documents/test-support/office-files.ts";
import { storeMediaManifestEntries } from "#host/apps/files/media-manifest.ts";
import { startTestHost } from "#testing/host.ts";
import { officeToolCaller } from "../../test-support/office-tools.ts";

/**
 * One host serves all tests here; they stay apart because each call of open adds an app of its
 * own.
 */
const host = startTestHost();

/**
 * Gives a test its own app plus one tool caller, and helpers bound to both. textOf goes through
 * the read tool, so it also counts as the model having read the file, whereas bytesOf and put work
 * on the disk behind the tools' back. Choosing the wrong one changes what later edits are allowed
 * to do. With allowedFiles the caller is limited to those paths.
 */
function open(files: Record<string, string> = {}, allowedFiles?: string[]) {
  const app = host.addApp(files);
  const call = officeToolCaller(app, allowedFiles);
  return {
    call,
    folder: app.folder,
    textOf: (filename: string) => call("read_office_file", { filename }),
    bytesOf: (path: string) => readFileSync(join(app.folder, path)),
    put: (path: string, bytes: Uint8Array) => writeFileSync(join(app.folder, path), bytes),
    list: (folder: string) => readdirSync(join(app.folder, folder)).toSorted(),
    // The defaults come first and the input is spread over them, so a test can override any of
    // them, such as incomplete or outputDir. The elapsed time, for example " (1.2s)", is cut from
    // the answer because it differs between runs and some tests compare the whole text.
    merge: async (input: object) =>
      (
        await call("create_office_documents_batch", {
          kind: "docx",
          outputDir: "out",
          incomplete: true,
          ...input,
        })
      ).replace(/ \([\d.]+s\)/, ""),
  };
}

/**
 * The tools put this marker on the line after the path; tests match it literally, so a change of
 * its form has to be made here as well.
 */
const tag = (path: string) => `<velkrin-studio-office-file path="${path}" />`;

// Each row pairs an input with the path and a piece of the text expected. An extension of another
// kind is replaced, so docs/report.txt becomes docs/report.docx, while A.DOCX keeps its spelling.
// Real content wins over a template, as the csv does over timesheet_template, but an empty sheets
// list is no content and leaves the invoice template in force. A time is a fraction of a day, so
// DATE(2026,3,1)+A2 with 09:30 in A2 gives 2026-03-01 09:30.
test.each([
  ["document", { filename: "docs/report.txt" }, "docs/report.docx", "[Report Title Goes Here]"],
  [
    "document",
    { filename: "A.DOCX", template: "unknown", values: { "[Author Name]": 7 } },
    "A.DOCX",
    "**PREPARED BY** / 7",
  ],
  [
    "document",
    { filename: "a", sections: [{ title: "Kept", markdown: "Also" }] },
    "a.docx",
    "# Kept\n\nAlso",
  ],
  [
    "spreadsheet",
    { filename: "a", template: "invoice_workbook_template", sheets: [] },
    "a.xlsx",
    "C16: Total Due | D16: =D14*(1+D15) -> 3240",
  ],
  [
    "spreadsheet",
    { filename: "a", template: "timesheet_template", csv: "x\n5" },
    "a.xlsx",
    "A1: x\nA2: 5",
  ],
  [
    "spreadsheet",
    {
      filename: "a",
      data: [
        ["In", "Out"],
        ["09:30", "=DATE(2026,3,1)+A2"],
        ["0:15", "2026-03-02"],
      ],
    },
    "a.xlsx",
    "A2: 09:30 | B2: =DATE(2026,3,1)+A2 -> 2026-03-01 09:30\nA3: 00:15 | B3: 2026-03-02",
  ],
  ["presentation", { filename: "a", template: "unknown" }, "a.pptx", "[Idea Title]"],
  ["presentation", { filename: "a", title: "Plans" }, "a.pptx", "## Slide 1\nPlans"],
])("create_%s with %j writes %s", async (noun, input, path, text) => {
  const { call, textOf } = open();
  expect(await call(`create_${noun}`, input)).toContain(`Created ${path}\n${tag(path)}`);
  expect(await textOf(path)).toContain(text);
});

test("the model hears what a file still shows of its template", async () => {
  const template = "invoice_workbook_template";
  // The value for the due date has brackets itself. [Due Date] must still count as filled, which
  // the second check on the result proves.
  const values = { "[Client Name]": "Ann", "[Due Date]": "[to be agreed]" };
  const result = await open().call("create_spreadsheet", { filename: "a", template, values });
  expect(result).toContain("Not filled in: [Your Company Name], [Client Address], [INV-0001]");
  expect(result).not.toContain("[Due Date]");
  expect(result).toMatch(/All its numbers are samples/);
  // A name that is merely close to a template's is not taken for it: "invoice" falls back to the
  // default workbook, and the answer says so and names the real templates. The dot in the pattern
  // matches no line break, so all of this has to stand on one line.
  expect(await open().call("create_spreadsheet", { filename: "b", template: "invoice" })).toMatch(
    /There is no template invoice, so this is made from "Budget Tracker".*invoice_workbook_template/,
  );
});

test("the values fill the content of a new document, and a file of the user can be its template", async () => {
  const { call, textOf, put } = open();
  // Keys work with or without their brackets: Kunde fills [Kunde] just as "[Ansprechpartner]"
  // fills the placeholder spelled that way.
  const values = { Kunde: "Ann", Straße: "Weg 1", "[Ansprechpartner]": "Bo" };
  await call("create_document", { filename: "a", markdown: "Hallo [Kunde]", values });
  expect(await textOf("a.docx")).toBe("Hallo Ann");
  // From here the template is a file in the app's folder, named by its path instead of by a
  // template name.
  put("contract.docx", await readForeignFile("contract.docx"));
  await call("create_document", { filename: "b", template: "contract.docx", values });
  expect(await textOf("b.docx")).toContain("und Ann, Weg 1, vertreten durch Bo.");
});

test("the model hears that a document has none of its pictures", async () => {
  const { call } = open();
  const picture = "![Leak](roof.jpg)";
  const remark = /only the descriptions: the office tools can't add any/;
  const content = { filename: "a", markdown: `The roof leaks.\n\n${picture}` };
  expect(await call("create_document", content)).toMatch(remark);
  // The picture arrives inside a replacement here, so the remark has to come from the path of
  // single changes too, not just from whole content.
  const changes = [{ find: "leaks.", replace: `leaks. ${picture}` }];
  expect(await call("edit_document", { filename: "a.docx", changes })).toMatch(remark);
});

test("the model hears that a document shows its HTML as text", async () => {
  const { call } = open();
  const create = (markdown: string) => call("create_document", { filename: "a", markdown });
  const remark = /shows your HTML as text/;
  expect(await create('One\n\n<div style="page-break-after: always"></div>\n\nTwo')).toMatch(
    remark,
  );
  // None of these is HTML that would show up as text: a placeholder in angle brackets, a line
  // break tag, a plain less-than sign and a comment. A check that looked for any "<" would raise
  // the remark wrongly.
  expect(await create("Dear <Name>,<br>a < b <!-- number: 2.1 -->")).not.toMatch(remark);
  expect(await create("CO<sub>2</sub>")).toMatch(remark);
  // The file now holds the text of the last create call, CO<sub>2</sub>. Once the change has put a
  // real subscript in place of the tags, the remark must be gone.
  const changes = [{ find: "<sub>2</sub>", replace: "₂" }];
  expect(await call("edit_document", { filename: "a.docx", changes })).not.toMatch(remark);
});

// The last row guards against false alarms: two dollar amounts look like a pair of math
// delimiters, a Windows path has backslashes, and a placeholder has double braces. None of them
// may count as LaTeX.
test.each([
  [String.raw`Solve $\frac{3}{4}x = 6$.`, true],
  [String.raw`It is \(3 \times 4\).`, true],
  ["Solve $x^2 = 4$.", true],
  [String.raw`It rose by $\Delta T = 2$.`, true],
  ["Dear\n{{Name}}, it costs $5 or $6, see C:\\docs.", false],
])("the model hears that a document shows its LaTeX as text: %j", async (markdown, isLatex) => {
  const result = await open().call("create_document", { filename: "a", markdown });
  expect(result.includes("LaTeX as text")).toBe(isLatex);
});

test("a power in the formula of a sheet is no LaTeX", async () => {
  // Absolute references bring dollar signs and the power brings a caret, the same characters that
  // mark $x^2 = 4$ as LaTeX in a document.
  const data = [[100, 0.05, "=$A$1*(1+$B$1)^(2*$C$1)", 3]];
  expect(await open().call("create_spreadsheet", { filename: "a", data })).not.toContain("LaTeX");
});

test("the model hears which amounts stayed texts", async () => {
  // The letter after each amount keeps it from being read as a number, so column B stays text and
  // a sum over it would miss both values. The pattern ends with $, so nothing may follow the list
  // of these texts.
  const csv = "Zweck;Betrag\nMiete;1.450,00 S\nGehalt;2.300,00 H\n";
  const result = await open().call("create_spreadsheet", { filename: "a", csv });
  expect(result).toMatch(/adds up these texts.*\n- column B of "Data": 1.450,00 S, 2.300,00 H$/);
});

// In the first two rows the thousands commas also separate cells: "Hammock,1,850.50,12" gives four
// cells under a header of three, and the amount would land in two columns. The third row also has
// one cell more than its header, but it is separated by semicolons, so the comma in -900,00 splits
// nothing and the file is accepted.
test.each([
  ["Product,Price,Sold\nHammock,1,850.50,12\nChair,950,7\n", /header: Hammock,1,850\.50,12\./],
  ["Product,Price\nHouse,350,000,000\nFlat,120,000,000\n", /header: House,350,000,000\./],
  ["Datum;Betrag\n01.02.2026;-900,00;geprüft\n02.02.2026;20,00\n", /^Created/],
])("a CSV is refused when commas split its amounts: %j", async (csv, result) => {
  expect(await open().call("create_spreadsheet", { filename: "a", csv })).toMatch(result);
});

test("formulas may be written as in Germany, and the model hears which have no result", async () => {
  const { call, textOf } = open();
  // The decimal comma, the German function name and the semicolons are all translated: 100*1.19
  // gives 119, and as 100 is greater than 1 the IF gives 2. FOO is no known function, so its
  // formula is kept and named as one without a result.
  const data = [["Preis"], [100], ["=A2*1,19"], ["=WENN(A2>1;2;3)"], ["=FOO(A2)"]];
  expect(await call("create_spreadsheet", { filename: "a", data })).toMatch(
    /\nWithout a result: \w\d: =FOO\(A2\) \(not calculated here\)\. Rows/,
  );
  expect(await textOf("a.xlsx")).toContain("A3: =A2*1.19 -> 119\nA4: =IF(A2>1,2,3) -> 2\n");
});

test("a bank's CSV becomes a workbook without passing through the model", async () => {
  const { call, put, bytesOf } = open();
  // The remainder keeps the days between 01 and 28, so each generated date exists in March.
  const day = (row: number) => `${String((row % 28) + 1).padStart(2, "0")}.03.2026`;
  const lines = Array.from(
    { length: 3000 },
    (_, row) => `${day(row)};Müller ${row};10115;-1.000,50`,
  );
  // The header is the third line, after an account line and a blank one, so it has to be found
  // instead of taken from the top. The latin1 bytes make ü a single byte that is not valid UTF-8,
  // so the encoding has to be recognized as well.
  const top = ["Konto;DE89 3704 0044", "", "Buchungstag;Empfänger;PLZ;Betrag"];
  put("umsatz.csv", Buffer.from([...top, ...lines].join("\r\n"), "latin1"));
  // The name of a file stands where the CSV text would, so the 3000 rows are read by the tool
  // itself. "betrag" must find the column Betrag although the case differs.
  const sheets = [
    { name: "März", csv: "umsatz.csv", totals: ["betrag"] },
    // As read_file numbers the lines.
    { name: "Summe", headers: ["Betrag"], rows: [["=SUM(März!D4:D3003)"]] },
  ];
  expect(await call("create_spreadsheet", { filename: "a", sheets })).toMatch(/^Created a.xlsx/);
  const [march, sum] = (await parseOfficeWorkbook(bytesOf("a.xlsx"))).worksheets;
  // Empty cells come back without a value; turning them into "" lets whole rows be compared. The
  // index starts at 0, so valuesOf(3) is row 4 of the sheet.
  const valuesOf = (row: number) => march!.rows[row]?.cells.map(({ value }) => value ?? "");
  expect(valuesOf(0)).toEqual(["Konto", "DE89 3704 0044"]);
  expect(valuesOf(3)).toEqual([new Date("2026-03-01"), "Müller 0", 10_115, -1000.5]);
  // The blank line keeps its row, so the data fill rows 4 to 3003 and the total stands in row
  // 3004. 3000 times -1000.50 is -3001500, the same as the formula on the second sheet gets from
  // D4:D3003.
  expect(valuesOf(3003)).toEqual(["Total", "", "", -3_001_500]);
  expect(sum!.rows[1]?.cells[0]?.value).toBe(-3_001_500);
});

test("formulas find the names of a Romanian bank, whose letters have cedillas", async () => {
  const { call, put, bytesOf } = open();
  // The CSV spells its names with a cedilla below the s, while the rows and the formula further
  // down use the letter with a comma below. They look alike but are different characters, so SUMIF
  // would find nothing if they were compared as they come.
  put("extras.csv", Buffer.from("Partener;Sumă\nBraşov SRL;10,50\nIaşi SRL;4,00\nBraşov SRL;2,00"));
  const sum = "=SUMIF('Tranzacții'!A:A,A2,'Tranzacții'!B:B)";
  const sheets = [
    { name: "Tranzacții", csv: "extras.csv" },
    { name: "Total", headers: ["Partener", "Total"], rows: [["Brașov SRL", sum]] },
  ];
  await call("create_spreadsheet", { filename: "a", sheets });
  const { worksheets } = await parseOfficeWorkbook(bytesOf("a.xlsx"));
  // The two rows of the same partner add up, 10.50 + 2.00; the 4.00 of the other one stays out.
  expect(worksheets[1]?.rows[1]?.cells[1]?.value).toBe(12.5);
});

test("an own workbook is filled with real dates and amounts, and its formulas count", async () => {
  const { call, put, textOf, bytesOf } = open();
  // The formulas are stored with the stale result 0, so the checks at the end can pass only if
  // they are calculated again after filling.
  const cells = [{ value: "[Date]" }, { value: "[Net]" }, { formula: "B1*1.19", value: 0 }];
  const lines = ["4711", "[Hours 1]", "[Hours 2]"].map((value) => ({ cells: [{ value }] }));
  const total = { cells: [{ formula: "SUM(A3:A4)", value: 0 }] };
  const rows = [{ cells: [...cells, { value: "[Customer]" }] }, ...lines, total];
  put("own.xlsx", await generateOfficeWorkbook({ worksheets: [{ name: "Bill", rows }] }));
  // The values are texts in the user's notation. The date and the amount have to become a real
  // date and a real number, while 0815 has to stay a text, as a number would lose its leading
  // zero.
  const bill = { Date: "31.12.2026", Net: "1.000,00", Customer: "0815" };
  const values = { ...bill, "Hours 1": 4, "Hours 2": "2.5" };
  await textOf("own.xlsx");
  await call("create_spreadsheet", { filename: "bill", template: "own.xlsx", values });
  // Nothing has read bill.xlsx at this point; that the same caller has just written it is enough
  // for a change by cell.
  const changes = [{ cell: "B2", value: "Travel" }];
  expect(await call("edit_spreadsheet", { filename: "bill", changes })).toMatch(/^Edited/);
  const filled = (await parseOfficeWorkbook(bytesOf("bill.xlsx"))).worksheets[0]!.rows;
  // The hours come as the number 4 and the text "2.5" and both must count: A5 adds A3 and A4 to
  // 6.5. In the first row 1000 times 1.19 gives 1190.
  expect(filled[4]?.cells[0]?.value).toBe(6.5);
  const [row] = filled;
  expect(row?.cells.map(({ value }) => value)).toEqual([
    new Date("2026-12-31"),
    1000,
    1190,
    "0815",
  ]);
});

test("a template takes no price for another that may be a thousandfold", async () => {
  const { locale } = userForms;
  // The country is state shared by the whole module. It is saved before the first change and put
  // back even when a check fails, or later tests would read amounts in German or French notation.
  onTestFinished(() => setUserCountry(locale));
  setUserCountry("de-DE");
  const { call, put, textOf } = open();
  const rows = [{ cells: [{ value: "[Net]" }, { formula: "A1*2", value: 0 }] }];
  put("own.xlsx", await generateOfficeWorkbook({ worksheets: [{ name: "Bill", rows }] }));
  const fill = (Net: unknown) =>
    call("create_spreadsheet", { filename: "bill", template: "own.xlsx", values: { Net } });
  // With a German user "1,200" would be 1.2, but a model may well mean 1200. Three digits after
  // one separator leave both readings open, so nothing is guessed and the answer offers one
  // spelling for each.
  expect(await fill("1,200")).toContain('Write "1200,00" or "1,2000"');
  // Two digits after the point can't be a thousands group, so this is 1200 in spite of the German
  // setting.
  await fill("1200.00");
  expect(await textOf("bill.xlsx")).toContain("A1: 1200 | B1: =A1*2 -> 2400");
  // A JSON number has one meaning whatever the country, so 1.215 passes although it too has three
  // decimals.
  await fill(1.215);
  expect(await textOf("bill.xlsx")).toContain("A1: 1.215");
  setUserCountry("fr-KM");
  // The same doubt with a point: it could group thousands or start the decimals, so 3.250 is 3250
  // or 3.25.
  expect(await fill("3.250")).toContain('Write "3250,00" or "3,2500"');
  await fill(3.25);
  expect(await textOf("bill.xlsx")).toContain("A1: 3.25 |");
});

test("a customer number stays a text among others", async () => {
  const { call, textOf, put, bytesOf } = open();
  const rows = [
    ["Customer", "Pieces", "Chapter"],
    ["3001", 5, "181.100"],
    ["3002", 7, "Appendix 2"],
  ].map((row) => ({
    cells: row.map((value) => ({ value })),
  }));
  put("a.xlsx", await generateOfficeWorkbook({ worksheets: [{ name: "A", rows }] }));
  // The change below names a row by its number, which requires that the sheet has been read first.
  await textOf("a.xlsx");
  // The neighbors in a column decide what a new cell becomes. "3003" joins customer numbers stored
  // as text and stays a text, "1,500" joins the numbers 5 and 7 and becomes 1500, and "181.200"
  // stays a text beside "181.100" and "Appendix 2".
  const changes = [{ after_row: 3, cells: ["3003", "1,500", "181.200"] }];
  expect(await call("edit_spreadsheet", { filename: "a.xlsx", changes })).toMatch(/^Edited/);
  const added = (await parseOfficeWorkbook(bytesOf("a.xlsx"))).worksheets[0]!.rows[3];
  expect(added?.cells.map(({ value }) => value)).toEqual(["3003", 1500, "181.200"]);
});

test("a file without content is not written", async () => {
  const { call } = open();
  // A document differs here: with nothing but a filename, create_document writes its default
  // template.
  expect(await call("create_spreadsheet", { filename: "a" })).toMatch(/^Nothing was written/);
});

test("an edit replaces a file only when it has something to put there", async () => {
  const { call, textOf, bytesOf } = open({ "fake.pptx": "text" });
  // Starts with a file that doesn't exist yet; the edit tool then creates it and still answers
  // "Edited".
  const edit = (input: object) => call("edit_document", { filename: "a.docx", ...input });
  expect(await edit({ markdown: "Mine" })).toBe(`Edited a.docx\n${tag("a.docx")}`);
  expect(await edit({ template: "unknown" })).toBe("Unknown template: unknown");
  // Values alone are neither content nor a change, and the text "Mine" has no placeholder they
  // could fill. The read on the next line proves that both failed calls left the file alone.
  expect(await edit({ values: { "[Date]": "May" } })).toMatch(/^Nothing was written/);
  expect(await textOf("a.docx")).toBe("Mine");
  // A known template counts as full content and replaces the whole text, which is allowed because
  // the file is the tool's own.
  await edit({ template: "memo_template" });
  expect(await textOf("a.docx")).toContain("MEMORANDUM");

  // This file came from the app and not from a tool, so it belongs to the user and whole new
  // slides can't replace it. Ownership is checked although the bytes are no real presentation.
  expect(await call("edit_presentation", { filename: "fake.pptx", slides: [{}] })).toMatch(
    /^Error editing presentation: fake.pptx is the user's own file/,
  );
  expect(String(bytesOf("fake.pptx"))).toBe("text");
});

// Each case lists its changes, the exact zip parts that may differ afterwards, and texts to find.
// Text to find is quoted as the read tool shows it, with Markdown marks and table bars. In the
// workbook a row goes in after row 5, so the total moves to row 7 and its range grows to D2:D6;
// the new row copies the formula of its neighbors and gets 12 times 45.5, which is 546. Changing
// the date in the contract touches the footnotes part, because that is where it stands.
test.each([
  {
    noun: "document",
    file: "contract.docx",
    changes: [
      { find: "beträgt 1.450,00 € **im Monat**", replace: "beträgt 1.500,00 € **im Monat**" },
      { after_row: "Notdienst", cells: ["**Anfahrt**", "2", "45,00 €"] },
      { find: "| Notdienst | 1 |", replace: "| Notdienst | 3 |" },
      { delete_row: "Ersatzteile" },
      { find: "30. September", replace: "31. Oktober" },
    ],
    parts: ["word/document.xml", "word/footnotes.xml"],
    texts: [
      // The blank before the currency is still one that no line breaks at.
      "1.500,00\u00a0€ **im Monat.**",
      "| Notdienst | 3 | 250,00 € |\n| **Anfahrt** | 2 | 45,00 € |\n\n",
      "Kündigung bis 31. Oktober.",
    ],
  },
  {
    noun: "spreadsheet",
    file: "costs.xlsx",
    changes: [
      { cell: "C2", value: 1500 },
      { after_row: 5, cells: ["Versicherung", 12, "45,50"] },
      { sheet: "hinweise", cell: "A1", value: "Für alle" },
    ],
    parts: [
      // The chart shows the new row, too.
      "xl/charts/chart1.xml",
      "xl/drawings/drawing1.xml",
      // The old texts are gone.
      "xl/sharedStrings.xml",
      "xl/workbook.xml",
      "xl/worksheets/sheet1.xml",
      "xl/worksheets/sheet2.xml",
    ],
    texts: [
      "A6: Versicherung | B6: 12 | C6: 45.5 € | D6: =B6*C6 -> 546 €",
      "D7: =SUM(D2:D6) -> 20555.8",
      "A1: Für alle",
    ],
  },
  {
    noun: "presentation",
    file: "quarters.pptx",
    changes: [
      { slide: 2, find: "Drei neue Kunden", replace: "Vier neue Kunden\nZwei Kündigungen" },
      { slide: 3, find: "Umsatz 300.000 €", replace: "Umsatz 350.000 €" },
    ],
    parts: ["ppt/slides/slide2.xml", "ppt/slides/slide3.xml"],
    texts: ["Vier neue Kunden\nZwei Kündigungen\nAusblick", "Umsatz 350.000 €"],
  },
] as const)(
  "single changes leave the rest of a foreign $noun as it is",
  async ({ noun, file, changes, parts, texts }) => {
    const { call, textOf, bytesOf, put } = open();
    const original = await readForeignFile(file);
    put(file, original);
    // A title and an empty template are no content, so this counts as an edit with nothing to
    // write.
    expect(await call(`edit_${noun}`, { filename: file, title: "New", template: "" })).toMatch(
      /^Nothing was written/,
    );
    // Holds content for all three kinds at once, so one object serves each noun. Neither the edit
    // nor the create tool may write the user's file anew; both point to single changes instead.
    const content = { markdown: "New", csv: "a\n1", slides: [{ title: "New" }] };
    for (const tool of [`edit_${noun}`, `create_${noun}`])
      expect(await call(tool, { filename: file, ...content })).toContain(
        `Change it with "changes" of edit_${noun}`,
      );
    expect(bytesOf(file)).toEqual(original);

    await textOf(file);
    expect(await call(`edit_${noun}`, { filename: file, changes })).toContain(
      `Edited ${file}\n${tag(file)}`,
    );
    // The list must match exactly. A part that was merely saved again in another form would show
    // up here, even if the document looked the same.
    expect(changedParts(original, bytesOf(file))).toEqual(parts);
    const text = await textOf(file);
    for (const each of texts) expect(text).toContain(each);
    const kind = officeKindOf(file)!;
    // The foreign files may break the schema on their own account, so the errors are compared with
    // those of the original instead of with an empty list.
    expect(await validationErrors(bytesOf(file), kind)).toEqual(
      await validationErrors(original, kind),
    );
  },
);

test("rows are changed by their numbers only in the sheet that the model has read", async () => {
  const { call, textOf, put, bytesOf } = open();
  // As one with macros.
  const filename = "Kosten.xlsm";
  put(filename, await readForeignFile("costs.xlsx"));
  const edit = (...changes: object[]) => call("edit_spreadsheet", { filename, changes });
  // Nobody has read the sheet yet, so row 3 could be any row. The answer shows the sheet instead
  // of deleting.
  expect(await edit({ delete_row: 3 })).toMatch(/nothing was written. This is it/);
  await textOf(filename);
  // Plays the user, who inserts a row after row 2 while the model still has the old numbers in
  // mind. The row it knew as 3 is now row 4.
  const { tree } = changeWorkbook(await parseOfficeWorkbook(bytesOf(filename)), [
    { after_row: 2, cells: ["Gas", 1, 10] },
  ]);
  put(filename, await generateOfficeWorkbook(tree));
  // Deleting row 3 now would hit the new Gas row. The refusal shows what has changed, and that
  // counts as having seen the new state, which is why the next call passes without another read.
  expect(await edit({ delete_row: 3 })).toMatch(/nothing was written.*\n[^]*\n\+A3: Gas/);
  expect(await edit({ delete_row: 4 })).toMatch(
    /^Edited Kosten.xlsm\n.*\nRow 4 of "Kosten 2026" is gone: A4: Strom .*\n.*Read the file again/,
  );
  // The deletion has moved the rows up again, so the first call with a row number is stopped once.
  // The same call repeated goes through and names the former content of the row, so a mistake can
  // be undone: 0.85 before the first change, 1 before the second.
  expect(await edit({ cell: "C4", value: 1 })).toContain("has changed since you last saw it");
  expect(await edit({ cell: "C4", value: 1 })).toContain("was: A4: Porto | B4: 40 | C4: 0.85");
  expect(await edit({ cell: "C4", value: 2 })).toContain("was: A4: Porto | B4: 40 | C4: 1 €");
  expect(await call("edit_spreadsheet", { filename: "Kosten.xls", csv: "a\n1" })).toBe(
    "Nothing was changed: Kosten.xls is no .xlsx file.",
  );
});

test("a sheet is added to a workbook of the user, and never takes the place of the others", async () => {
  const { call, textOf, put, bytesOf } = open();
  const filename = "costs.xlsx";
  const original = await readForeignFile(filename);
  put(filename, original);
  await textOf(filename);
  const sheet = { name: "Sum", headers: ["Of", "Sum"], rows: [["D", "=SUM('Kosten 2026'!D2:D5)"]] };
  // Changes apply in their order, so the second one can address the sheet that the first one has
  // just added.
  const changes = [{ new_sheet: sheet }, { sheet: "Sum", cell: "A3", value: "Checked" }];
  expect(await call("edit_spreadsheet", { filename, changes })).toMatch(/^Edited costs.xlsx/);
  expect(await textOf(filename)).toMatch(
    /## Sheet "Kosten 2026"[^]*## Sheet "Sum"[^]* -> 19415.8 €/,
  );
  const changed = changedParts(original, bytesOf(filename));
  // Two sheets were there before, so the new one is sheet3.xml. It being the sole sheet part on
  // the list shows that the old sheets kept their content.
  expect(changed.filter((part) => part.includes("sheets/"))).toEqual(["xl/worksheets/sheet3.xml"]);
  expect(await validationErrors(bytesOf(filename), "xlsx")).toEqual([]);
  // Sending the same changes again must not add a second sheet or overwrite the first.
  expect(await call("edit_spreadsheet", { filename, changes })).toContain("already is a sheet");

  // This workbook was written by the tool itself, yet a list of sheets that lacks one of its
  // present sheets is refused, because that sheet would be lost.
  await call("create_spreadsheet", { filename: "own", csv: "a\n1", title: "Own" });
  expect(await call("edit_spreadsheet", { filename: "own", sheets: [sheet] })).toMatch(
    /^Nothing was written.*"Own" would be gone/,
  );
});

test("a date in a new sheet is the same one in a workbook that counts days from 1904", async () => {
  const { call, textOf, put } = open();
  const workbook = new ExcelJS.Workbook();
  // In such a workbook the same day has a serial number that is 1462 lower than in the usual
  // system. If the new sheet stored the usual number, the difference would be 1478 instead of the
  // 16 days from June 15 to July 1.
  workbook.properties.date1904 = true;
  workbook.addWorksheet("Mac").addRow([new Date("2026-06-15")]);
  put("mac.xlsx", Buffer.from(await workbook.xlsx.writeBuffer()));
  await textOf("mac.xlsx");
  const sheet = { name: "New", headers: ["Due", "Days"], rows: [["2026-07-01", "=A2-Mac!A1"]] };
  await call("edit_spreadsheet", { filename: "mac.xlsx", changes: [{ new_sheet: sheet }] });
  expect(await textOf("mac.xlsx")).toContain("A2: 2026-07-01 | B2: =A2-Mac!A1 -> 16");
});

test("the model hears which amounts a new sheet leaves out", async () => {
  const { call } = open();
  // The amounts are quoted, so they stay texts in the cells, and Excel's SUM skips texts in a
  // range without any error. That is why the model has to be told.
  const data = [
    ["Account", "Amount"],
    [4400, "1250"],
    [6800, "12"],
  ];
  await call("create_spreadsheet", { filename: "a", data });
  const form = [
    ["Bill", "2026/118"],
    ["Tel.", "555-0199"],
    ["Hours", "4"],
    ["Total", "=SUM(B3:B3)"],
  ];
  // The range is B3:B3, so only "4" is reported; the bill number and the telephone number above it
  // are outside.
  expect(await call("create_spreadsheet", { filename: "b", data: form })).toContain(
    'B4 of "Sheet1" leaves out 1 texts such as "4".',
  );
  // Both formulas skip "12", which could be a number. "<5" is a text as well but no amount, so the
  // count stays at 1.
  const counts = [["Fish"], ["12"], ["<5"], ['=COUNTIF(A2:A3,">"&10)'], ["=MAX(A2:A3)"]];
  const counted = await call("create_spreadsheet", { filename: "c", data: counts });
  for (const cell of ["A4", "A5"])
    expect(counted).toContain(`${cell} of "Sheet1" leaves out 1 texts such as "12".`);
  // Both texts in the range to be summed are reported, although only one row matches the account
  // 4400. The formula stands in a new sheet and reads another one, so the check has to reach
  // across sheets.
  const sheet = { name: "Sum", data: [["Of"], ["=SUMIF(Sheet1!A2:A3,4400,Sheet1!B2:B3)"]] };
  expect(
    await call("edit_spreadsheet", { filename: "a", changes: [{ new_sheet: sheet }] }),
  ).toContain('A2 of "Sum" leaves out 2 texts such as "1250".');
});

test("a file that another chat has written makes way only for a model that has read it", async () => {
  const app = host.addApp();
  const letter = { filename: "Letter", markdown: "Dear bank" };
  // Each caller stands for a chat of its own with its own memory. This one writes the letter and
  // is then dropped; the next one starts without knowing the file.
  await officeToolCaller(app)("create_document", { ...letter, markdown: "Dear hotel" });
  const call = officeToolCaller(app);
  // The letter is sent twice on purpose: a refusal doesn't count as having read the file, so
  // repeating the call doesn't get through either. A template is held back in the same way.
  for (const input of [letter, letter, { filename: "Letter", template: "memo_template" }])
    expect(await call("create_document", input)).toMatch(/^Nothing was written: there already is/);
  expect(await call("read_office_file", { filename: "Letter.docx" })).toBe("Dear hotel");
  expect(await call("create_document", letter)).toMatch(/^Created Letter.docx/);
  // It hears afterwards which fields are still empty.
  const memo = { filename: "Memo", template: "memo_template" };
  // The second round replaces the Memo of the first without a read, since this chat wrote it
  // itself.
  for (const values of [{}, { Date: "May" }])
    expect(await call("create_document", { ...memo, values })).toMatch(/^Created Memo.docx/);
});

test("the new row alone does not take the place of a list that a tool has written", async () => {
  const { call, textOf } = open();
  // Writes a header and one line per name, each with the same debt, so the names alone tell the
  // old lines from the new ones.
  const write = (tool: string, ...rows: string[]) =>
    call(tool, { filename: "a.xlsx", data: [["Name", "Debt"], ...rows.map((row) => [row, "$5"])] });
  await write("create_spreadsheet", "Ada", "Ben", "Cleo");
  const before = await textOf("a.xlsx");
  // Dora alone would drop all three old lines, which looks like a row meant to be added and not
  // like a new list.
  for (const tool of ["create_spreadsheet", "edit_spreadsheet"])
    expect(await write(tool, "Dora")).toMatch(/^Nothing was written: most of/);
  expect(await textOf("a.xlsx")).toBe(before);
  // Two of the three old lines are still there, so this passes as a new version of the list.
  expect(await write("edit_spreadsheet", "Ada", "Cleo", "Dora")).toMatch(/^Edited/);
  // None of the old names is left, but four rows replace three. That reads as a different list and
  // not as a forgotten rest.
  expect(await write("edit_spreadsheet", "Eve", "Finn", "Gus", "Hal")).toMatch(/^Edited/);
  // The five lines are the header and the four rows of the list before.
  expect(await write("edit_spreadsheet", "Eve")).toContain("had 5 lines");
});

test("a tool may write its own file anew until somebody else has changed it", async () => {
  const { call, put, bytesOf } = open();
  const write = (markdown: string) => call("edit_document", { filename: "a.docx", markdown });
  await write("First");
  // A change made through the tool keeps the file its own, so writing it anew afterwards still
  // works.
  await call("edit_document", {
    filename: "a.docx",
    changes: [{ find: "First", replace: "Second" }],
  });
  expect(await write("Third")).toMatch(/^Edited/);
  // As an editor saves it.
  const tree = await parseOfficeDocument(bytesOf("a.docx"));
  // The paragraph is added to the parsed tree and saved past the tool. The bytes then no longer
  // match what the tool last wrote, and the user's addition must not be lost.
  tree.sections[0]?.children.push({ paragraph: { text: "Mine" } });
  put("a.docx", await generateOfficeDocument(tree));
  expect(await write("Fourth")).toContain("somebody has changed it since");
});

// A quote has to name exactly one place. "450,00 €" is part of 1.450,00 € in the contract, but a
// number matches only as a whole, or a change could turn 1.450 into something quite different. An
// empty replacement is a valid deletion, whereas a missing one makes the change malformed.
test.each([
  [{ find: "Jahr", replace: "" }, /^Error editing document: "Jahr" stands in 3 places: quote more/],
  [{ find: "450,00 €", replace: "" }, /is not in the file.*numbers as a whole/],
  [{ find: "Jahr" }, /A change is/],
])("the change %j is refused with what to do about it", async (change, refusal) => {
  const { call, put } = open();
  put("a.docx", await readForeignFile("contract.docx"));
  expect(await call("edit_document", { filename: "a.docx", changes: [change] })).toMatch(refusal);
});

test("the model hears which footnotes go with a sentence", async () => {
  const { call, put } = open();
  put("a.docx", await readForeignFile("contract.docx"));
  const edit = (find: string, replace: string) =>
    call("edit_document", { filename: "a.docx", changes: [{ find, replace }] });
  // This changes the text inside the footnote, whose mark in the sentence stays, so nothing is
  // reported.
  expect(await edit("30. September", "31. Oktober")).not.toContain("gone");
  const sentence = "**Er verlängert sich um je ein weiteres Jahr.**";
  // Deleting the sentence takes the mark with it and so the footnote. The message quotes it with
  // 31. Oktober, the text of the edit before.
  expect(await edit(sentence, "")).toContain("Footnote that is gone: Kündigung bis 31. Oktober.");
});

test.each(["attachments:", ""])(
  "an attached file is read by the name of the prompt after %j, and changed in the project",
  async (prefix) => {
    // writeFileSync makes no folders, so the empty file puts .morvint/media in place before the
    // real bytes are written there.
    const { call, put, textOf, bytesOf, folder } = open({ ".morvint/media/1.docx": "" });
    const original = await readForeignFile("contract.docx");
    put(".morvint/media/1.docx", original);
    const requestedLogicalName = "Vertrag.docx";
    // The manifest ties the name used in the prompt to the stored file, so Vertrag.docx leads to
    // 1.docx.
    const entry = { requestedLogicalName, originalName: "", storedFileName: "1.docx" };
    await storeMediaManifestEntries(folder, [
      { ...entry, mimeType: "", sizeBytes: 1, createdAt: "" },
    ]);
    const filename = `${prefix}Vertrag.docx`;
    expect(await textOf(filename)).toContain("Wartungs-Vertrag");
    // The first change copies the attachment into the project and edits the copy. The second one
    // looks for 2026-0816, which exists only in that copy, so the same attachment name must now
    // lead to it.
    for (const [find, replace] of [
      ["2026-0815", "2026-0816"],
      ["2026-0816", "2026-0817"],
    ])
      expect(await call("edit_document", { filename, changes: [{ find, replace }] })).toContain(
        "Edited Vertrag.docx",
      );
    expect(await textOf("Vertrag.docx")).toContain("2026-0817");
    // The stored attachment keeps its bytes, whatever is done to the copy.
    expect(bytesOf(".morvint/media/1.docx")).toEqual(original);

    await storeMediaManifestEntries(folder, [
      {
        ...entry,
        requestedLogicalName: "New.docx",
        storedFileName: "2.docx",
        mimeType: "",
        sizeBytes: 1,
        createdAt: "9999",
      },
    ]);
    // Now the project already has a file by the name the copy would take, and the answer has to
    // mention it.
    for (const path of ["New.docx", ".morvint/media/2.docx"]) put(path, original);
    const changes = [{ find: "2026-0815", replace: "" }];
    expect(await call("edit_document", { filename: "attachments:New.docx", changes })).toContain(
      "already had another New.docx",
    );
  },
);

test("paths outside the app, in its repository or outside the task's files are refused", async () => {
  const { call, textOf } = open({ "a.txt": "" });
  expect(await call("create_document", { filename: "../a.docx" })).toMatch(
    /^Error creating document: Unsafe path/,
  );
  expect(await call("create_document", { filename: ".git/a.docx" })).toMatch(/git's own files/);
  expect([await textOf("no.docx"), await textOf("a.txt")]).toEqual([
    "File not found: no.docx",
    "Unsupported file type: a.txt",
  ]);
  // The list allows a.txt, but the tool would write a.docx. The permission is checked against the
  // final name, after the extension has been replaced.
  const scoped = open({}, ["a.txt", "out"]);
  expect(await scoped.call("create_document", { filename: "a.txt" })).toMatch(
    /not permitted to access a.docx/,
  );
  // The output folder is permitted here, so the refusal can come only from the data file, which is
  // checked separately.
  expect(await scoped.merge({ dataFile: "secret.csv" })).toMatch(
    /not permitted to access secret.csv/,
  );
});

test("templates are listed by category, and a name that two kinds have is the document", async () => {
  const { call } = open();
  expect(await call("read_office_template")).toMatch(
    /^Available templates.*\n\n## Academic\n[^]*\n## General\n- professional_report_template \(docx\): Professional_Report_Template\n/,
  );
  expect(await call("read_office_template", { template: "product_roadmap" })).toMatch(
    /^Template: product_roadmap \(Product Roadmap\)/,
  );
  // Every plain JavaScript object inherits a property named constructor, so a bare lookup by name
  // would find something that is no template.
  expect(await call("read_office_template", { template: "constructor" })).toBe(
    "Unknown template: constructor",
  );
});

describe("the mail merge", () => {
  test("the letters of this month do not take the place of last month's", async () => {
    const { merge, textOf } = open();
    // Writes the same file name each time with another date, so the second month collides with the
    // first. The spread input can add replace, which is the sole way past the refusal in this
    // test.
    const write = (month: string, input = {}) => {
      const values = { Date: month };
      return merge({ template: "memo_template", records: [{ filename: "Ada", values }], ...input });
    };
    await write("May");
    expect(await write("June")).toContain("would take the place of others, such as Ada.docx.");
    expect(await textOf("out/Ada.docx")).toContain("May");
    expect(await write("June", { replace: true })).toContain("Generated 1/1");
    expect(await textOf("out/Ada.docx")).toContain("June");
  });

  test("a CSV file gives one file a row, and its columns fill only placeholders", async () => {
    // Each name is a case of its own. memo differs from Memo only in case and gets -2, as some
    // file systems treat them as one; signs that a file name can't hold are dropped; ../notes must
    // not leave the folder; ??? leaves nothing and becomes document-005 after its place in the
    // list; Aux is a reserved device name on Windows; and 150 Cyrillic letters take 300 bytes in
    // UTF-8.
    const names = ["Memo", "memo", "Q3: Final?", "../notes", "???", "Aux", "Ж".repeat(150)];
    const csv = [
      "id,file,Author Name",
      ...names.map((name, index) => `7,${name},Author ${index}`),
    ].join("\n");
    const { merge, list, textOf, bytesOf } = open({ "people.CSV": csv });
    // Shared values fill what a row doesn't provide. The column Author Name wins over "Nobody",
    // while Report Date has no column and comes from here.
    const values = { "Author Name": "Nobody", "Report Date": "May" };

    // The data file decides the count of seven, not the one empty record passed beside it. Only
    // three files are listed in full, so a large merge doesn't flood the answer.
    expect(
      await merge({ dataFile: "people.CSV", filenameField: "file", values, records: [{}] }),
    ).toContain(
      [
        "Generated 7/7 docx files in out/.",
        ...["Memo", "memo-2", "Q3 Final"].map((name) => tag(`out/${name}.docx`)),
        "...and 4 more in out/.",
      ].join("\n"),
    );
    // toSorted compares character codes, which puts the hyphen first, capitals before the
    // underscore, and the Cyrillic name last.
    expect(list("out")).toEqual([
      "-notes.docx",
      "Memo.docx",
      "Q3 Final.docx",
      "_Aux.docx",
      "document-005.docx",
      "memo-2.docx",
      // File systems take 255 bytes.
      expect.stringMatching(/^Ж{90,}\.docx$/),
    ]);
    expect(await textOf("out/memo-2.docx")).toContain("Author 1 | **DATE** / May");
    // The column id holds 7, and "Confidential" contains the letters id. If columns replaced plain
    // text, the footer would read "Conf7ential".
    expect(partsOf(bytesOf("out/Memo.docx"))["word/footer1.xml"]).toContain("Confidential");
  });

  test("of two columns with one name, none is taken for the other", async () => {
    // Both pairs of columns share a name, but the two cities agree in each row while the two names
    // differ. So {{City}} has one answer and {{Name}} has two.
    const csv = "Name,City,Name,City\nAnn,Bath,Ben,Bath\nCal,Hull,Dan,Hull";
    const { merge, put, textOf } = open({ "orders.csv": csv });
    const letter = (name: string) => ({ paragraph: { children: [{ text: `${name}, {{City}}` }] } });
    const write = async (name: string) =>
      put(
        "letter.docx",
        await generateOfficeDocument({ sections: [{ children: [letter(name)] }] }),
      );
    const input = { template: "letter.docx", dataFile: "orders.csv", incomplete: false };
    await write("{{Name}}");
    // The answer names both columns with their numbers, and that spelling is what the template
    // uses in the next step.
    expect(await merge(input)).toMatch(
      /^Nothing was written yet\.\nNo value for: .*Name.*\n.*: Name \(column 1\), Name \(column 3\)$/m,
    );
    await write("{{Name (column 1)}}");
    // The file name may not come from an ambiguous column either. Without that field the files are
    // simply numbered.
    expect(await merge({ ...input, filenameField: "Name" })).toMatch(/^No file names in: Name$/m);
    expect(await merge(input)).toMatch(/^Generated 2\/2/);
    expect(await textOf("out/document-001.docx")).toBe("Ann, Bath");
  });

  test("a field and its column may spell a letter as one character or as several", async () => {
    // NFD splits letters such as ã into a base and its marks, in the header as well as in the
    // values, while the template and filenameField are spelled as in the source. Comparing the raw
    // characters would find neither column.
    const { merge, put, list, textOf } = open({ "khách.csv": "Mã,Tên\nK1,Ánh".normalize("NFD") });
    const letter = { paragraph: { text: "Gửi {{Tên}}" } };
    put("thư.docx", await generateOfficeDocument({ sections: [{ children: [letter] }] }));
    const input = { template: "thư.docx", dataFile: "khách.csv", incomplete: false };
    expect(await merge({ ...input, filenameField: "Mã" })).toMatch(/^Generated 1\/1/);
    expect(list("out")).toEqual(["K1.docx"]);
    // The value may come through in its split form, so the text is normalized before it is
    // compared.
    expect((await textOf("out/K1.docx")).normalize()).toBe("Gửi Ánh");
  });

  test("JSON records hold their values or a map of them, and one that fails costs one file", async () => {
    // The first record has its own filename and a map of values, and the third holds its value
    // directly, where true becomes the text "true". The fourth is no object at all but still
    // yields a file, named after the trimmed prefix and its place, budget-004.
    const records = [
      { filename: "a", values: { "[Notes]": "First" } },
      { id: "taken" },
      { id: 7, Notes: true },
      42,
    ];
    // The entry below out/taken.xlsx makes that path a folder, so writing the second record fails.
    // The others must still be written, which gives 3 of 4.
    const { merge, textOf } = open({
      "data.json": JSON.stringify(records),
      "out/taken.xlsx/file": "",
    });
    const result = await merge({
      kind: "xlsx",
      dataFile: "data.json",
      filenameField: "id",
      filenamePrefix: " budget ",
    });

    expect(result).toMatch(
      /^Generated 3\/4 xlsx files in out\/.\n1 failed:\n- #2: .*\n.*a.xlsx.*\n.*7.xlsx.*\n.*budget-004.xlsx" \/>\nIn the first file:\nNot filled in: .*\nAll its numbers are samples/,
    );
    expect(await textOf("out/a.xlsx")).toContain("First");
    expect(await textOf("out/7.xlsx")).toContain("true");
  });

  test("a long number in a JSON file keeps all its digits", () => {
    // The number is beyond 2^53, where JavaScript numbers no longer hold each integer, so
    // JSON.parse would change its last digits. Records therefore keep numbers as their written
    // digits, and even 3 arrives as "3".
    const [record] = parseOfficeBatchRecords('[{"Account": 12345678901234567890, "Pieces": 3}]');
    expect(record).toMatchObject({
      values: new Map([
        ["Account", "12345678901234567890"],
        ["Pieces", "3"],
      ]),
    });
  });

  test("a contract of the user is filled from a bank's CSV, once all of its fields fit", async () => {
    const { merge, put, textOf, list, bytesOf } = open();
    // With incomplete set to false the merge checks all fields before it writes a single file.
    const own = { template: "contract.docx", incomplete: false, filenameField: "Kunde" };
    const contract = await readForeignFile("contract.docx");
    put("contract.docx", contract);
    const csv = (header: string, ...rows: string[]) =>
      put("kunden.csv", Buffer.from([header, ...rows].join("\r\n"), "latin1"));

    // Brings up each kind of misfit at once: no column for the street, an empty contact in the
    // second record, and a telephone column that the contract has no place for.
    csv("Kunde;Telefon;Ansprechpartner", "Müller GmbH;030;Ann Bär", "Köhler KG;040;");
    expect(await merge({ ...own, dataFile: "kunden.csv" })).toBe(
      [
        "Nothing was written yet.",
        "No value for: [Straße]",
        "No value in some records for: [Ansprechpartner] (#2)",
        "No place in the template for: Telefon",
        'Correct that, or ask the user and pass "incomplete": true.',
      ].join("\n"),
    );
    // Now each field has a value, and straße fits [Straße] in spite of its case. Umsatz has no
    // place in the contract, but a spare column alone doesn't stop the merge. The line of bare
    // semicolons is no record, so two files result.
    csv(
      "Kunde;straße;Ansprechpartner;Umsatz",
      "Müller GmbH;Weg 1, Köln;Ann Bär;12,50",
      "Köhler KG;Markt 2;Bo;",
      ";;;",
    );
    expect(await merge({ ...own, dataFile: "kunden.csv" })).toMatch(/^Generated 2\/2 docx/);
    expect(list("out")).toEqual(["Köhler KG.docx", "Müller GmbH.docx"]);
    expect(await textOf("out/Müller GmbH.docx")).toContain(
      "zwischen Muster & Söhne GmbH und Müller GmbH, Weg 1, Köln, vertreten durch Ann Bär.",
    );
    // Besides the text only the document's properties differ, so styles, footnotes and the rest of
    // the contract are carried over unchanged.
    expect(changedParts(contract, bytesOf("out/Köhler KG.docx"))).toEqual([
      "docProps/core.xml",
      "word/document.xml",
    ]);
    expect(await merge({ ...own, template: "vertrag.docx", dataFile: "kunden.csv" })).toBe(
      "File not found: vertrag.docx",
    );
  });

  test("at most ten failures are listed", async () => {
    // The folder lies outside the app, so all twelve records fail for the same reason. The pattern
    // demands exactly ten lines and then "- ..." for the other two.
    const result = await open().merge({
      outputDir: "../out",
      records: Array.from({ length: 12 }, () => ({})),
    });
    expect(result).toMatch(
      /^Generated 0\/12 docx files in ..\/out\/.\n12 failed:\n(- #\d+: Unsafe path.*\n){10}- \.\.\.$/,
    );
  });

  test.each([
    [{ kind: "pdf" }, 'Invalid "kind": must be "docx", "pptx", or "xlsx".'],
    [
      { records: [] },
      'Provide either "records" (inline) or "dataFile" (a .json/.csv path in the project).',
    ],
    [{ dataFile: "no.csv" }, "Data file not found: no.csv"],
    [{ dataFile: "a.txt" }, "Unsupported data file type: a.txt (use .json or .csv)."],
    [{ dataFile: "empty.csv" }, "CSV data file is empty."],
    [{ dataFile: "header.csv" }, "No records to generate."],
    [{ dataFile: "split.csv" }, expect.stringContaining("more cells than the header: Rosa,2,400.")],
    [{ dataFile: "object.json" }, "Data file must be a JSON array of records."],
    [{ dataFile: "secrets.json" }, "secrets.json holds secrets, and the new file would show them."],
    [
      { dataFile: "many.csv" },
      "Too many records: 20001 (max 20000 per call). Split into multiple calls.",
    ],
  ])("%j is refused", async (input, refusal) => {
    // All cases share these files. many.csv has 20002 lines, one of them the header, which leaves
    // 20001 records, just one above the limit. In split.csv the amount 2,400 breaks into two
    // cells, so that row has three under a header of two.
    const files = {
      "a.txt": "",
      "empty.csv": "",
      "header.csv": "a\n",
      "split.csv": "Name,Amount\nJuan,950\nRosa,2,400\n",
      "object.json": "{}",
      "secrets.json": '[{ "token": "a1b2" }]',
      "many.csv": "a\n".repeat(20_002),
    };
    // toEqual compares plain strings as a whole and also accepts the stringContaining matcher, so
    // both kinds of expectation in the table work here.
    expect(await open(files).merge(input)).toEqual(refusal);
  });
});
