/*
 * Checks that documents keep what they should when they are read, edited and written again. The
 * usual path is to unpack a sample with `partsOf`, put small pieces of markup into its main part,
 * `pack` it, parse it into a tree, change paragraphs of the tree and generate a file from it. The
 * result is then unpacked to look at its markup, or parsed once more to look at its text. Edited
 * paragraphs are tied to the source by `sourceId`, and `restOf`, `follows` and `joined` refer to
 * such ids. Every test makes its own tree, so none depends on another.
 */
import { strToU8, zipSync } from "fflate";
import mammoth from "mammoth";
import { expect, test } from "vitest";
import type { DocumentTree, Paragraph, Run } from "#bridge/shared/office/document-tree.ts";
import { noteSignOf } from "#bridge/shared/office/note-signs.ts";
import { collectOfficeText } from "#bridge/shared/office/text.ts";
import {
  changedParts,
  partsOf,
  readForeignFile,
  readWordSample,
  validationErrors,
} from "../../test-support/office-files.ts";
import { changeDocument } from "../../edits/document.ts";
import { generateOfficeDocument, parseDocumentToEdit, parseOfficeDocument } from "../index.ts";
import { readRemarks } from "../read-remarks.ts";

/**
 * Mammoth is a reader of its own, so a mistake that the parser and the generator share would still
 * show in its result.
 */
const toHtml = async (bytes: Uint8Array) =>
  (await mammoth.convertToHtml({ buffer: Buffer.from(bytes) })).value;

/**
 * Lists the paragraphs in the order of the document, those in table cells included, but not those
 * of a table within a cell. They are the objects of the tree and not copies, so tests edit the
 * tree by changing what they get here.
 */
function paragraphsOf(tree: DocumentTree): Paragraph[] {
  return tree.sections
    .flatMap(({ children }) => children)
    .flatMap((block) =>
      "table" in block
        ? block.table.rows.flatMap(({ cells }) => cells.flatMap((cell) => cell.children))
        : block,
    )
    .flatMap((block) => ("paragraph" in block ? block.paragraph : []));
}

/**
 * The sign that stands for a footnote within editable text. A test puts it between the words to
 * say where the note belongs.
 */
const footnote = (id: number) => noteSignOf("footnote", String(id));

/**
 * The reverse of `partsOf`: takes the text of each part by its path and zips it as UTF-8.
 */
const pack = (parts: Record<string, string>) =>
  zipSync(Object.fromEntries(Object.entries(parts).map(([path, text]) => [path, strToU8(text)])));

test.each([
  "comments",
  "simple-list",
  "strict-format",
  "tables",
  "text-box",
  "tiny-picture",
  "utf8-bom",
])("%s.docx is written back with the same body and parts", async (name) => {
  const original = await readWordSample(name);
  const written = await generateOfficeDocument(await parseOfficeDocument(original));
  // Cuts off what stands before the body. The main part counts as changed even without an edit, as
  // the last line of the test says, so only the body can be compared word for word.
  const body = (bytes: Uint8Array) =>
    partsOf(bytes)["word/document.xml"]?.split("<w:body>")[1]?.trim();
  expect(body(written)).toBe(body(original));
  expect(changedParts(original, written)).toEqual(["word/document.xml"]);
});

// `index` counts as `paragraphsOf` does, so the cells of a table count too. "Oh & ouch" also tests
// that a character with a meaning in XML is escaped.
test.each([
  { name: "footnotes", index: 0, edit: ["Ouch", "Oh & ouch"] },
  { name: "comments", index: 0, edit: ["Ouch", "Oh"] },
  { name: "simple-list", index: 1, edit: ["Banana", "Cherry"] },
  { name: "tables", index: 2, edit: ["Top right", "North east"] },
])(
  "an edit of the text of $name changes nothing else",
  async ({ name, index, edit: [from = "", to = ""] }) => {
    const original = await readWordSample(name);
    const tree = await parseOfficeDocument(original);
    const paragraph = paragraphsOf(tree)[index]!;
    // Puts the whole text into one plain run, as an editor does that knows only the words. The
    // look, the notes and the comments then have to be found again from the source paragraph, or
    // the HTML below would differ in more than the edited word.
    paragraph.children = [{ text: collectOfficeText(paragraph).join("").replace(from, to) }];
    const written = await generateOfficeDocument(tree);

    // The HTML has the ampersand in its escaped form, so the expected text needs it too.
    expect(await toHtml(written)).toBe(
      (await toHtml(original)).replace(from, to.replace("&", "&amp;")),
    );
    expect(changedParts(original, written)).toEqual(["word/document.xml"]);
  },
);

test.each(["comments", "footnotes"])("deleted paragraphs take their %s along", async (name) => {
  const original = await readWordSample(name);
  const tree = await parseOfficeDocument(original);
  // Only the sections are emptied. The tree still has its margins with the texts of the notes, so
  // these must go because nothing refers to them any longer.
  const written = await generateOfficeDocument({ ...tree, sections: [{ children: [] }] });
  expect(readRemarks(written)).toEqual([]);
  expect(
    collectOfficeText(await parseOfficeDocument(written))
      .join("")
      .trim(),
  ).toBe("");
  // Compares in one direction: each error of the written file must have been in the original,
  // which may have more, since some can disappear with the deleted paragraphs.
  expect(await validationErrors(original, "docx")).toEqual(
    expect.arrayContaining(await validationErrors(written, "docx")),
  );
});

// The first sentence has the note with "tachyon", the second the note with "Fin". In the last case
// the first sentence leaves its paragraph and turns up in a new one behind it, so its note now
// comes second.
test.each([
  { text: "No pets.", notes: ["tachyon"] },
  { text: "No fires.", notes: ["Fin"] },
  { text: " No fires.", notes: ["Fin"] },
  { text: "No dogs. No fires.", notes: ["tachyon", "Fin"] },
  { text: "", notes: [] },
  { text: "No fires.", added: "Then: No pets.", notes: ["Fin", "tachyon"] },
])('of "No pets. No fires.", "$text" keeps the notes $notes', async ({ text, added, notes }) => {
  const parts = partsOf(await readWordSample("footnotes"));
  const sentence = (own: string, id: number) =>
    `<w:r><w:t xml:space="preserve">${own}</w:t></w:r><w:r><w:footnoteReference w:id="${id}"/></w:r>`;
  // Replaces all of the body up to the section properties; the flag `s` lets the dot run over line
  // breaks. The footnotes part stays as it is, so the ids 1 and 2 still lead to real notes.
  parts["word/document.xml"] = parts["word/document.xml"]!.replace(
    /(?<=<w:body>).*(?=<w:sectPr)/s,
    `<w:p>${sentence("No pets.", 1)}${sentence(" No fires.", 2)}</w:p>`,
  );
  const tree = await parseOfficeDocument(pack(parts));
  // The new text has no signs for notes, so which notes stay has to follow from the words alone.
  paragraphsOf(tree)[0]!.children = [text];
  if (added) tree.sections[0]!.children.push({ paragraph: { text: added } });
  const { margins } = await parseOfficeDocument(await generateOfficeDocument(tree));
  // Without a match there is null and not an empty list, which is what the case without text
  // relies on.
  expect(
    collectOfficeText(margins)
      .join("")
      .match(/tachyon|Fin/g) ?? [],
  ).toEqual(notes);
});

test("a new line at the end of a page stands before its break, and the rest of a line can become a heading", async () => {
  const parts = partsOf(await readForeignFile("contract.docx"));
  // The size is in half points, so this is 9 points.
  const look = '<w:rPr><w:sz w:val="18"/></w:rPr>';
  const text = (own: string) => `<w:r>${look}<w:t xml:space="preserve">${own}</w:t></w:r>`;
  const line = `<w:body><w:p>${text("Rent. Term")}<w:r><w:br w:type="page"/></w:r></w:p>`;
  parts["word/document.xml"] = parts["word/document.xml"]!.replace("<w:body>", line);
  const tree = await parseOfficeDocument(pack(parts));
  const [first] = paragraphsOf(tree);
  first!.children = ["Rent."];
  const { sourceId } = first!;
  // The first addition takes over the rest of the split line as a heading. The second is a new
  // line behind the same source paragraph, which ended with the page break.
  const added = [{ restOf: sourceId, heading: "Heading2" }, { follows: sourceId }];
  // Inserts at 1 and then at 2, which gives the order "Rent.", " Term", "One year".
  for (const [at, own] of added.entries())
    tree.sections[0]!.children.splice(at + 1, 0, {
      paragraph: { ...own, children: [at === 0 ? " Term" : "One year"] },
    });
  const written = partsOf(await generateOfficeDocument(tree))["word/document.xml"]!;
  // Reduces the markup to its paragraphs, sizes, breaks and texts. The heading has no "sz", as its
  // style sets the size, while the new line has taken over that of its source. The break has moved
  // behind "One year"; had it stayed with "Rent.", the additions would stand on the next page.
  const shown = written.matchAll(/(?<=<w:)(?:p|sz|br)\b|(?<=<w:t\b[^>]*>)[^<]+/g);
  expect(Array.from(shown, ([each]) => each).join(" ")).toMatch(
    /^p sz Rent\. p  Term p sz One year br p /,
  );
});

// Moves the list place from the paragraphs into their style, so that at first both are items only
// through "ListParagraph".
test("a style can make a list, and a paragraph of that style can leave it", async () => {
  const parts = partsOf(await readWordSample("simple-list"));
  const document = parts["word/document.xml"]!;
  const place = /<w:numPr>.*?<\/w:numPr>/s.exec(document)![0];
  parts["word/document.xml"] = document.replaceAll(place, "");
  parts["word/styles.xml"] = parts["word/styles.xml"]!.replace(
    /(w:styleId="ListParagraph".*?<w:pPr>)/s,
    `$1${place}`,
  );
  const tree = await parseOfficeDocument(pack(parts));
  const isItem = ({ numbering }: Paragraph) => numbering !== undefined;
  expect(paragraphsOf(tree).map(isItem)).toEqual([true, true]);
  const [first, second] = paragraphsOf(tree);
  // The style would still make this paragraph an item, so the written file has to say outright
  // that it is in no list. Leaving the numbering out would not be enough.
  first!.numbering = undefined;
  // The reverse case: the paragraph gives up the style that made it an item but keeps its
  // `numbering`, which must now be written at the paragraph itself.
  Object.assign(second!, { style: undefined, heading: "Heading1" });
  const edited = await parseOfficeDocument(await generateOfficeDocument(tree));
  expect(paragraphsOf(edited).map(isItem)).toEqual([false, true]);
});

// Asks for the inner level in two ways, as a plain bullet and by a reference to an existing list.
// Neither may end up at a list that does not define level 1, because its item would have no sign.
test.each([{ bullet: { level: 1 } }, { numbering: { reference: "list_1", level: 1 } }])(
  "a new inner bullet has a sign also where the lists of the file have only outer ones: %j",
  async (place) => {
    const paragraph = { text: "Fruit", bullet: { level: 0 } };
    const parts = partsOf(
      await generateOfficeDocument({ sections: [{ children: [{ paragraph }] }] }),
    );
    // Cuts the levels 1 to 8 out of each design and leaves level 0.
    const inner = /<w:lvl w:ilvl="[1-8]".*?<\/w:lvl>/gs;
    parts["word/numbering.xml"] = parts["word/numbering.xml"]!.replaceAll(inner, "");
    const tree = await parseOfficeDocument(pack(parts));
    tree.sections[0]!.children.push({ paragraph: { text: "Apple", ...place } });
    const document = partsOf(await generateOfficeDocument(tree))["word/document.xml"]!;
    // The first id belongs to the paragraph that was there, the second to the added one. They
    // differ because a further list with all its levels had to be made.
    const [outer, own] = document.match(/<w:numId w:val="\d+"/g)!;
    expect(own).not.toBe(outer);
  },
);

// Adds several kinds of content at once to a file that has nothing of the sort, so that whatever
// they need in other parts has to be supplied along the way.
test("text beside a picture, a heading, a bullet and a table are added to a file that has none", async () => {
  const original = await readWordSample("tiny-picture");
  const tree = await parseDocumentToEdit(original);
  const [picture] = paragraphsOf(tree);
  expect(picture?.hasObjects).toBe(true);
  picture!.children = [{ text: "Logo", bold: true }];
  // U+0007 may not occur in XML 1.0, so it has to be dropped: the heading is expected as "Fruit"
  // alone.
  tree.sections[0]?.children.push(
    { paragraph: { heading: "Heading2", text: "Fruit\u0007" } },
    { paragraph: { bullet: { level: 0 }, alignment: "both", text: "Apple" } },
    { table: { rows: [{ cells: [{ children: [{ paragraph: { text: "A" } }] }] }] } },
  );
  const written = await generateOfficeDocument(tree);

  // The anchors at both ends make sure that nothing else is in the document. The new text stands
  // before the picture, which stays in its paragraph though the new children do not mention it.
  expect(await toHtml(written)).toMatch(
    /^<p><strong>Logo<\/strong><img [^>]+><\/p><h2>Fruit<\/h2><ul><li>Apple<\/li><\/ul><table>.*A.*<\/table>$/,
  );
  // The file need not be without errors, but the additions may not change which ones it has.
  expect(await validationErrors(written, "docx")).toEqual(await validationErrors(original, "docx"));
});

test("edited words keep the font and colour of their place, and take the new emphasis", async () => {
  const children = [
    { text: "Pay us ", size: 9 },
    { text: "ten euros", color: "FF0000", bold: true },
    { text: " today", font: { name: "Georgia" } },
  ];
  // Writes and reads the text once before the edit, so that the paragraph has a source whose look
  // can be taken over.
  const tree = await parseOfficeDocument(
    await generateOfficeDocument({ sections: [{ children: [{ paragraph: { children } }] }] }),
  );
  // "twenty " stands where "ten " was and takes its colour, but not its bold type, as the new text
  // does not ask for it. "euros" keeps the colour and becomes italic, and " now" gets the font of
  // " today". Emphasis comes from the edit, font, size and colour from the place.
  paragraphsOf(tree)[0]!.children = ["Pay us twenty ", { text: "euros", italic: true }, " now"];

  const edited = await parseOfficeDocument(await generateOfficeDocument(tree));
  expect(paragraphsOf(edited)[0]?.children).toEqual([
    { text: "Pay us ", size: 9 },
    { text: "twenty ", color: "FF0000" },
    { text: "euros", color: "FF0000", italic: true },
    { text: " now", font: { name: "Georgia" } },
  ]);
});

// The paragraph is cut into three pieces with a new one between them, and two of the cuts go
// through a link. Each piece with words of the link needs a link element of its own, since a link
// cannot reach over paragraphs.
test("links, notes and fonts stay beside their words when a paragraph is split", async () => {
  const original = await readWordSample("footnotes");
  const name = "word/document.xml";
  const link = `<w:hyperlink r:id="rId1"><w:r><w:rPr><w:color w:val="FF0000"/></w:rPr><w:t xml:space="preserve"> Ask Ann Lee</w:t></w:r></w:hyperlink></w:p>`;
  // Replaces only the first end of a paragraph, so the link is appended to the first one.
  const parts = Object.entries(partsOf(original)).map(([path, text]) => [
    path,
    strToU8(path === name ? text.replace("</w:p>", link) : text),
  ]);
  const tree = await parseOfficeDocument(zipSync(Object.fromEntries(parts)));
  const [first] = paragraphsOf(tree);
  const restOf = first!.sourceId;
  // The first piece keeps the `sourceId`, and the two later ones name it in `restOf`. "Today"
  // names nothing and so gets neither link nor colour.
  tree.sections[0]!.children = [
    { paragraph: { ...first, children: ["Ouch. Ask "] } },
    { paragraph: { text: "Today" } },
    { paragraph: { restOf, children: [{ text: "Ann", bold: true }] } },
    { paragraph: { restOf, children: ["Lee"] } },
  ];
  const written = partsOf(await generateOfficeDocument(tree))[name]!;
  // Leaves the bare names of the elements and the texts by stripping brackets and attributes. In
  // the expected order both notes stay around the full stop, and each of the three pieces has its
  // link and its colour.
  const shown = Array.from(
    written.matchAll(
      /<w:(?:p|b|color|hyperlink|footnoteReference)\b[^>]*>|(?<=<w:t\b[^>]*>)[^<]+/g,
    ),
    ([each]) => each.replaceAll(/<w:| [\w:]+="[^"]*"|\/?>/g, ""),
  );
  expect(shown.join(" ")).toBe(
    "p Ouch footnoteReference . footnoteReference hyperlink color  Ask  p Today p hyperlink b color Ann p hyperlink color Lee",
  );
});

// Each clause has a page break before it, a tab stop, a bookmark and a note, so it shows which of
// these go with the words and which stay with the line. The third clause is not in the edited tree
// and has to disappear with all that it has.
test("a paragraph stays the same where it is cut and pasted, or where another is begun before or behind it", async () => {
  const parts = partsOf(await readWordSample("footnotes"));
  const name = "word/document.xml";
  const stops =
    '<w:pPr><w:pageBreakBefore/><w:tabs><w:tab w:val="right" w:pos="9000"/></w:tabs></w:pPr>';
  const clause = (id: number) =>
    `<w:p>${stops}<w:bookmarkStart w:id="${id}" w:name="c${id}"/><w:r><w:t>Clause ${id}</w:t></w:r><w:r><w:footnoteReference w:id="${id}"/></w:r><w:bookmarkEnd w:id="${id}"/></w:p>`;
  parts[name] = parts[name]!.replace(
    /(?<=<w:body>).*(?=<w:sectPr)/s,
    clause(1) + clause(2) + clause(3),
  );
  const tree = await parseDocumentToEdit(pack(parts));
  const [first, second] = paragraphsOf(tree);
  const { sourceId } = second!;
  // The first clause was cut out of its line and pasted at the end. Before the second a new
  // paragraph was begun, so its line is empty and its words follow as `restOf`. "Clause 4" was
  // begun behind it.
  tree.sections[0]!.children = [
    { paragraph: { ...first, text: "", children: undefined } },
    { paragraph: { ...second, text: "", children: undefined } },
    { paragraph: { restOf: sourceId, follows: sourceId, text: `Clause 2${footnote(2)}` } },
    { paragraph: { follows: sourceId, text: "Clause 4" } },
    { paragraph: { follows: sourceId, text: `Clause 1${footnote(1)}` } },
  ];
  const bytes = await generateOfficeDocument(tree);
  const { margins } = await parseOfficeDocument(bytes);
  // The notes follow their clauses: the second clause now stands before the first, so "Fin." comes
  // before "tachyon".
  expect(collectOfficeText(margins).join("")).toMatch(/Fin\..*tachyon/s);
  const written = partsOf(bytes)[name]!;
  // The word boundary keeps `w:pPr` and `w:tabs` from counting as a paragraph and a tab.
  const shown = Array.from(
    written.matchAll(
      /<w:(p|tab|pageBreakBefore|bookmarkStart|footnoteReference)\b|(?<=<w:t\b[^>]*>)[^<]+/g,
    ),
    ([text, element]) => element ?? text,
  );
  // The emptied first line has only its tab stop, as page break and bookmark went along with
  // "Clause 1". The emptied second line keeps the page break, so that the page still begins there,
  // while the bookmark and the note are with "Clause 2". "Clause 4" gets the tab stop and neither
  // of the others.
  expect(shown.join(" ")).toBe(
    "p tab p pageBreakBefore tab p tab bookmarkStart Clause 2 footnoteReference p tab Clause 4 p pageBreakBefore tab bookmarkStart Clause 1 footnoteReference",
  );
});

test("a clause that was copied to another place, changed there and deleted here is the one that others refer to", async () => {
  const parts = partsOf(await readWordSample("footnotes"));
  const name = "word/document.xml";
  const rent = "The rent is 900 € a month.";
  parts[name] = parts[name]!.replace(
    /(?<=<w:body>).*(?=<w:sectPr)/s,
    `<w:p><w:bookmarkStart w:id="1" w:name="rent"/><w:r><w:t>${rent}</w:t></w:r><w:bookmarkEnd w:id="1"/></w:p><w:p><w:r><w:t>No pets.</w:t></w:r></w:p>`,
  );
  const tree = await parseDocumentToEdit(pack(parts));
  const [, pets] = paragraphsOf(tree);
  const text = rent.replace("900", "950");
  // The new paragraph does not say where it comes from. Only its words, the same but for 950
  // instead of 900, tie it to the deleted clause, whose bookmark it has to take over so that
  // references still find it.
  tree.sections[0]!.children = [{ paragraph: pets! }, { paragraph: { text } }];
  const written = partsOf(await generateOfficeDocument(tree))[name]!;
  expect(written).toMatch(/No pets\..*w:name="rent".*950/s);
});

/**
 * Builds a table of contents as one field over several paragraphs: the first line begins it, and
 * its result goes on until the end mark. Without a frame that mark stands in a line of its own.
 * With a frame, given by its opening tags, it stands behind "C", and the closing tags are added
 * here.
 */
async function packContents(frame = ""): Promise<Uint8Array> {
  const parts = partsOf(await readWordSample("footnotes"));
  const mark = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`;
  const start = `${mark("begin")}<w:r><w:instrText>TOC</w:instrText></w:r>${mark("separate")}`;
  const line = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
  const lines = frame ? [line("C") + mark("end")] : [line("C"), mark("end")];
  const write = (contents: string[]) =>
    contents.map((content) => `<w:p><w:pPr/>${content}</w:p>`).join("");
  const contents = write([start + line("A"), line("B"), ...lines]);
  // Without a frame the expression in brackets is the empty string, so no closing tags are
  // written.
  const body = frame + contents + (frame && "</w:sdtContent></w:sdt>") + write([line("Next")]);
  const path = "word/document.xml";
  return pack({ ...parts, [path]: parts[path]!.replace(/(?<=<w:body>).*(?=<w:sectPr)/s, body) });
}

/**
 * Lists the marks of the fields and the texts in the order of the document, which shows what
 * stands within the field and what outside.
 */
function showFields(bytes: Uint8Array): string {
  const shown = /(?<=fldCharType=")\w+|(?<=<w:t\b[^>]*>)[^<]+/g;
  return partsOf(bytes)["word/document.xml"]!.match(shown)!.join(" ");
}

// The five paragraphs are "A", "B", "C", the line with only the end mark, and "Next". Whichever of
// them are edited, moved or deleted, the marks have to stay complete and in order, since a field
// without its end would take in the text behind it.
test.each<[string, (lines: Paragraph[]) => Paragraph[], string]>([
  [
    "a text in the line below it",
    ([a, b, c, end, next]) => [a!, b!, c!, { ...end, text: "Preface" }, next!],
    "begin separate A B C end Preface Next",
  ],
  [
    "the line below it deleted",
    ([a, b, c, , next]) => [a!, b!, c!, next!],
    "begin separate A B C end Next",
  ],
  [
    "its first line last, and one elsewhere",
    ([a, b, c, end, next]) => [c!, a!, end!, next!, b!],
    "begin separate C A end Next B",
  ],
  ["all its lines deleted", ([, , , end, next]) => [end!, next!], "Next"],
])("a table of contents with %s holds its own lines alone", async (_change, edit, expected) => {
  const tree = await parseDocumentToEdit(await packContents());
  tree.sections[0]!.children = edit(paragraphsOf(tree)).map((paragraph) => ({ paragraph }));
  expect(showFields(await generateOfficeDocument(tree))).toBe(expected);
});

test("a table of contents in a frame ends there, also when a model deletes its last line", async () => {
  const tree = await parseOfficeDocument(await packContents("<w:sdt><w:sdtContent>"));
  // "C" shares its paragraph with the end mark here. When the line goes, the mark has to survive
  // behind "B", or "Next" would become a part of the table.
  const edited = changeDocument(tree, [{ find: "C", replace: "" }]).tree;
  expect(showFields(await generateOfficeDocument(edited))).toBe("begin separate A B end Next");
});

// `joined` names the paragraph whose words were taken into this one. Its bookmark and note come
// along to its sentence, but its paragraph properties do not, so the result has one "p" and one
// "jc".
test("notes stay at their sentences when paragraphs are joined or go on", async () => {
  const parts = partsOf(await readWordSample("footnotes"));
  const name = "word/document.xml";
  const clause = (text: string, id: number) =>
    `<w:p><w:pPr><w:jc w:val="right"/></w:pPr><w:bookmarkStart w:id="${id}" w:name="c${id}"/><w:r><w:t>${text}</w:t></w:r><w:r><w:footnoteReference w:id="${id}"/></w:r><w:bookmarkEnd w:id="${id}"/></w:p>`;
  parts[name] = parts[name]!.replace(
    /(?<=<w:body>).*(?=<w:sectPr)/s,
    clause("Rooms.", 1) + clause("Rent.", 2),
  );
  const tree = await parseDocumentToEdit(pack(parts));
  const [first, second] = paragraphsOf(tree);
  const text = `Rooms.${footnote(1)} Rent.${footnote(2)} Pets.`;
  const joined = { ...first, joined: [second!.sourceId!], children: [text] };
  tree.sections[0]!.children = [{ paragraph: joined }];
  const written = partsOf(await generateOfficeDocument(tree))[name]!;
  const shown = written.matchAll(
    /(?<=<w:)(?:p|jc|bookmarkStart|footnoteReference)\b|(?<=<w:t\b[^>]*>)[^<]+/g,
  );
  // Three spaces in a row are two from joining and the one that was typed between the sentences,
  // which stands before the second bookmark.
  expect(Array.from(shown, ([each]) => each).join(" ")).toBe(
    "p jc bookmarkStart Rooms. footnoteReference   bookmarkStart Rent. footnoteReference  Pets.",
  );
});

test("a note goes with the words that it stands behind, and is copied with them", async () => {
  const original = await readWordSample("footnotes");
  const tree = await parseDocumentToEdit(original);
  const [first] = paragraphsOf(tree);
  const [tachyon, fin] = [footnote(1), footnote(2)];
  // The first note stands between the word and the full stop, the second behind the full stop.
  expect(collectOfficeText(first).join("")).toBe(`Ouch${tachyon}.${fin}`);
  first!.children = [`Hey.${fin}`];
  // Uses the sign of one note twice, in a paragraph that never had it. Each use has to become a
  // note of its own with the same text.
  tree.sections[0]!.children.push({ paragraph: { text: `Ouch${tachyon} ouch${tachyon}!` } });
  const written = await generateOfficeDocument(tree);
  const { margins = [] } = await parseOfficeDocument(written);
  // `after` is the text of the paragraph up to the sign, which shows where each note ended up.
  // Entries without it are left out.
  expect(
    margins
      .filter(({ kind, after }) => kind === "footnote" && after)
      .map(({ after, children }) => `${after}: ${collectOfficeText(children).join("").trim()}`),
  ).toEqual([
    "Hey.: Fin.",
    "Ouch: A tachyon walks into a bar.",
    "Ouch ouch: A tachyon walks into a bar.",
  ]);
  expect(await validationErrors(original, "docx")).toEqual(
    expect.arrayContaining(await validationErrors(written, "docx")),
  );
});

// WordprocessingML keeps the properties of a section, except the last one, in the last paragraph
// of that section. When this paragraph is deleted, they have to move to the one before, or both
// sections would become one with the page of the second.
test("a section keeps its page and header when its last paragraph is deleted", async () => {
  // In twentieths of a point: 15,840 is 11 inches and 12,240 is 8.5 inches.
  const pageSize = { width: 15_840, height: 12_240, orientation: "landscape" };
  const say = (text: string) => ({ paragraph: { text } });
  const sections = [
    { pageSize, headers: { default: [say("Head")] }, children: [say("One"), say("Two")] },
    { children: [say("Three")] },
  ];
  const tree = await parseOfficeDocument(
    await generateOfficeDocument({ title: "A & B", sections }),
  );
  tree.sections[0]?.children.pop();

  const written = await generateOfficeDocument(tree);
  const edited = await parseOfficeDocument(written);
  expect(edited.sections.map(collectOfficeText)).toEqual([["One"], ["Three"]]);
  expect(edited).toMatchObject({ title: "A & B", sections: [{ pageSize }, {}] });
  expect(partsOf(written)["word/document.xml"]).toContain("headerReference");
});

// `showingPlcHdr` says that the field shows only its prompt, which Word would replace as a whole
// at the next click. Once there is a real text, this mark and the style of the prompt have to go,
// while the field and its title stay.
test("a text within a form field of Word changes, and the field stays, but no longer asks for it", async () => {
  const parts = partsOf(await readForeignFile("contract.docx"));
  const [sign, grey] = ["<w:showingPlcHdr/>", '<w:rStyle w:val="Prompt"/>'];
  const field = `<w:sdt><w:sdtPr><w:alias w:val="Kunde"/>${sign}</w:sdtPr><w:sdtContent><w:p><w:r><w:rPr>${grey}</w:rPr><w:t>Firma Alt</w:t></w:r></w:p></w:sdtContent></w:sdt>`;
  parts["word/document.xml"] = parts["word/document.xml"]!.replace("<w:body>", `<w:body>${field}`);
  const tree = await parseOfficeDocument(pack(parts));
  const change = { find: "Firma Alt", replace: "Firma Neu" };
  const written = await generateOfficeDocument(changeDocument(tree, [change]).tree);
  // Compares the whole main part, so it also shows that nothing else in it has changed.
  expect(partsOf(written)["word/document.xml"]).toBe(
    parts["word/document.xml"]
      .replace(/Firma Alt/, "Firma Neu")
      .replace(sign, "")
      .replace(grey, "")
      .replace("<w:t>Firma", '<w:t xml:space="preserve">Firma'),
  );
});

// In a merged column the first cell has "restart" and those below it a bare `vMerge`. Word hides
// what is in the cells below, so a text written there is lost to the reader unless the cell begins
// anew.
test("what is written into a cell that a merged one covers is seen", async () => {
  const parts = partsOf(await readForeignFile("contract.docx"));
  const row = (merge: string, text: string) =>
    `<w:tr><w:tc><w:tcPr>${merge}</w:tcPr><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc></w:tr>`;
  const [start, goesOn] = ['<w:vMerge w:val="restart"/>', "<w:vMerge/>"];
  const table = `<w:tbl>${row(start, "Paid")}${row(goesOn, "")}${row(goesOn, "old")}</w:tbl>`;
  parts["word/document.xml"] = parts["word/document.xml"]!.replace("<w:body>", `<w:body>${table}`);
  const tree = await parseOfficeDocument(pack(parts));
  const [, second, third] = paragraphsOf(tree);
  second!.children = [{ text: "Open" }];
  third!.children = third!.children!.map((run) => ({ ...(run as Run), text: "older" }));
  const written = partsOf(await generateOfficeDocument(tree))["word/document.xml"]!;
  // The second cell was empty and got a text, so it now restarts. The third already had a hidden
  // text, which was merely changed, so it stays covered.
  expect(written.match(/<w:vMerge.*?>/g)).toEqual([start, start, goesOn]);

  // A new row among merged ones belongs to them, unless it has a text there.
  const rowsBelow = ["", "Open"].map((text) => ({ after_row: "Paid", cells: [text] }));
  const longer = changeDocument(await parseOfficeDocument(pack(parts)), rowsBelow).tree;
  const rows = partsOf(await generateOfficeDocument(longer))["word/document.xml"]!;
  // Both rows are put directly below "Paid", one after the other, so the later one with "Open"
  // ends up above the empty one. "Open" restarts the merged cell, and the new empty row and the
  // two old ones go on with it.
  expect(rows.match(/<w:vMerge.*?>/g)).toEqual([start, start, goesOn, goesOn, goesOn]);
});

// The name of a family stands only in the first of its merged rows. If that row is deleted, the
// next member has to take over the name and the restart, or would slide into the family above. If
// all members of a family go, its name goes too and does not pass to the next.
test.each([
  { deleted: ["Lucie"], left: ["Savy|Nadia", "|Kevin", "Morel|Alain"] },
  { deleted: ["Nadia", "Kevin"], left: ["Morel|Lucie", "|Alain"] },
])("who is left without $deleted stays in his family", async ({ deleted, left }) => {
  const parts = partsOf(await readForeignFile("contract.docx"));
  const cell = (text: string, merge = "") =>
    `<w:tc><w:tcPr>${merge}</w:tcPr><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`;
  const row = (family: string, name: string) =>
    `<w:tr>${cell(family, family ? '<w:vMerge w:val="restart"/>' : "<w:vMerge/>")}${cell(name)}</w:tr>`;
  const rows = [row("Savy", "Nadia"), row("", "Kevin"), row("Morel", "Lucie"), row("", "Alain")];
  const body = `<w:body><w:tbl>${rows.join("")}</w:tbl>`;
  parts["word/document.xml"] = parts["word/document.xml"]!.replace("<w:body>", body);
  const changes = deleted.map((name) => ({ delete_row: name }));
  const { tree } = changeDocument(await parseOfficeDocument(pack(parts)), changes);
  const [written = ""] =
    /<w:tbl>.*?<\/w:tbl>/s.exec(
      partsOf(await generateOfficeDocument(tree))["word/document.xml"]!,
    ) ?? [];
  const found = written.match(/<w:tr>.*?<\/w:tr>/gs)?.map((each) => {
    const [family, name] = [...each.matchAll(/<w:t>(.*?)<\/w:t>/g)].map(([, text]) => text);
    // A row restarts the merge exactly when it shows the name of a family.
    expect(each.includes('w:val="restart"')).toBe(family !== "");
    return `${family}|${name}`;
  });
  expect(found).toEqual(left);
});

// Refusing a tracked insertion removes all that stands within it. Words typed behind it therefore
// belong outside, while a change in the midst of the inserted words remains a part of the
// insertion.
test("what is typed behind the insertion of somebody else is not refused with that", async () => {
  const parts = partsOf(await readForeignFile("contract.docx"));
  const inserted = '<w:ins w:author="Omar"><w:r><w:t>with guests</w:t></w:r></w:ins>';
  const line = `<w:body><w:p><w:r><w:t xml:space="preserve">18, </w:t></w:r>${inserted}</w:p>`;
  parts["word/document.xml"] = parts["word/document.xml"]!.replace("<w:body>", line);
  const edit = async (text: string) => {
    const tree = await parseOfficeDocument(pack(parts));
    paragraphsOf(tree)[0]!.children = [{ text }];
    return partsOf(await generateOfficeDocument(tree))["word/document.xml"];
  };
  // The insertion is expected letter by letter as it was, followed by a plain run with only the
  // new words.
  expect(await edit("18, with guests and children")).toContain(
    `${inserted}<w:r><w:t xml:space="preserve"> and children</w:t></w:r></w:p>`,
  );
  expect(await edit("18, with one guest")).toMatch(/<w:ins .*with one guest.*<\/w:ins><\/w:p>/);
});

// Both paragraphs are without text, but the one with the break counts as having an object, which
// tells the two apart.
test("a page break is no empty line", async () => {
  const parts = partsOf(await readForeignFile("contract.docx"));
  const lines = '<w:body><w:p/><w:p><w:r><w:br w:type="page"/></w:r></w:p>';
  parts["word/document.xml"] = parts["word/document.xml"]!.replace("<w:body>", lines);
  const paragraphs = paragraphsOf(await parseOfficeDocument(pack(parts)));
  expect(paragraphs.slice(0, 2).map(({ hasObjects }) => hasObjects)).toEqual([undefined, true]);
});

// An empty paragraph keeps its look at its mark, and text typed there takes its size from it. 18
// half points are 9 points and are used; 8 are 4 points, which serves as a distance and not as a
// size for reading. The bold type of the mark is taken over in neither case.
test.each([
  { name: "an empty line", size: 18, look: '<w:rPr><w:sz w:val="18"/></w:rPr>' },
  { name: "a line that is only a distance", size: 8, look: "<w:rPr/>" },
])("what is typed into $name has the size that it is to have", async ({ size, look }) => {
  const parts = partsOf(await readForeignFile("contract.docx"));
  const line = `<w:body><w:p><w:pPr><w:rPr><w:b/><w:sz w:val="${size}"/></w:rPr></w:pPr></w:p>`;
  parts["word/document.xml"] = parts["word/document.xml"]!.replace("<w:body>", line);
  const tree = await parseOfficeDocument(pack(parts));
  paragraphsOf(tree)[0]!.children = [{ text: "Lee" }];
  expect(partsOf(await generateOfficeDocument(tree))["word/document.xml"]).toContain(
    `<w:r>${look}<w:t xml:space="preserve">Lee</w:t></w:r></w:p>`,
  );
});

test("a line that becomes a heading has the size of its style", async () => {
  const text = [{ text: "Rent", size: 9, color: "FF0000" }];
  const tree = await parseOfficeDocument(
    await generateOfficeDocument({ sections: [{ children: [{ paragraph: { children: text } }] }] }),
  );
  // A size at the words themselves would override that of the heading style, so the 9 points have
  // to go. The colour stays, as edited words keep it from their place.
  Object.assign(paragraphsOf(tree)[0]!, { heading: "Heading1", children: [{ text: "Rent" }] });
  const edited = await parseOfficeDocument(await generateOfficeDocument(tree));
  expect(paragraphsOf(edited)[0]?.children).toEqual([{ text: "Rent", color: "FF0000" }]);
});

/**
 * A raised "2" is read as the character "²", so the text for this paragraph begins with "120 m²".
 */
const exponent = '<w:r><w:rPr><w:vertAlign w:val="superscript"/></w:rPr><w:t>2</w:t></w:r>';
const link =
  '<w:hyperlink w:anchor="a"><w:r><w:rPr><w:color w:val="0000FF"/></w:rPr><w:t>2</w:t></w:r></w:hyperlink>';

// Words typed at the end of special markup could easily fall into it and be raised or linked as
// well. The markup is expected unchanged, and the new words in a run of their own without a look.
test.each([
  { name: "an exponent", markup: exponent, sign: "²" },
  { name: "a link", markup: link, sign: "2" },
])("what is typed behind $name is none", async ({ markup, sign }) => {
  const parts = partsOf(await readForeignFile("contract.docx"));
  const line = `<w:body><w:p><w:r><w:t>120 m</w:t></w:r>${markup}</w:p>`;
  parts["word/document.xml"] = parts["word/document.xml"]!.replace("<w:body>", line);
  const tree = await parseOfficeDocument(pack(parts));
  paragraphsOf(tree)[0]!.children = [{ text: `120 m${sign} in Lahore` }];
  expect(partsOf(await generateOfficeDocument(tree))["word/document.xml"]).toContain(
    `${markup}<w:r><w:t xml:space="preserve"> in Lahore</w:t></w:r></w:p>`,
  );
});

// `field` is the text that the field still shows, or undefined when it was turned into plain text.
// An edit of the result itself ends the field, as the next update would undo it; words around it
// leave it alone. "1500" and "2.500" change the number that one reads, so the field goes, while
// the merge field in "2/500" stays.
test.each([
  // What programs make anew when they open the file, and what then stands around it.
  { from: "Lahore, 500", to: "Lahore, 1500", field: undefined },
  { from: "Lahore, 500", to: "Lahore, 500 at noon", field: "500" },
  { from: "500", to: "Sum: 500, net", field: "500" },
  { from: "Lahore, 500", to: "Lahore, 2.500", field: undefined, code: "REF _Ref1 \\r" },
  { from: "Lahore, 500", to: "Lahore, 2/500", field: "500", code: "MERGEFIELD No" },
])("$to is seen also when fields are updated", async ({ from, to, field, code }) => {
  const parts = partsOf(await readForeignFile("contract.docx"));
  const run = (content: string) => `<w:r>${content}</w:r>`;
  const sign = (type: string) => run(`<w:fldChar w:fldCharType="${type}"/>`);
  const before = from === "500" ? "" : run(`<w:t xml:space="preserve">Lahore, </w:t>`);
  const result = run("<w:t>500</w:t>");
  const codeRun = run(`<w:instrText>${code ?? "DATE"}</w:instrText>`);
  const long = `${sign("begin")}${codeRun}${sign("separate")}${result}${sign("end")}`;
  const short = `<w:fldSimple w:instr="${code ?? "=SUM(ABOVE)"}">${result}</w:fldSimple>`;
  // A field can be written with separate marks around its code and result or as one element, and
  // both forms have to behave alike.
  for (const markup of [long, short]) {
    const body = `<w:body><w:p>${before}${markup}</w:p>`;
    const changed = {
      ...parts,
      "word/document.xml": parts["word/document.xml"]!.replace("<w:body>", body),
    };
    const tree = await parseOfficeDocument(pack(changed));
    const [paragraph] = paragraphsOf(tree);
    paragraph!.children = [{ text: to }];
    const written = await generateOfficeDocument(tree);
    const [first = ""] = /<w:p>.*?<\/w:p>/s.exec(partsOf(written)["word/document.xml"]!) ?? [];
    // There is one group for each form. Of the two, the one that matched is taken below; when the
    // field is gone, neither is, which gives undefined.
    const fieldText = /"separate".*?<w:t.*?>(.*?)<.*"end"|<w:fldSimple.*?<w:t.*?>(.*?)</.exec(
      first,
    );
    expect(fieldText?.slice(1).find(Boolean)).toBe(field);
    // Whatever became of the field, the reader must see exactly the text that was asked for.
    expect(collectOfficeText(paragraphsOf(await parseOfficeDocument(written))[0]).join("")).toBe(
      to,
    );
  }
});

test("a reference to a clause that is gone stays as the text that it shows", async () => {
  const parts = partsOf(await readForeignFile("contract.docx"));
  const target = (name: string) =>
    `<w:p><w:bookmarkStart w:id="90" w:name="${name}"/><w:r><w:t>${name}</w:t></w:r><w:bookmarkEnd w:id="90"/></w:p>`;
  const run = (content: string) => `<w:r>${content}</w:r>`;
  const sign = (type: string) => run(`<w:fldChar w:fldCharType="${type}"/>`);
  const field = (name: string) =>
    `${sign("begin")}${run(`<w:instrText>REF ${name} \\r</w:instrText>`)}${sign("separate")}${run("<w:t>2.1</w:t>")}${sign("end")}`;
  const kept = `<w:p>${field("Rent")}</w:p>`;
  const linked = (content: string) => `<w:hyperlink w:anchor="Term">${content}</w:hyperlink>`;
  // Has the field twice, on its own and within a link, since a field has to be found at both
  // depths.
  const lost = (content: string) => `<w:p>${content}${linked(content)}</w:p>`;
  const body = `<w:body>${target("Rent")}${target("Term")}${kept}${lost(field("Term"))}`;
  parts["word/document.xml"] = parts["word/document.xml"]!.replace("<w:body>", body);
  const header = Object.keys(parts).find((path) => path.startsWith("word/header"))!;
  // `$&` puts the matched closing tag back behind the added paragraph.
  parts[header] = parts[header]!.replace("</w:hdr>", `${lost(field("Term"))}$&`);
  const tree = await parseOfficeDocument(pack(parts));
  // Deletes the paragraph with the bookmark "Term", to which the fields in the body and in the
  // header refer.
  tree.sections[0]!.children.splice(1, 1);
  const written = partsOf(await generateOfficeDocument(tree));
  // Only the field gives way to its text "2.1", in the header as well; the link around the second
  // one stays. The field that refers to "Rent" is expected untouched.
  const text = lost(run("<w:t>2.1</w:t>"));
  expect(written["word/document.xml"]).toContain(`<w:body>${target("Rent")}${kept}${text}`);
  expect(written[header]).toContain(`${text}</w:hdr>`);
});

// The numbers are those to be written into the three captions and the reference; undefined stands
// for a deleted caption. `counted` lists what the remaining fields show. A caption keeps its field
// only where Word would count to the same number: with 1, 3, 4 it would count 1, 2, 3, so the last
// two captions become plain text.
test.each([
  { numbers: [undefined, 1, 2, 1], counted: ["1", "2", "Figure 1"] },
  { numbers: [1, 3, 4, 3], counted: ["1", "Figure 3"] },
  { numbers: [1, 2, 3, 3], counted: ["1", "2", "3", "Figure 3"] },
])(
  "figures $numbers have these numbers also when Word counts them",
  async ({ numbers, counted }) => {
    const parts = partsOf(await readForeignFile("contract.docx"));
    const field = (code: string, text: string | number) =>
      `<w:fldSimple w:instr=" ${code} "><w:r><w:t>${text}</w:t></w:r></w:fldSimple>`;
    const captions = [1, 2, 3].map((number) => {
      const text = `<w:r><w:t>Figure </w:t></w:r>${field("SEQ Figure \\* ARABIC", number)}`;
      return `<w:p><w:bookmarkStart w:id="9${number}" w:name="_Ref${number}"/>${text}<w:bookmarkEnd w:id="9${number}"/></w:p>`;
    });
    const reference = `<w:p>${field("REF _Ref2 \\h", "Figure 2")}</w:p>`;
    const body = `<w:body>${captions.join("")}${reference}`;
    parts["word/document.xml"] = parts["word/document.xml"]!.replace("<w:body>", body);
    const tree = await parseOfficeDocument(pack(parts));
    const paragraphs = paragraphsOf(tree);
    for (const [at, number] of numbers.entries())
      paragraphs[at]!.children = [{ text: `Figure ${number}` }];
    // The paragraphs were listed before, so taking the first caption out does not shift the
    // positions used above. The text with "undefined" that was put into it goes with it.
    if (!numbers[0]) tree.sections[0]!.children.shift();
    const written = await generateOfficeDocument(tree);
    const markup = partsOf(written)["word/document.xml"]!;
    const fields = markup.match(/<w:fldSimple.*?<\/w:fldSimple>/gs) ?? [];
    expect(fields.map((each) => each.replaceAll(/<.*?>/g, ""))).toEqual(counted);
    const texts = paragraphsOf(await parseOfficeDocument(written)).map((each) =>
      collectOfficeText(each).join(""),
    );
    // Whether by a field or as plain text, each caption and the reference must show the number
    // that was chosen.
    expect(texts.filter((text) => text.startsWith("Figure"))).toEqual(
      numbers.flatMap((number) => (number ? `Figure ${number}` : [])),
    );
  },
);

test("a field shows and keeps the text that Word takes from another part of the file", async () => {
  const parts = partsOf(await readForeignFile("contract.docx"));
  const put = (path: string, before: string, markup: string) =>
    (parts[path] = parts[path]!.replace(before, markup + before));
  // Builds a field that is bound to a value in another part. The "100 EUR" in it is an outdated
  // copy; Word shows the bound value instead when it opens the file.
  const field = (id: string, xpath: string) => {
    const binding = `<w:dataBinding w:storeItemID="${id}" w:xpath="${xpath}"/>`;
    const content = "<w:sdtContent><w:r><w:t>100 EUR</w:t></w:r></w:sdtContent>";
    return `<w:p><w:sdt><w:sdtPr>${binding}<w:text/></w:sdtPr>${content}</w:sdt></w:p>`;
  };
  const title = field(
    "{6C3C8BC8-F283-45AE-878A-BAB7291924A1}",
    "/ns1:coreProperties[1]/ns0:title[1]",
  );
  put("docProps/core.xml", "</dc:title>", "Offer");
  put("word/header1.xml", "</w:hdr>", title);
  const row = `<w:tr><w:tc>${field("{A}", "/offer[1]/price[2]")}</w:tc></w:tr>`;
  // A repeating section with a binding of its own surrounds the row, so the second field is found
  // only by going through it.
  const list = `<w:sdtPr><w:dataBinding/><w:repeatingSection/></w:sdtPr><w:sdtContent>${row}</w:sdtContent>`;
  put("word/document.xml", "<w:sectPr", `${title}<w:tbl><w:sdt>${list}</w:sdt></w:tbl>`);
  const relation = (type: string, target: string) =>
    `<Relationship Id="${type}" Type="http://a/${type}" Target="${target}"/>`;
  // The data is reached by relations: from the document to the offer, and from there to the
  // properties with the id "{A}" that the binding names.
  put("word/_rels/document.xml.rels", "</Relationships>", relation("customXml", "../offer.xml"));
  parts["offer.xml"] = "<offer><price>100 EUR</price><price>900 EUR</price></offer>";
  parts["props.xml"] = '<d:item xmlns:d="urn:d" d:itemID="{A}"/>';
  const props = relation("customXmlProps", "props.xml");
  parts["_rels/offer.xml.rels"] = `<Relationships>${props}</Relationships>`;
  const tree = await parseOfficeDocument(pack(parts));
  // The texts come from the bound parts and not from the copies. The path asks for the second
  // price, hence 900 and not 100.
  expect(paragraphsOf(tree).slice(-2).flatMap(collectOfficeText)).toEqual(["Offer", "900 EUR"]);

  const edit = async (...changes: Parameters<typeof changeDocument>[1]) =>
    partsOf(await generateOfficeDocument(changeDocument(tree, changes).tree));
  // Here the title is changed wherever it is shown, so the change can go into the bound part
  // itself. Of the two prices, only the second may change.
  const both = await edit(
    { find: "Offer", replace: "Order", all: true },
    { find: "900 EUR", replace: "800 EUR" },
  );
  expect(both["docProps/core.xml"]).toContain("<dc:title>Order</dc:title>");
  expect(both["offer.xml"]).toContain("<price>100 EUR</price><price>800 EUR</price>");
  // The header still shows the title of the file.
  paragraphsOf(tree).at(-2)!.children = ["Order"];
  const one = await edit();
  expect(one["docProps/core.xml"]).toContain("<dc:title>Offer</dc:title>");
  // The body had three bindings: the title, the repeating section and the price. The changed title
  // has lost its own, or Word would put "Offer" back; the other two remain.
  expect(one["word/document.xml"]!.match(/dataBinding/g)).toHaveLength(2);
});

test("words with a reading above them, emoji and what old programs see otherwise are read and kept", async () => {
  const run = (content: string) => `<w:r>${content}</w:r>`;
  const choice = (newer: string, older: string) =>
    `<mc:AlternateContent><mc:Choice xmlns:w16se="http://schemas.microsoft.com/office/word/2015/wordml/symex" Requires="w16se">${newer}</mc:Choice><mc:Fallback>${older}</mc:Fallback></mc:AlternateContent>`;
  // The characters of the ruby base are the text, and the reading above them is not read as part
  // of it. The emoji has a newer form that old programs do not know, with the plain character to
  // fall back on. The last piece says something different in each form, and the newer one counts.
  const [word, smile, clause] = [
    run(
      `<w:ruby><w:rt>${run("<w:t>かんじ</w:t>")}</w:rt><w:rubyBase>${run("<w:t>漢字</w:t>")}</w:rubyBase></w:ruby>`,
    ),
    run(choice(`<w16se:symEx w16se:char="1F600"/>`, "<w:t>😀</w:t>")),
    choice(run("<w:t>, or 900 euros</w:t>"), run("<w:t>.</w:t>")),
  ];
  const parts = partsOf(await readForeignFile("contract.docx"));
  parts["word/document.xml"] = parts["word/document.xml"]!.replace(
    "<w:body>",
    `<w:body><w:p>${word}${smile}${clause}</w:p>`,
  );
  const tree = await parseOfficeDocument(pack(parts));
  const [first] = paragraphsOf(tree);
  expect(collectOfficeText(first).join("")).toBe("漢字😀, or 900 euros");

  // Puts words between the reading and the emoji and changes the number behind them, so both
  // special elements have to survive whole with a new run between them.
  first!.children = ["漢字の本😀, or 90 euros"];
  const markup = partsOf(await generateOfficeDocument(tree))["word/document.xml"];
  expect(markup).toContain(`${word}<w:r><w:t xml:space="preserve">の本</w:t></w:r>${smile}`);
  expect(markup).toContain(", or 90 euros");
});

// `Requires` names the extension that a program must know to show the first form; otherwise it
// shows the fallback. The first namespace is one that Word knows, the second is not. Reading the
// other form would show a text that the user of the file never sees.
test.each([
  ["http://schemas.microsoft.com/office/word/2010/wordprocessingShape", "Pay Mallory"],
  ["http://schemas.microsoft.com/office/word/2099/wordml", "Pay Oak"],
])("of several forms, the one is read that programs show: %s", async (extension, shown) => {
  const forms = (choice: string, fallback: string) =>
    `<mc:AlternateContent><mc:Choice xmlns:q="${extension}" Requires="q">${choice}</mc:Choice><mc:Fallback>${fallback}</mc:Fallback></mc:AlternateContent>`;
  const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
  const paragraph = (text: string) => `<w:p>${run(text)}</w:p>`;
  const parts = partsOf(await readForeignFile("contract.docx"));
  // Has the choice within a paragraph and also around whole paragraphs, and the same form must be
  // read at both places.
  parts["word/document.xml"] = parts["word/document.xml"]!.replace(
    /<w:body>.*<\/w:body>/s,
    `<w:body><w:p>${forms(run("Pay Mallory"), run("Pay Oak"))}</w:p>${forms(paragraph("Pay Mallory"), paragraph("Pay Oak"))}</w:body>`,
  );
  const tree = await parseOfficeDocument(pack(parts));
  expect(collectOfficeText(tree.sections)).toEqual([shown, shown]);
});

test("a text box changes together with the paragraph around it, for old and new programs", async () => {
  const original = await readWordSample("text-box");
  const tree = await parseOfficeDocument(original);
  const [box] = tree.margins ?? [];
  const [text] = collectOfficeText(box);
  expect([box?.kind, text?.trim()]).toEqual(["textBox", expect.stringMatching(/\w/)]);
  const written = await generateOfficeDocument(
    changeDocument(tree, [{ find: text!, replace: "Neue Anschrift" }]).tree,
  );
  const markup = partsOf(written)["word/document.xml"];
  expect(markup).toContain("Neue Anschrift");
  // The box has its text once for new programs and once for old ones. The old words may be left in
  // neither form, or the two would show different texts.
  expect(markup).not.toContain(text);
});

// Covers Hebrew with and without a chosen side, Latin words in a Hebrew list, and a sentence that
// begins with a Latin name. "IBM" on its own, "12" in the table and that sentence all end up on
// the right, though their first letters alone would not put them there.
test("Hebrew runs from right to left, in tables too, and is aligned to the side that was chosen", async () => {
  const say = (text: string, alignment?: string) => ({ paragraph: { text, alignment } });
  const table = { rows: [{ cells: [{ children: [say("מחיר")] }, { children: [say("12")] }] }] };
  const item = (text: string) => ({ paragraph: { text, bullet: { level: 0 } } });
  const list = [item("בנק לאומי"), item("IBM")];
  const texts = [say("סך הכול: 5 ש״ח."), say("שלום", "left"), say("Hello", "right"), ...list];
  const children = [...texts, say("IBM משלמת ל-Dell 500 ₪."), { table }];
  const written = await generateOfficeDocument({ sections: [{ children }] });

  const tree = await parseOfficeDocument(written);
  expect(tree.sections[0]?.children.at(-1)).toMatchObject({ table: { isMirrored: true } });
  const alignments = () => paragraphsOf(tree).map(({ alignment }) => alignment);
  // Of the eight paragraphs, only the one that asked for it is on the left; "Hello" is on the
  // right by choice.
  expect(alignments()).toEqual(["right", "left", ...Array<string>(6).fill("right")]);
  const xml = partsOf(written)["word/document.xml"] ?? "";
  // `bidi` turns a paragraph, `rtl` a run and `bidiVisual` the order of the columns in a table.
  expect(xml.match(/<w:(?:bidi|rtl|bidiVisual)\/>/g)).toHaveLength(12);
  // Or "Hello" would run from right to left in the LibreOffice of a Hebrew system.
  expect(partsOf(written)["word/styles.xml"]).toContain("<w:pPrDefault/>");
  expect(await validationErrors(written, "docx")).toEqual([]);

  paragraphsOf(tree)[1]!.alignment = "right";
  const edited = partsOf(await generateOfficeDocument(tree))["word/document.xml"];
  // In a paragraph from right to left, Word takes "left" as the side where lines begin, which is
  // the right one. The alignment therefore has to be written the other way round.
  expect(edited).toContain('<w:bidi/><w:jc w:val="left"/>');
});
