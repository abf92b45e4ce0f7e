/*
 * Checks the remarks that a model gets about an Office file, and in some tests the whole text that
 * is read from it. Most tests take a sample file, unpack it into texts by path, change or add some
 * markup and zip it again, so that each case differs from a real file in a few places. The helper
 * withParts does this where a part has to be added together with the relationship that leads to
 * it. Expected lists follow the order in which readRemarks collects its remarks.
 */
import { strToU8, zipSync } from "fflate";
import { expect, test } from "vitest";
import { readOfficeText } from "../parsing/parse-office-file.ts";
import { partsOf, readForeignFile, readWordSample } from "../test-support/office-files.ts";
import { readRemarks } from "./read-remarks.ts";

// Untouched samples show the plain forms: a change with its kind and text, a comment with the
// words it stands on or without them, and a comment on a cell with sheet and address.
test("comments and open changes are told with who made them and where, and what is not read", async () => {
  expect(readRemarks(await readForeignFile("contract.docx"))).toEqual([
    'Unknown Author added "-Vertrag"',
    'Unknown Author deleted "vertrag"',
    'Unknown Author added "Er verlängert sich um je ein weiteres Jahr."',
  ]);
  expect(readRemarks(await readWordSample("comments"))).toEqual([
    'Michael Williamson on "Ouch": A tachyon walks into a bar.',
    "Michael Williamson: Fin.",
  ]);
  expect(readRemarks(await readWordSample("tiny-picture"))).toEqual([
    "Pictures and equations that are not read here: 1",
  ]);
  expect(readRemarks(await readForeignFile("costs.xlsx"))).toEqual([
    "Somebody on Kosten 2026!C2: Ab Juli neuer Mietvertrag",
    "Somebody on Kosten 2026!C4: Porto laut Deutscher Post",
    "Chart on Kosten 2026",
  ]);
});

/** The file with more parts: each with the one that names it, and its type. */
async function withParts(
  file: "costs.xlsx" | "quarters.pptx",
  added: [owner: string, type: string, text: string][],
) {
  // The type serves as relationship id, as the end of the type address and as the file name at the
  // root of the archive: "comments" leads to comments.xml. Within one call each type may therefore
  // occur once, since a second text would overwrite the first. The owner has to be a relationship
  // part that the sample already has.
  const parts = partsOf(await readForeignFile(file));
  for (const [owner, type, text] of added) {
    const entry = `<Relationship Id="${type}" Type="http://x/${type}" Target="/${type}.xml"/></Relationships>`;
    parts[owner] = parts[owner]!.replace("</Relationships>", entry);
    parts[`${type}.xml`] = text;
  }
  const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
  return zipSync(Object.fromEntries(entries));
}

// The name and the comment stand in different parts: the presentation leads to the authors, the
// slide to its comments. The remark can name the author only if authorId 3 is found in that list.
test("so are the comments on a slide", async () => {
  const authors = '<p:cmAuthorLst><p:cmAuthor id="3" name="Ann"/></p:cmAuthorLst>';
  const comments =
    '<p:cmLst><p:cm authorId="3"><p:pos x="1" y="1"/><p:text>Zu alt?</p:text></p:cm></p:cmLst>';
  const file = await withParts("quarters.pptx", [
    ["ppt/_rels/presentation.xml.rels", "commentAuthors", authors],
    ["ppt/slides/_rels/slide2.xml.rels", "comments", comments],
  ]);
  expect(readRemarks(file)).toContain("Ann on Slide 2: Zu alt?");
});

test("the texts of a diagram are told, which no shape holds", async () => {
  // The empty point must leave no trace, so the result is "Plan / Build" without a separator in
  // front.
  const points = ["", "Plan", "Build"].map(
    (text) => `<dgm:pt><dgm:t><a:p><a:r><a:t>${text}</a:t></a:r></a:p></dgm:t></dgm:pt>`,
  );
  const data = `<dgm:dataModel><dgm:ptLst>${points.join("")}</dgm:ptLst></dgm:dataModel>`;
  const file = await withParts("quarters.pptx", [
    ["ppt/slides/_rels/slide2.xml.rels", "diagramData", data],
  ]);
  expect(readRemarks(file)).toContain("Diagram on Slide 2: Plan / Build");
});

test("a text over the cells of a sheet is told, and which slides are not shown", async () => {
  const box =
    "<x:wsDr><x:sp><x:txBody><a:p><a:r><a:t>Per 100</a:t></a:r></a:p></x:txBody></x:sp></x:wsDr>";
  const costs = await withParts("costs.xlsx", [
    ["xl/worksheets/_rels/sheet1.xml.rels", "drawing", box],
  ]);
  expect(readRemarks(costs)).toContain("Text box on Kosten 2026: Per 100");
  // The second half marks slide 2 as hidden by an attribute on its root. It compares the whole
  // list, so it also shows that the sample gives no remark but the one on unread objects.
  const parts = partsOf(await readForeignFile("quarters.pptx"));
  const slide = "ppt/slides/slide2.xml";
  parts[slide] = parts[slide]!.replace("<p:sld ", '<p:sld show="0" ');
  const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
  expect(readRemarks(zipSync(Object.fromEntries(entries)))).toEqual([
    "Pictures and equations that are not read here: 1 on Slide 1, 1 on Slide 2, 1 on Slide 3",
    "Slide 2 is hidden",
  ]);
});

test("a chart of a slide is told with its figures, as it shows them", async () => {
  // An empty value writes no point but still uses up its index, as charts do for a label that
  // spans several points.
  const list = (name: string, ...values: (string | number)[]) =>
    `<c:${name}>${values.map((value, at) => (value === "" ? "" : `<c:pt idx="${at}"><c:v>${value}</c:v></c:pt>`)).join("")}</c:${name}>`;
  // The inner level comes first, the outer one after it. The years have points at 0 and 2 only, so
  // the point at 1 has to take over 2025, which gives "2025 H2 950".
  const halves = list("lvl", "H1", "H2", "H1") + list("lvl", 2025, "", 2026);
  // The second series has no categories and a percent format, so its 0.25 has to be told as 25%
  // without a label.
  const series = [
    `<c:ser>${list("tx", "Rent")}<c:cat>${halves}</c:cat>${list("val", 900, 950, 990)}</c:ser>`,
    `<c:ser>${list("tx", "Share")}<c:val><c:formatCode>0%</c:formatCode>${list("numCache", 0.25)}</c:val></c:ser>`,
  ];
  const title = (text: string) => `<c:title><a:p><a:r><a:t>${text}</a:t></a:r></a:p></c:title>`;
  const axis = `<c:valAx>${title("in thousands")}</c:valAx>`;
  const chart = `<c:chartSpace><c:chart>${title("Costs")}${series.join("")}${axis}</c:chart></c:chartSpace>`;
  const file = await withParts("quarters.pptx", [
    ["ppt/slides/_rels/slide2.xml.rels", "chart", chart],
  ]);
  expect(readRemarks(file)).toContain(
    'Chart "Costs" on Slide 2 (in thousands): Rent: 2025 H1 900, 2025 H2 950, 2026 H1 990; Share: 25%',
  );
});

test("what a page shows across its text is told", async () => {
  const parts = partsOf(await readWordSample("tiny-picture"));
  const rels = "word/_rels/document.xml.rels";
  const entry = '<Relationship Id="h" Type="http://x/header" Target="h.xml"/>';
  // The pattern $& puts the matched closing tag back behind the new entry.
  parts[rels] = parts[rels]!.replace("</Relationships>", `${entry}$&`);
  parts["word/h.xml"] = '<w:hdr><v:shape><v:textpath string="DRAFT"/></v:shape></w:hdr>';
  const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
  // The first remark is about the picture in the sample, which another test covers, so it is cut
  // off here.
  expect(readRemarks(zipSync(Object.fromEntries(entries))).slice(1)).toEqual([
    'Across the pages: "DRAFT"',
  ]);
});

test("what a layout shows on its slides is told, and what else Word shows than the text says", async () => {
  const slides = partsOf(await readForeignFile("quarters.pptx"));
  // Each shape is 9 wide and begins at x. With -99 it ends at -90, left of the slide, where the
  // audience does not see it.
  const shapeOf = (x: number, words: string) =>
    `<p:sp><p:spPr><a:xfrm><a:off x="${x}" y="0"/><a:ext cx="9" cy="9"/></a:xfrm></p:spPr><p:txBody><a:p>${words}</a:p></p:txBody></p:sp>`;
  const shape = [
    shapeOf(0, "<a:r><a:t>In thousands</a:t></a:r>"),
    shapeOf(0, "<a:fld><a:t>7</a:t></a:fld>"),
    // A hint for those who make the slides.
    shapeOf(-99, "<a:r><a:t>Use blue</a:t></a:r>"),
  ].join("");
  // The filter passes over the relationships of the master, whose path has "_rels" after
  // "slideMasters/". The shapes go into the master, so each slide shows them unless it or its
  // layout opts out.
  const [master = ""] = Object.keys(slides).filter((path) => path.includes("slideMasters/slide"));
  slides[master] = slides[master]!.replace("</p:spTree>", `${shape}$&`);
  // Slide 2 opts out of these shapes, which is why the remark names slides 1 and 3 and does not
  // say "every slide".
  slides["ppt/slides/slide2.xml"] = slides["ppt/slides/slide2.xml"]!.replace(
    "<p:sld ",
    '<p:sld showMasterSp="0" ',
  );
  const letter = partsOf(await readWordSample("tiny-picture"));
  // Of the two date fields the second is locked and keeps its date. It must not be told, so the
  // expected list has one remark on a field.
  letter["word/document.xml"] = letter["word/document.xml"]!.replace(
    "<w:body>",
    '$&<w:altChunk r:id="x"/><w:p><w:fldSimple w:instr=" DATE "><w:r><w:t>1 May</w:t></w:r></w:fldSimple><w:fldSimple w:instr="DATE" w:fldLock="1"><w:r><w:t>2 May</w:t></w:r></w:fldSimple></w:p>',
  );
  const remarks = [slides, letter].flatMap((parts) => {
    const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
    return readRemarks(zipSync(Object.fromEntries(entries))).slice(1);
  });
  // The field with the slide number and the hint beside the slide are missing here on purpose:
  // only "In thousands" is left of the three shapes.
  expect(remarks).toEqual([
    "Behind the texts of Slide 1, Slide 3: In thousands",
    expect.stringMatching(/^Word also shows/),
    expect.stringMatching(/^"1 May" is a field/),
  ]);
});

test("what a program loads from elsewhere with a file is told", async () => {
  const parts = partsOf(await readWordSample("tiny-picture"));
  // Four of the six have to be told. The template under C:/ lies on the computer itself, and a
  // hyperlink is loaded only when somebody follows it. The others cover a web address and three
  // ways to write a network share.
  const links = [
    ["attachedTemplate", "https://a.example/t.dotm"],
    ["attachedTemplate", "file:///C:/Users/Ann/Normal.dotm"],
    ["image", "file://server/share/a.png"],
    ["image", String.raw`\\server\share\b.png`],
    ["attachedTemplate", String.raw`file:///\\server\share\c.dotm`],
    ["hyperlink", "https://b.example"],
  ].map(
    ([type, target], at) =>
      `<Relationship Id="x${at}" Type="http://x/${type}" Target="${target}" TargetMode="External"/>`,
  );
  const rels = "word/_rels/document.xml.rels";
  // A function as the replacement inserts the links literally, whatever characters they hold.
  parts[rels] = parts[rels]!.replace("</Relationships>", () => `${links.join("")}</Relationships>`);
  const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
  const told = readRemarks(zipSync(Object.fromEntries(entries))).slice(1);
  // The address is the fourth word of "Office programs load ...", hence the index 3.
  expect(told.map((remark) => remark.split(" ")[3])).toEqual([
    "https://a.example/t.dotm",
    "file://server/share/a.png",
    String.raw`\\server\share\b.png`,
    String.raw`file:///\\server\share\c.dotm`,
  ]);
});

test("ticks and crosses are read that are letters in a font of symbols", async () => {
  const slides = partsOf(await readForeignFile("quarters.pptx"));
  const slide = "ppt/slides/slide1.xml";
  const font = (name: string) => `<a:${name} typeface="Wingdings"/>`;
  // Here the sign is the bullet of a paragraph, so it has to be told beside the text "Food" and
  // not within it.
  const point = `<a:p><a:pPr>${font("buFont")}<a:buChar char="û"/></a:pPr><a:r><a:t>Food</a:t></a:r></a:p>`;
  // The same letter occurs alone and within a word, both in the symbol font. Only the one that
  // stands alone may become a tick, since "für alle" is plainly a text.
  const words = ["ü", "für alle"].map(
    (text) => `<a:r><a:rPr>${font("sym")}</a:rPr><a:t>${text}</a:t></a:r>`,
  );
  slides[slide] = slides[slide]!.replace("</p:txBody>", `${point}<a:p>${words.join("")}</a:p>$&`);
  const sheets = partsOf(await readForeignFile("costs.xlsx"));
  const [styles, texts] = ["xl/styles.xml", "xl/sharedStrings.xml"];
  // All fonts of the workbook are renamed, so it does not matter which of them the cell uses.
  sheets[styles] = sheets[styles]!.replaceAll(/(?<=<name val=")[^"]*/g, "Wingdings 2");
  // The first shared string becomes two runs, a struck P and a plain O. The signs are told in
  // brackets behind the letters, and the strike has to stay on the first of them.
  sheets[texts] = sheets[texts]!.replace(
    /<si>.*?<\/si>/s,
    "<si><r><rPr><strike/></rPr><t>P</t></r><r><t>O</t></r></si>",
  );
  const read = (kind: "pptx" | "xlsx", parts: typeof slides) => {
    const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
    return readOfficeText(kind, zipSync(Object.fromEntries(entries)));
  };
  expect(await read("pptx", slides)).toContain("- Food <!-- sign: ✗ -->\n✓für alle");
  expect(await read("xlsx", sheets)).toContain("~~P~~O (~~✓~~✗)");
});

test("what is printed around a sheet is told without its looks", async () => {
  const parts = partsOf(await readForeignFile("costs.xlsx"));
  const sheet = "xl/worksheets/sheet1.xml";
  // The centre holds a font, a colour and the word "Internal" with an escaped line end, the right
  // side a page number. Codes are removed, and "Page" with a number counts as saying nothing, so
  // "Internal" alone is left.
  parts[sheet] = parts[sheet]!.replace(
    /<oddHeader>.*?(?=<\/oddHeader>)/s,
    '<oddHeader>&amp;C&amp;"Arial,Bold"&amp;K01+000Internal_x000D_&amp;RPage &amp;P',
  );
  const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
  expect(readRemarks(zipSync(Object.fromEntries(entries)))).toContain(
    "Header of Kosten 2026 in print: Internal",
  );
});

test("a pivot table is named, since it does not follow its data", async () => {
  const pivot = '<pivotTableDefinition><location ref="A5:E11"/></pivotTableDefinition>';
  const file = await withParts("costs.xlsx", [
    ["xl/worksheets/_rels/sheet1.xml.rels", "pivotTable", pivot],
  ]);
  // The remark on the pivot table comes after those on comments and charts, so it is the last one.
  expect(readRemarks(file).at(-1)).toMatch(/^Kosten 2026!A5:E11 is a pivot table/);
});

// Both cases expect the same result: a row or column that is nearly without height or width counts
// as hidden. The first entry of each case serves only for the title.
test.each([
  ["hidden", 'hidden="true"', 'width="9" hidden="1"'],
  ["made as low or narrow as a line", 'ht="0.5"', 'width="0.1"'],
])("a model is told what somebody has %s in a workbook", async (_, ofRow, ofColumn) => {
  const parts = partsOf(await readForeignFile("costs.xlsx"));
  const change = (path: string, from: string | RegExp, to: string) =>
    (parts[path] = parts[path]!.replace(from, to));
  // The lookbehind skips to the state that follows the name of this sheet, so the other sheets
  // stay visible.
  change("xl/workbook.xml", /(?<="Hinweise".*)visible/, "hidden");
  const sheet = "xl/worksheets/sheet1.xml";
  const [name] = ofRow.split("=");
  // This swaps an attribute that row 2 already has, either "hidden" or "ht". Without it nothing
  // would change and the row would not be told.
  change(sheet, new RegExp(`(?<=<row r="2"[^>]*?)\\b${name}="[^"]*"`), ofRow);
  change(sheet, "</sheetData>", '$&<mergeCells><mergeCell ref="A3:A4"/></mergeCells>');
  // Columns 3 to 4 are C and D, which the remark names as C:D. The schema wants them before the
  // rows and merged cells after them.
  change(sheet, "<sheetData>", `<cols><col min="3" max="4" ${ofColumn}/></cols>$&`);
  const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
  const text = await readOfficeText("xlsx", zipSync(Object.fromEntries(entries)));
  // The pattern picks the lines of hidden rows, without their leading A, and the list entries that
  // end in "is hidden". Anything else that were told as hidden in these forms would make the list
  // too long.
  expect(text.match(/(?<=^A)\d.*hidden row|^- .*is hidden/gm)).toEqual([
    expect.stringMatching(/^2: Miete .*hidden row$/),
    "- Kosten 2026!C:D is hidden",
    "- The sheet Hinweise is hidden",
  ]);
  // A merged cell lies on it.
  expect(text).toMatch(/^A3: \w+ \|.*\nA4: \w+ \(hidden\) \|/m);
});
