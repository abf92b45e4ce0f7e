/*
 * Checks that a link follows its text when an edit puts another address there. Each test builds a
 * file in memory, parses it, changes it, writes it again and then looks into the parts of the
 * result, so that the whole way from file to file is covered. Links come in several forms:
 * relationships of a document, a field within its text, a cell and a run on a slide. Where a form
 * can't be generated, the test writes it into the markup of a file before parsing.
 */
import ExcelJS from "exceljs";
import { strToU8, zipSync } from "fflate";
import { expect, test } from "vitest";
import { changeDocument } from "../edits/document.ts";
import { changePresentation } from "../edits/presentation.ts";
import { changeWorkbook } from "../edits/workbook.ts";
import { partsOf, readForeignFile, validationErrors } from "../test-support/office-files.ts";
import {
  generateOfficeDocument,
  generateOfficePresentation,
  generateOfficeWorkbook,
  parseOfficeDocument,
  parseOfficePresentation,
  parseOfficeWorkbook,
} from "./index.ts";

/**
 * Takes the targets of relationships marked as External, so links between the parts of the file
 * don't count. Target has to stand before TargetMode, and `[^>]*` keeps the match within one tag.
 */
const addressesIn = (bytes: Uint8Array) =>
  Object.entries(partsOf(bytes))
    .filter(([path]) => path.endsWith(".rels"))
    .flatMap(([, text]) => text.match(/(?<=Target=")[^"]*(?="[^>]*"External")/g) ?? []);

test.each([
  ["ann@a.md", "mailto:ann@a.md?subject=Ann", "bob@b.md", "mailto:bob@b.md"],
  ["a.md/pay", "http://www.a.md/pay/", "b.md/pay", "http://b.md/pay"],
  ["https://a.md", "https://a.md", "bob@b.md", "mailto:bob@b.md"],
  ["https://a.md/[Id]", "https://a.md/%5bId%5d", "https://a.md/é%20", "https://a.md/%C3%A9%20"],
  ["Pay here", "https://a.md/Pay", "b.md", "https://a.md/Pay"],
  ["ann@a.md", "mailto:ann@a.md", "our office", "mailto:ann@a.md"],
])(
  "after an edit of %j, which leads to %s, %j leads to %s",
  async (text, link, replace, expected) => {
    const children = [{ paragraph: { children: [{ text: "To " }, { text, link }] } }];
    const letter = await generateOfficeDocument({ sections: [{ children }] });
    const { tree } = changeDocument(await parseOfficeDocument(letter), [{ find: text, replace }]);
    const written = await generateOfficeDocument(tree);
    // The list must hold one address alone, so the former one may not remain beside it.
    expect(addressesIn(written)).toEqual([expected]);
    expect(await validationErrors(written, "docx")).toEqual([]);
  },
);

test("so does a link that is a field, as in files of older programs", async () => {
  const letter = await generateOfficeDocument({
    sections: [{ children: [{ paragraph: { text: "FIELD" } }] }],
  });
  const parts = partsOf(letter);
  const mark = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`;
  // The shown words stand between "separate" and "end"; the address is in the instruction before
  // them.
  const field = `${mark("begin")}<w:r><w:instrText> HYPERLINK "mailto:ann@a.md" </w:instrText></w:r>${mark("separate")}<w:r><w:t>ann@a.md</w:t></w:r>${mark("end")}`;
  parts["word/document.xml"] = parts["word/document.xml"]!.replace(/<w:r>.*FIELD.*?<\/w:r>/, field);
  const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
  const { tree } = changeDocument(await parseOfficeDocument(zipSync(Object.fromEntries(entries))), [
    { find: "ann@a.md", replace: "bob@b.md" },
  ]);
  const written = partsOf(await generateOfficeDocument(tree))["word/document.xml"];
  // The blanks around the instruction stay, as only the address within it is replaced. Its quotes
  // come back escaped.
  expect(written).toContain(" HYPERLINK &quot;mailto:bob@b.md&quot; ");
  expect(written).not.toContain("ann@a.md");
});

test("so do the addresses in cells and on slides", async () => {
  const book = new ExcelJS.Workbook();
  book.addWorksheet("A").getCell("B2").value = { text: "ann@a.md", hyperlink: "mailto:ann@a.md" };
  const file = new Uint8Array(await book.xlsx.writeBuffer());
  const { tree } = changeWorkbook(await parseOfficeWorkbook(file), [
    { cell: "B2", value: "bob@b.md" },
  ]);
  expect(addressesIn(await generateOfficeWorkbook(tree))).toEqual(["mailto:bob@b.md"]);

  const parts = partsOf(await readForeignFile("quarters.pptx"));
  const change = (path: string, from: RegExp, to: string) =>
    (parts[path] = parts[path]!.replace(from, to));
  // The link of these words sits in the properties of their run and names its address by the id
  // "x", which the relationship added below must share.
  change(
    "ppt/slides/slide1.xml",
    /<\/a:rPr><a:t>Drei neue Kunden/,
    '<a:hlinkClick r:id="x"/></a:rPr><a:t>a.md',
  );
  change(
    "ppt/slides/_rels/slide1.xml.rels",
    /(?=<\/Relationships>)/,
    '<Relationship Id="x" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/hyperlink" Target="https://a.md/" TargetMode="External"/>',
  );
  const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
  const slides = await parseOfficePresentation(zipSync(Object.fromEntries(entries)));
  const changed = changePresentation(slides, [{ find: "a.md", replace: "b.md" }]);
  // The scheme is taken over from the old address, its last slash isn't.
  expect(addressesIn(await generateOfficePresentation(changed.tree))).toEqual(["https://b.md"]);
});
