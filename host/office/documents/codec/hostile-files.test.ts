import ExcelJS from "exceljs";
import { strToU8, unzipSync, zipSync } from "fflate";
import { expect, test } from "vitest";
import { coverSlide } from "../model/slide-forms.ts";
import { readWordSample } from "../test-support/office-files.ts";
import {
  generateOfficePresentation,
  parseOfficeDocument,
  parseOfficePresentation,
  parseOfficeWorkbook,
} from "./index.ts";

const sample = await readWordSample("single-paragraph");

const withPart = (path: string, text: string) =>
  zipSync({ ...unzipSync(sample), [path]: strToU8(text) });
const withDocument = (text: string) => withPart("word/document.xml", text);

/** An archive whose only entry claims a size when unpacked. */
function claimingSize(size: number): Uint8Array {
  const bytes = Buffer.from(zipSync({ "_rels/.rels": new Uint8Array(400_000) }, { level: 0 }));
  bytes.writeUInt32LE(size, bytes.lastIndexOf("PK\x01\x02") + 24);
  return bytes;
}

test.each([
  ["is no archive", () => strToU8("Hello"), "invalid zip data"],
  ["is cut", () => sample.subarray(0, sample.length / 2), "invalid zip data"],
  ["has a password", () => Buffer.from("D0CF11E0A1B11AE1", "hex"), "has a password"],
  ["unpacks to too much", () => claimingSize(300e6), "more than 256 MB"],
  ["has an entry outside of it", () => withPart("../evil.xml", "<a/>"), "leaves the archive"],
  [
    "declares entities",
    () =>
      withDocument(
        '<!DOCTYPE d [<!ENTITY e SYSTEM "file:///etc/passwd">]><document>&e;</document>',
      ),
    "document type",
  ],
  ["has a cut part", () => withDocument("<w:document><w:body><w:p>"), "not well-formed"],
  ["has crossed tags", () => withDocument("<document><body></document></body>"), "not well-formed"],
  [
    "has no end of paragraphs",
    () => withDocument(`<document><body>${"<p/>".repeat(50_001)}</body></document>`),
    "more than 50,000 paragraphs",
  ],
  [
    "has a cell above columns without end",
    () => {
      const cell = '<tc><tcPr><gridSpan w:val="100000000"/></tcPr></tc>';
      return withDocument(`<document><body><tbl><tr>${cell}</tr></tbl></body></document>`);
    },
    "more than 100,000 columns",
  ],
  [
    "has a paragraph without end",
    () => {
      const run = `<r><t>${"a".repeat(50_001)}</t></r>`;
      return withDocument(`<document><body><p>${run + run}</p></body></document>`);
    },
    "more than 100,000 characters in one place",
  ],
  ["nests without end", () => withDocument("<a>".repeat(100_000)), "nested too deeply"],
])("a file that %s is refused", async (_, bytes, reason) => {
  await expect(parseOfficeDocument(bytes())).rejects.toThrow(
    new RegExp(`^Not a readable DOCX file: .*${reason}`),
  );
});

test("a small workbook that repeats a long text in many cells is refused", async () => {
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("Bomb").addRow(Array<string>(4000).fill("x".repeat(32_000)));
  const bytes = new Uint8Array(await workbook.xlsx.writeBuffer());
  await expect(parseOfficeWorkbook(bytes)).rejects.toThrow("It holds too much text");
});

test("a file of another office format is refused", async () => {
  await expect(parseOfficeWorkbook(sample)).rejects.toThrow("It holds no workbook");
});

test("a cell or a slide with a text without end is refused", async () => {
  const text = "a".repeat(100_001);
  const reason = "more than 100,000 characters in one place";
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("A").addRow([text]);
  const bytes = new Uint8Array(await workbook.xlsx.writeBuffer());
  await expect(parseOfficeWorkbook(bytes)).rejects.toThrow(reason);
  const slides = [coverSlide("A", "B", text, "D")];
  const presentation = await generateOfficePresentation({ slides });
  await expect(parseOfficePresentation(presentation)).rejects.toThrow(reason);
});
