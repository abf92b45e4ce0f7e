/*
 * Edits office files in the app's code view and then checks the bytes on disk. The files are
 * written into a folder of a seeded app before its page opens, and the tests share that page and
 * folder, each working on a file of its own. A test clicks a file in the tree, edits it by keys
 * and buttons, saves, and reads the result back with tools other than the editor. What matters is
 * as much what stays untouched, such as styles, notes, line ends and footnotes, as what was typed.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import ExcelJS from "exceljs";
import { beforeAll, expect, test } from "vitest";
import {
  changedParts,
  partsOf,
  readPresentationSample,
  readWordSample,
  validationErrors,
} from "#host/office/documents/test-support/office-files.ts";
import { startJourney } from "./journey.ts";

const journey = startJourney();
let page: Page;
let folder: string;

const read = (name: string) => readFileSync(join(folder, name));
const open = (name: string) => page.locator(`[role=treeitem][data-path="a/${name}"]`).click();
const button = (name: string) => page.getByRole("button", { name, exact: true });
const cell = (text: string) => page.getByRole("gridcell", { name: text, exact: true });
/**
 * `dispatchEvent` returns false when a listener has called `preventDefault`, so false means that
 * the page would hold the user back.
 */
const mayClose = () =>
  page.evaluate(() => dispatchEvent(new Event("beforeunload", { cancelable: true })));

async function save(name: string): Promise<Buffer> {
  await button("Save").click();
  // The bullet goes away once the file is saved; read before that, the file might still hold its
  // old bytes.
  await page.getByText("•", { exact: true }).waitFor({ state: "detached" });
  return read(name);
}

/**
 * ExcelJS calculates nothing, so the results are written along with the formulas: 21*2 is 42 and
 * 21*3 is 63. The postcode is text, as a number would lose its leading zeros.
 */
async function writeWorkbook(path: string): Promise<void> {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("Orders");
  sheet.addRows([
    ["Postcode", "Count", "Double", "Day"],
    ["00501", 21, { formula: "B2*2", result: 42 }, new Date("2026-03-01T14:30Z")],
    ["Root", { formula: "PRODUCT(B2,3)", result: 63 }],
  ]);
  sheet.getCell("B2").border = { bottom: { style: "double" } };
  sheet.getCell("A2").note = "Ask Ann";
  sheet.getCell("A1").fill = { type: "pattern", pattern: "solid", fgColor: { argb: "FF1F3864" } };
  await workbook.xlsx.writeFile(path);
}

beforeAll(async () => {
  const app = await journey.studio.seedIdleApp("Slipway Sauna");
  // The first rows of the tree: only those in view exist.
  folder = join(app.folder, "a");
  mkdirSync(folder);
  await writeWorkbook(join(folder, "orders.xlsx"));
  writeFileSync(join(folder, "prices.tsv"), "Item\tPrice\r\nTowel, large\t4\r\n");
  writeFileSync(join(folder, "notes.docx"), await readWordSample("footnotes"));
  writeFileSync(join(folder, "deck.pptx"), await readPresentationSample());
  // An XLSX file is a ZIP archive with its directory at the end, so the first 900 bytes alone
  // can't be opened.
  writeFileSync(join(folder, "cut.xlsx"), read("orders.xlsx").subarray(0, 900));
  page = await journey.studio.open(`/chat?id=${app.chatId}&appId=${app.id}`);
  await button("Code").click();
});

test("a workbook from another program is calculated, and all of it follows an inserted row", async () => {
  const before = read("orders.xlsx");
  await open("orders.xlsx");
  await cell("21").click();
  // Bold is set before typing, so the test also shows that a new value keeps the format of its
  // cell.
  await page.keyboard.press("Control+b");
  await page.keyboard.type("50\n");
  // 50*2 in place of the stored 42 proves that the editor has calculated the formula itself.
  await cell("100").waitFor();
  await page.getByRole("rowheader", { name: "2", exact: true }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Insert row above" }).click();
  const after = await save("orders.xlsx");

  const workbook = await new ExcelJS.Workbook().xlsx.readFile(join(folder, "orders.xlsx"));
  const at = (address: string) => workbook.getWorksheet("Orders")!.getCell(address);
  // The old row 2 is now row 3, and the references have moved along: B2*2 became B3*2, and
  // PRODUCT(B2,3), now in B4, became PRODUCT(B3,3) with 150.
  expect(["A3", "B3", "C3", "D3", "B4"].map((address) => at(address).value)).toEqual([
    "00501",
    50,
    { formula: "B3*2", result: 100 },
    new Date("2026-03-01T14:30Z"),
    { formula: "PRODUCT(B3,3)", result: 150 },
  ]);
  expect(at("B3").style).toMatchObject({
    font: { bold: true },
    border: { bottom: { style: "double" } },
  });
  expect(at("A3").note).toBe("Ask Ann");
  // ExcelJS orders the elements of its font wrongly, and the bold copy of that font repeats it.
  const kindsOfError = async (bytes: Buffer) => new Set(await validationErrors(bytes, "xlsx"));
  // Sets leave aside how often an error occurs, so only a new kind of error fails here.
  expect(await kindsOfError(after)).toEqual(await kindsOfError(before));
});

test("cells go to and come from the system's clipboard, and a TSV file keeps its form", async () => {
  await open("prices.tsv");
  await cell("Towel, large").click();
  await page.keyboard.press("Shift+ArrowRight");
  await page.keyboard.press("Control+c");
  // Writing to the clipboard may end after the key press has returned, hence the poll.
  await expect
    .poll(() => page.evaluate(() => navigator.clipboard.readText()))
    .toBe("Towel, large\t4");
  await page.evaluate(() => navigator.clipboard.writeText("Soap\t=B2/2\r\n"));
  // Rows count from 0 here: 0 is the header and 1 the towel, so row 2 is the first free one.
  await page.locator('[data-row="2"][data-col="0"]').click();
  await page.keyboard.press("Control+v");
  await cell("Soap").waitFor();
  // B2 is the towel's price, so the formula gives 4/2, and the plain text file gets the value 2.
  // The comma stays unquoted and the lines still end in CRLF.
  expect(String(await save("prices.tsv"))).toBe("Item\tPrice\r\nTowel, large\t4\r\nSoap\t2\r\n");
});

test("an edited paragraph of a Word file keeps its footnotes", async () => {
  const before = read("notes.docx");
  await open("notes.docx");
  await page.locator("[data-area]").first().click();
  await page.keyboard.press("End");
  await page.keyboard.type(" Twice.");
  await button("Insert Table").click();
  // An unsaved change must hold the page back, and saving must lift that again.
  expect(await mayClose()).toBe(false);
  const after = await save("notes.docx");
  await expect.poll(mayClose).toBe(true);

  // A DOCX file has many parts; an edit of the text may rewrite only the one with the body.
  expect(changedParts(before, after)).toEqual(["word/document.xml"]);
  const body = partsOf(after)["word/document.xml"] ?? "";
  // The `s` flag lets the dot match line breaks too, so the table may follow the typed words at
  // any distance.
  expect(body).toMatch(/Twice\..*Header 1/s);
  expect(body.match(/<w:footnoteReference /g)).toHaveLength(2);
  expect(await validationErrors(after, "docx")).toEqual(await validationErrors(before, "docx"));
});

test("a presentation follows the keys, but not those typed into the composer", async () => {
  await open("deck.pptx");
  const current = () => page.locator("[aria-label=Slides] [aria-current=true]").innerText();
  await button("Present").click();
  await page.keyboard.press("Space");
  await page.keyboard.press("Escape");
  await expect.poll(current).toContain("Slide 2");
  // During the show Space has moved on to slide 2. Home, typed into the composer, must not lead
  // back, which the notes of slide 2 then confirm.
  await page.getByRole("textbox", { name: "Message", exact: true }).press("Home");
  await button("Notes").click();
  await page.getByText("Speaker Notes — Slide 2").waitFor();
});

test("a cut file shows an error and no editor", async () => {
  await open("cut.xlsx");
  await page.getByText("Not a readable XLSX file").waitFor();
});
