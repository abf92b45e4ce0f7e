/*
 * Puts small pieces of WordprocessingML into a real package, zips it again, parses it and turns
 * the tree into text, so that the whole way from file to model is tested. Words that nobody sees
 * on the page must come out inside a "hidden:" comment, and words that are seen must not. The
 * second test asks the same of a header whose kind of page may not be in use.
 */
import { strToU8, zipSync } from "fflate";
import { expect, test } from "vitest";
import { officeTreeToText } from "../../model/to-markdown.ts";
import { partsOf, readWordSample } from "../../test-support/office-files.ts";
import { generateOfficeDocument, parseOfficeDocument } from "../index.ts";

const run = (look: string, text: string) =>
  `<w:r><w:rPr>${look}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`;
/**
 * The first run has no look of its own, so a look of the second hides "words" alone, while one of
 * the paragraph, row or cell hides "Pay " too.
 */
const paragraph = (look: string, text = "words") =>
  `<w:p>${run("", "Pay ")}${run(look, text)}</w:p>`;
const table = (look: string, cellLook: string, words: string) =>
  `<w:tbl><w:tblPr>${look}</w:tblPr><w:tr><w:tc><w:tcPr>${cellLook}</w:tcPr>${words}</w:tc></w:tr></w:tbl>`;
const inPlace = (look: string) => paragraph("").replace("<w:p>", `<w:p><w:pPr>${look}</w:pPr>`);
/**
 * 10 twentieths of a point is below the limit of 40, so the row hides even white words on blue,
 * which are seen without it.
 */
const flat = (markup: string) =>
  markup.replace("<w:tr>", '<w:tr><w:trPr><w:trHeight w:val="10" w:hRule="exact"/></w:trPr>');
const fill = (color: string) => `<w:shd w:val="clear" w:fill="${color}"/>`;
const white = '<w:color w:val="FFFFFF"/>';
const blue = '<w:color w:val="1F3864"/>';

/**
 * Note says nothing of hiding itself, so the chain of basedOn must be followed to Base. Dark
 * colours only a first row, which leaves the colour behind the text unknown: white words there
 * count as seen.
 */
const styles = `
  <w:style w:type="character" w:styleId="Base"><w:rPr><w:vanish/></w:rPr></w:style>
  <w:style w:type="character" w:styleId="Note"><w:basedOn w:val="Base"/></w:style>
  <w:style w:type="table" w:styleId="Dark"><w:tblStylePr w:type="firstRow"><w:tcPr>${fill("1F3864")}</w:tcPr></w:tblStylePr></w:style>`;

// A case without a third value expects seen text. Several stand in pairs around a limit: a line of
// exactly 10 hides its text, one of 240 doesn't.
test.each([
  ["hidden as such", paragraph("<w:vanish/>"), true],
  ["hidden by the style on which its own is based", paragraph('<w:rStyle w:val="Note"/>'), true],
  ["shown in spite of its style", paragraph('<w:rStyle w:val="Note"/><w:vanish w:val="0"/>')],
  ["too small", paragraph('<w:sz w:val="2"/>'), true],
  ["white on paper", paragraph(white), true],
  ["white on a mark", paragraph(`${white}<w:highlight w:val="blue"/>`)],
  ["blacked out", paragraph('<w:highlight w:val="black"/>'), true],
  ["white on blue", table("", fill("1F3864"), paragraph(white))],
  ["blue on blue", table("", fill("1F3864"), paragraph(blue)), true],
  ["below a merged cell", table("", "<w:vMerge/>", paragraph("")), true],
  ["in a merged cell", table("", '<w:vMerge w:val="restart"/>', paragraph(""))],
  ["without a width", paragraph('<w:w w:val="1"/>'), true],
  ["far below its line", paragraph('<w:position w:val="-3000"/>'), true],
  ["a little below its line", paragraph('<w:position w:val="-6"/>')],
  ["on a line without a height", inPlace('<w:spacing w:line="10" w:lineRule="exact"/>'), true],
  ["on a line of a height", inPlace('<w:spacing w:line="240" w:lineRule="exact"/>')],
  ["beside the page", inPlace('<w:ind w:left="-15000" w:right="15000"/>'), true],
  ["in a row without a height", flat(table("", fill("1F3864"), paragraph(white))), true],
  ["white on what a style may colour", table('<w:tblStyle w:val="Dark"/>', "", paragraph(white))],
])("a text that is %s reaches a model as what it is", async (_, markup, isHidden = false) => {
  const parts = partsOf(await readWordSample("tiny-picture"));
  const change = (path: string, from: RegExp, to: string) =>
    (parts[path] = parts[path]!.replace(from, to));
  change("word/document.xml", /(?<=<w:body>).*(?=<\/w:body>)/s, markup);
  change("word/styles.xml", /(?=<\/w:styles>)/, styles);
  const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
  const text = officeTreeToText(await parseOfficeDocument(zipSync(Object.fromEntries(entries))));
  // "Pay " is optional because it may stand before the comment or in it.
  expect(text).toMatch(isHidden ? /<!-- hidden: (?:Pay )?words -->/ : /(?<!hidden: )Pay words/);
});

test.each([
  ["default", "", "Header: Birch"],
  ["first", "", "<!-- hidden: Header: Birch -->"],
  ["first", "<w:titlePg/>", "Header: Birch"],
])("a header for %s pages with %j is read as %s", async (type, look, expected) => {
  const headers = { default: [{ paragraph: { text: "Birch" } }] };
  const parts = partsOf(await generateOfficeDocument({ sections: [{ headers, children: [] }] }));
  // The lazy group keeps what follows the type, so that the new element lands last inside the
  // section properties.
  parts["word/document.xml"] = parts["word/document.xml"]!.replace(
    /w:type="default"(.*?)(?=<\/w:sectPr>)/s,
    `w:type="${type}"$1${look}`,
  );
  const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
  const tree = await parseOfficeDocument(zipSync(Object.fromEntries(entries)));
  expect(officeTreeToText(tree)).toBe(expected);
});
