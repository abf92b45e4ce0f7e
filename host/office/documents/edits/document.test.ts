/*
 * Tests how changes that quote a Word document as Markdown are applied to it. A test builds a file
 * from blocks, Markdown or raw markup, or takes a sample, and hands it with its changes to one
 * helper, which reads, changes, writes and reads it again. What comes back is compared as
 * Markdown, or as the markup of the written file where looks, bookmarks or fields matter that
 * Markdown does not show. Several changes in one call work one after another, so a later one may
 * quote what an earlier one has written. Most files are made in memory, and no test shares one
 * with another.
 */
import { strToU8, zipSync } from "fflate";
import { expect, test } from "vitest";
import type {
  DocumentBlock,
  Paragraph,
  ParagraphBlock,
} from "#bridge/shared/office/document-tree.ts";
import { mapTexts } from "#host/base/map-texts.ts";
import { buildDocxFromToolInput } from "../builders/docx.ts";
import { generateOfficeDocument, parseOfficeDocument } from "../codec/index.ts";
import { officeTreeToText } from "../model/to-markdown.ts";
import {
  partsOf,
  readWordSample,
  readForeignFile,
  validationErrors,
} from "../test-support/office-files.ts";
import { changeDocument, type DocumentChange } from "./document.ts";

/**
 * The text comes from reading the written bytes again, not from the changed tree, so a loss in
 * writing is noticed as well as a wrong change. Without changes this is a plain round trip, which
 * the test of a note without text uses to read its sample. As the function is async, an error of
 * changeDocument arrives as a rejection, hence the "rejects" in the tests. Messages in "replaced"
 * are dropped here; a test that needs them calls changeDocument itself.
 */
async function change(file: Uint8Array, ...changes: DocumentChange[]) {
  const tree = await parseOfficeDocument(file);
  const written = await generateOfficeDocument(changeDocument(tree, changes).tree);
  return { written, text: officeTreeToText(await parseOfficeDocument(written)) };
}

/**
 * The look is spread before the children, so it adds style, alignment or numbering but can not
 * replace the text. The paragraph has a single run, which is bold as a whole or not at all.
 */
const words = (text: string, bold = false, look: Paragraph = {}): DocumentBlock => ({
  paragraph: { ...look, children: [{ text, bold }] },
});
const rowOf = (...texts: string[]) => ({
  cells: texts.map((text) => ({ children: [words(text)] })),
});
const bullet = { numbering: { reference: "list_1" } };
/**
 * Paragraphs with the same reference are counted as one list even where others stand between them:
 * Mix, an inner Salt and Bake are read as 1, a bullet and 2. A test that needs two separate lists
 * has to use two references.
 */
const counted = { numbering: { reference: "steps", isOrdered: true } };

// Each row has the quote, its replacement and an excerpt of the text afterwards. The rows come in
// pairs that look alike but differ in the file: "2. Term" is typed in bold, so "3. End" below it
// becomes a bold text, while "2. Bake" has its number from a list, so "3. Eat" becomes the next
// item. Likewise "- Gas" in a cell stays a text with a hyphen, as a cell of a Markdown table has
// no room for list lines.
test.each([
  // A number that somebody has typed is a part of the text.
  ["**2. Term**", "**3. Term**", "**3. Term**"],
  ["2. Term", "2. Term\n3. End", "**2. Term**\n\n**3. End**"],
  ["**31. Dezember 2026**", "**1. Januar 2027**", "**1. Januar 2027**"],
  ["2. Bake", "2. Bake\n3. Eat", "2. Bake\n3. Eat"],
  ["- Figs", "- Figs\n- *Nuts*\n\nThat is all.", "- Figs\n- *Nuts*\n\nThat is all.\n\n1. Mix"],
  ["  - Salt", "  - Salt\n  - Oil", "1. Mix\n  - Salt\n  - Oil\n2. Bake"],
  ["- Apples\n- Figs", "1. Apples\n2. Figs\n3. Nuts", "1. Apples\n2. Figs\n3. Nuts"],
  ["2. Bake", "- Bake", "  - Salt\n- Bake"],
  ["- Apples\n- Figs", "Apples and figs.", "\n\nApples and figs.\n\n1. Mix"],
  ["# Fruit", "Fruit", "m.\n\nFruit\n\n- Apples"],
  ["Gas", "- Gas\n- Oil", "| - Gas / - Oil | 9 € |"],
  ["| Rent | 50 € |\n| Gas | 9 € |", "| Rent | 55 € |\n| Gas | 9 € |", "| Rent | 55 € |"],
  ["2*3*4 m", "2*3*5 m", "Size*: 2*3*5 m."],
  [": 2*3*4", ": - 5, not **2*3**", "Size*: - 5, not **2*3** m."],
  ["**2. Te", "**2. Fi", "**2. Firm**"],
  ["The end.", "# The end", "# The end"],
  ["The end.", "~~The~~ An end.", "~~The~~ An end."],
])("%j becomes %j as the Markdown that it is", async (find, replace, expected) => {
  // The order matters to the expected excerpts. Salt stands between Mix and Bake, so that the
  // numbered list is interrupted by an inner bullet and still counts Bake as 2. The asterisks in
  // "Size*: 2*3*4 m." are characters of the text and must come back as such, next to paragraphs
  // that are really bold.
  const children = [
    words("2. Term", true),
    words("31. Dezember 2026", true),
    words("Size*: 2*3*4 m."),
    words("Fruit", false, { heading: "Heading1" }),
    words("Apples", false, bullet),
    words("Figs", false, bullet),
    words("Mix", false, counted),
    words("Salt", false, { numbering: { reference: "list_1", level: 1 } }),
    words("Bake", false, counted),
    words("The end."),
    { table: { rows: [rowOf("Rent", "50 €"), rowOf("Gas", "9 €")] } },
  ];
  const file = await generateOfficeDocument({ sections: [{ children }] });
  expect((await change(file, { find, replace })).text).toContain(expected);
  // A replacement equal to the quote must be refused for each row. This also proves that the quote
  // was found and understood as what the file has: were "**2. Term**" read with another look than
  // the paragraph has, the same words would count as a change.
  await expect(change(file, { find, replace: find })).rejects.toThrow("changes nothing");
});

// Lines with one newline between them belong to one paragraph, and a blank line begins another. A
// replaced line stays a line of its paragraph as long as it is text, also with a typed number:
// "Ring 1\n2. Stock" gives four lines. A sign of a heading or bullet can not stand inside a
// paragraph, so "## Ring" splits the address into Ada, the heading and Berlin, with blank lines
// around it.
test.each([
  ["Ada\nRing 1\nBerlin", "Bob\nc/o Eve\nRing 2\nRome", "Bob\nc/o Eve\nRing 2\nRome\n\nHello"],
  ["Ada\nRing 1", "Bob", "Bob\nBerlin\n\nHello"],
  ["Berlin\n\nHello", "Rome\n\n2 May\n\nHello", "Ada\nRing 1\nRome\n\n2 May\n\nHello"],
  ["Ring 1", "Ring 1\n2. Stock", "Ada\nRing 1\n2. Stock\nBerlin\n\nHello"],
  ["Ring 1", "Ring 1\n1. Stock", "Ada\nRing 1\n1. Stock\nBerlin\n\nHello"],
  ["Ring 1", "2. Stock\nTop 5", "Ada\n2. Stock\nTop 5\nBerlin\n\nHello"],
  ["Hello", "Bob\n1. Stock\nRome\n\nBye", "Ada\nRing 1\nBerlin\n\nBob\n1. Stock\nRome\n\nBye"],
  ["Ring 1", "", "Ada\nBerlin\n\nHello"],
  ["Ring 1", "- Ring 1\n- Ring 2", "Ada\n\n- Ring 1\n- Ring 2\n\nBerlin\n\nHello"],
  ["Ring 1", "## Ring", "Ada\n\n## Ring\n\nBerlin\n\nHello"],
  ["Ring 1", "Ring 1\n- Keys", "Ada\nRing 1\n\n- Keys\n\nBerlin\n\nHello"],
  ["Ada", "## Ada", "## Ada\n\nRing 1\nBerlin\n\nHello"],
  ["Berlin\n\nHello", "Berlin\nItaly\n\nHello", "Ada\nRing 1\nBerlin\nItaly\n\nHello"],
  ["Ada\nRing 1\nBerlin\n\nHello", "Ada, Ring 1, Berlin Hello", "Ada, Ring 1, Berlin Hello"],
  ["Hello", "Yours\n\n\n\nBob", "Ada\nRing 1\nBerlin\n\nYours\n\n\n\nBob"],
  ["  Ada", "  Bob", "- For\n  Bob\n  Ring 1"],
  ["- For", "- All\n- To", "- All\n- To\n  Ada\n  Ring 1"],
  ["  Ada\n  Ring 1", "  Bob\n  Ring 2\n  Rome", "- For\n  Bob\n  Ring 2\n  Rome"],
])("in an address, %j becomes %j with its lines", async (find, replace, expected) => {
  // The quote chooses the document: one that begins with a space or a hyphen is looked for in a
  // list item with further lines, any other in the address. "  Ada" begins with a space, so it
  // gets the item "For" with its two indented lines. A new row must keep to this, or its quote is
  // not in the file.
  const markdown = /^[ -]/.test(find) ? "- For\n  Ada\n  Ring 1" : "Ada\nRing 1\nBerlin\n\nHello";
  const file = await generateOfficeDocument(buildDocxFromToolInput({ markdown }));
  expect((await change(file, { find, replace })).text).toBe(expected);
});

test("a line between two others changes neither of them", async () => {
  const file = await readForeignFile("contract.docx");
  const [before, after] = ["vertreten durch [Ansprechpartner].", "## § 1 Leistungen"];
  // The quote ends one block and begins the next. The replacement repeats the first unchanged,
  // puts a paragraph between and lengthens the heading, so the three outcomes, kept, added and
  // changed, are tested in one change.
  const replace = `${before}\n\nDer Vertrag ist neu.\n\n${after} und Preise`;
  const { text } = await change(file, { find: `${before}\n\n${after}`, replace });
  expect(text).toContain(replace);
});

// This calls changeDocument directly, because the message about marking is in its "replaced" and
// would be lost in the helper above. The setting is switched on in the markup of the sample, since
// the tree has to learn of it from the file.
test("a model hears that its change is not marked where Word marks each", async () => {
  const parts = partsOf(await readForeignFile("contract.docx"));
  const settings = "word/settings.xml";
  const changeWith = async (mark: string) => {
    // "$&" in the replacement stands for the matched text, so the mark is put before the first
    // default tab element and that element is kept. A pattern that is not found would leave the
    // settings as they are, and the first expectation below would then fail.
    const changed = {
      ...parts,
      [settings]: parts[settings]!.replace("<w:defaultTab", `${mark}$&`),
    };
    const entries = Object.entries(changed).map(([path, text]) => [path, strToU8(text)]);
    const tree = await parseOfficeDocument(zipSync(Object.fromEntries(entries)));
    return changeDocument(tree, [{ find: "zweimal", replace: "einmal" }]).replaced;
  };
  expect(await changeWith("<w:trackRevisions/>")).toEqual([expect.stringMatching(/not marked/)]);
  // An element with the value false means the same as none at all, so its mere presence must not
  // cause the message. An empty array is expected, not just one without that message.
  expect(await changeWith('<w:trackRevisions w:val="false"/>')).toEqual([]);
});

test("a model adds headings, lists and tables to a document of the user", async () => {
  const original = await readForeignFile("contract.docx");
  const find = "**Er verlängert sich um je ein weiteres Jahr.**";
  // One replacement holds each kind of block: heading, text with bold words, both kinds of list
  // and a table with a right-aligned column. The quoted sentence is repeated before it, so the new
  // blocks follow it and nothing is taken away.
  const added = `## § 4 Probezeit

Sie beträgt **sechs Monate**.

- Erstens
- Zweitens

1. Eins
2. Zwei

| **Zeit** | **Preis** |
| --- | ---: |
| Januar | 5 € |

Schluss.`;
  const { text, written } = await change(original, { find, replace: `${find}\n\n${added}` });
  // Two lists that follow each other are read with a single newline between them, so the blank
  // line before "1." is taken out of what is expected. With a string as its pattern, replace
  // changes the first place alone, which is the one between Zweitens and Eins. The "Header" at the
  // end shows that the table and the last line stand at the end of the body.
  expect(text).toContain(`${find}\n\n${added.replace("\n\n1.", "\n1.")}\n\nHeader`);
  // The errors are compared with those of the original, not with an empty list. What the sample
  // itself has is thus allowed, and what the change adds is not.
  expect(await validationErrors(written, "docx")).toEqual(await validationErrors(original, "docx"));
});

/** A file with this body, whose list 1 counts as contracts do. */
async function fileOf(...paragraphs: string[]) {
  // An empty document is generated first, so that styles, numbering and relations are there to be
  // patched and the package is complete. The three parts changed below have to fit together: the
  // body uses list 1 and Heading1, which the other two define.
  const parts = partsOf(await generateOfficeDocument({ sections: [] }));
  // The index in this array is the level. Level 0 shows "§ 2", level 1 puts the number of its
  // parent before its own, as "2.1", and level 2 shows a letter alone, as "(a)". Read as Markdown,
  // that letter is an item "1." with the comment "number: (a)", so the tests see two numbers for
  // one clause.
  const levels = [
    ["decimal", "§ %1"],
    ["decimal", "%1.%2"],
    ["lowerLetter", "(%3)"],
  ].map(([format, text], level) => {
    return `<w:lvl w:ilvl="${level}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/></w:lvl>`;
  });
  // The greedy pattern with the flag s takes everything from the first definition to the end of
  // the part, so no generated list is left that could share the number 1. It also takes the
  // closing tag, which the replacement therefore has to write again.
  parts["word/numbering.xml"] = parts["word/numbering.xml"]!.replace(
    /<w:abstractNum .*<\/w:numbering>/s,
    `<w:abstractNum w:abstractNumId="1">${levels.join("")}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="1"/></w:num></w:numbering>`,
  );
  // The level of a heading is said by its style.
  const place = (level: number) =>
    `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="1"/></w:numPr>`;
  // The lookbehind and lookahead match an empty place before the spacing of Heading1, so nothing
  // is removed. The numbering has to come before the spacing, as the schema fixes the order of
  // these elements. Headings are thereby counted on level 0, in one series with paragraphs that
  // are given as "0 ...".
  parts["word/styles.xml"] = parts["word/styles.xml"]!.replace(
    /(?<="Heading1".*?<w:pPr>.*?)(?=<w:spacing)/s,
    place(0),
  );
  const body = paragraphs.map((paragraph) => {
    // A leading digit is the level and not a part of the text: "2 gross" is "gross" on level 2,
    // and "# Price" is a heading. Without either, the paragraph is plain. A text that itself
    // begins with a digit must therefore be given as markup, or "1. Solve it." would become ".
    // Solve it." on level 1.
    const [, level, text] = /^(\d|#)? ?(.*)/s.exec(paragraph)!;
    // Level 0 works with && because it is still the string "0" here, which is truthy; as a number
    // it would lose its numbering. A heading gets its style alone, since the style brings the
    // numbering along. Without a level the result is undefined, which becomes an empty string
    // below.
    const look = level === "#" ? '<w:pStyle w:val="Heading1"/>' : level && place(Number(level));
    // A text that begins with "<" is taken as finished runs and is not wrapped or escaped. Tests
    // use this for bookmarks, fields and pictures, and one even closes the paragraph and opens
    // another to put a table between.
    const runs = text!.startsWith("<") ? text : `<w:r><w:t>${text}</w:t></w:r>`;
    return `<w:p><w:pPr>${look ?? ""}</w:pPr>${runs}</w:p>`;
  });
  // The lookarounds keep the tags, and the section properties at the end of the body stay. Only
  // what stands before them is replaced.
  parts["word/document.xml"] = parts["word/document.xml"]!.replace(
    /(?<=<w:body>).*?(?=<w:sectPr|<\/w:body>)/s,
    body.join(""),
  );
  const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
  return zipSync(Object.fromEntries(entries));
}

// The dates begin with a number and a full stop, as an item does. In the last row the quote leaves
// out the number of the item, and "7. Juli: Eis" below it must become item 2 with the whole date
// as its text, not item 7 with the text "Juli: Eis".
test.each([
  ["- 15. Mai: Frist", "- 16. Mai: Frist\n- 20. Juni: Fest", "- 16. Mai: Frist\n- 20. Juni: Fest"],
  ["1. 3. Juni: Ende", "1. 3. Juni: Ende\n2. 7. Juli: Eis", "1. 3. Juni: Ende\n2. 7. Juli: Eis"],
  ["3. Juni: Ende", "3. Juni: Ende\n7. Juli: Eis", "1. 3. Juni: Ende\n2. 7. Juli: Eis"],
])("in a list of dates, %j becomes %j", async (find, replace, expected) => {
  const children = [words("15. Mai: Frist", false, bullet), words("3. Juni: Ende", false, counted)];
  const file = await generateOfficeDocument({ sections: [{ children }] });
  expect((await change(file, { find, replace })).text).toContain(expected);
});

test.each([
  ["- Cake 3 €**", "- Cake 4 €**"],
  ["** only on Sundays", "** only in May"],
  ["| Soup | 5 €** |", "| Soup | 6 €** |"],
  ["- > 50 €: 5 % off", "- > 60 €: 5 % off"],
  ["- - inside 20 °C", "- - inside 22 °C"],
  ["- Delivery", "- Delivery by van**"],
])("a price list has signs that say nothing of looks: %j becomes %j", async (find, replace) => {
  const texts = ["Cake 3 €**", "> 50 €: 5 % off", "- inside 20 °C", "Delivery"];
  const children = [
    words("Offer - Delivery"),
    ...texts.map((text) => words(text, false, bullet)),
    words("** only on Sundays"),
    { table: { rows: [rowOf("Dish", "Price"), rowOf("Soup", "5 €**")] } },
  ];
  const file = await generateOfficeDocument({ sections: [{ children }] });
  const before = officeTreeToText(await parseOfficeDocument(file));
  // The last place is taken because "- Delivery" also stands inside the first line, "Offer -
  // Delivery". The item is meant, and the change has to choose it too, although the same
  // characters come earlier in the text. The expected text is then the old one with just this
  // stretch exchanged, so nothing else may differ.
  const at = before.lastIndexOf(find);
  const expected = before.slice(0, at) + replace + before.slice(at + find.length);
  expect((await change(file, { find, replace })).text).toBe(expected);
});

// Each text begins with something that could be read as a number: a digit, a letter or a Roman
// numeral. The item has its own number already, so the first row must be read as "2. 15. Mai:
// Frist". If the beginning were taken for a number, "15." would be missing.
test.each(["15. Mai: Frist", "A. Schmidt", "IV. Quartal"])(
  "%j in the place of a numbered item stays whole",
  async (replace) => {
    const children = [words("Mix", false, counted), words("[open]", false, counted)];
    const file = await generateOfficeDocument({ sections: [{ children }] });
    expect((await change(file, { find: "[open]", replace })).text).toBe(`1. Mix\n2. ${replace}`);
  },
);

test("a clause is known by the number that others see before it", async () => {
  // The headings are counted on level 0 and the rest below them: Scope is § 1, Cleaning 1.1, Price
  // § 2 and Monthly 2.1. The two points of level 2 belong to Monthly at first. With No cash put
  // between, they follow it and start again at (a) below 2.2.
  const file = await fileOf("# Scope", "1 Cleaning", "# Price", "1 Monthly", "2 net", "2 gross");
  const quote = "  1. Monthly <!-- number: 2.1 -->";
  // The comment with the number is part of what is read, so it may be quoted and also written for
  // a new item. It must serve as the number and not end up in the text of the clause.
  const replace = `${quote}\n  2. No cash <!-- number: 2.2 -->`;
  const { text, written } = await change(file, { find: quote, replace });
  // Blank lines are drawn together first, since this test is about numbers and depth and not about
  // the space around headings.
  expect(text.replaceAll(/\n+/g, "\n")).toBe(
    `# Scope <!-- number: § 1 -->
  1. Cleaning <!-- number: 1.1 -->
# Price <!-- number: § 2 -->
  1. Monthly <!-- number: 2.1 -->
  2. No cash <!-- number: 2.2 -->
    1. net <!-- number: (a) -->
    2. gross <!-- number: (b) -->`,
  );
  expect(await validationErrors(written, "docx")).toEqual([]);
});

// The rows write the same new clause in different ways: with and without the comment in the quote,
// with blank lines, with another width of indent, above the next clause and below a plain
// paragraph. They all have to give the same outline, except that the first two also add a point
// for tax.
test.each([
  ["    2. gross <!-- number: (b) -->", "    2. gross\n    3. tax\n3. **Term**\n  1. One year"],
  ["    2. gross", "    2. gross\n    3. tax\n\n3. **Term**\n\n   1. One year"],
  ["3. End <!-- number: § 3 -->", "3. Term\n  1. One year\n4. End"],
  ["In euros.", "In euros.\n\n2. Term\n  1. One year"],
])("new clauses stand as deep as they are written: %j becomes %j", async (find, replace) => {
  const price = ["0 Price", "1 Monthly", "2 net", "2 gross"];
  const file = await fileOf(...price, "In euros.", "0 End", "1 By mail");
  const { text } = await change(file, { find, replace });
  // This reads number and text from the item lines and passes over plain ones such as "In euros.".
  // The bold signs are removed below, because one row writes the title in bold and another does
  // not.
  const shown = [...text.matchAll(/\d\. (.*) <!-- number: (.*) -->/g)];
  expect(shown.map((line) => `${line[2]} ${line[1]!.replaceAll("*", "")}`)).toEqual([
    "§ 1 Price",
    "1.1 Monthly",
    "(a) net",
    "(b) gross",
    ...(replace.includes("tax") ? ["(c) tax"] : []),
    "§ 2 Term",
    "2.1 One year",
    "§ 3 End",
    "3.1 By mail",
  ]);
  // The new line has no indent and the quote may be a mere part of a word, so the depth must come
  // from the number. Below (b), the second point, the inner list would go on with 3. A "2." goes
  // on after § 1 instead, so Term becomes § 2.
  for (const quote of ["gross", "oss", "2. gross"])
    for (const added of ["\n\n2. Term", "\n2. Term"]) {
      const beside = await change(file, { find: quote, replace: quote + added });
      expect(beside.text).toContain("gross <!-- number: (b) -->\n2. Term <!-- number: § 2 -->");
    }
});

// The last column has what the caller is told. Where the written number can be reached on some
// level, that level is taken and nothing is said: "3. tax" below (b) becomes (c), and "1.2 Daily"
// becomes 1.2. A second "1. Daily" below "1. Monthly" can only be counted as 2, so a message names
// "2. Daily". In "We:\n\n(a) pay" the letter begins below a plain text and stays typed.
test.each([
  ["2. gross", "2. gross\n3. tax", "    3. tax <!-- number: (c) -->", []],
  ["2. gross", "2. gross\n    3. tax", "    3. tax <!-- number: (c) -->", []],
  ["2. gross", "2. tax\n    3. gross", "    3. gross <!-- number: (c) -->", []],
  ["gross", "gross\n3. tax", "    3. tax <!-- number: (c) -->", []],
  ["Monthly", "Monthly\n2. Daily", "  2. Daily <!-- number: 1.2 -->", []],
  ["1. Monthly", "1. Monthly\n1. Daily", "  2. Daily <!-- number: 1.2 -->", ["2. Daily"]],
  ["1. Monthly", "1. Monthly\n\n1.2 Daily", "  2. Daily <!-- number: 1.2 -->", []],
  [
    "2. End",
    "**2. Term**\n\n1. One year\n\n**3. End**",
    "  1. One year <!-- number: 2.1 -->\n3. ",
    [],
  ],
  [
    "gross",
    "gross\n\n**2. Term**\n\n2.1. One year",
    "2. **Term** <!-- number: § 2 -->\n  1. One year <!-- number: 2.1 -->",
    [],
  ],
  ["2. gross", "2. gross\n2. **Term**\n2.1 One\n2.2 Two", "  2. Two <!-- number: 2.2 -->", []],
  ["By mail", "By mail:\n(a) today", "    1. today <!-- number: (a) -->", []],
  ["2. gross", "2. gross\n\nWe:\n\n(a) pay", "We:\n\n(a) pay\n\n", []],
  ["End", "Term\n  1. One year\n3. End", "2. Term <!-- number: § 2 -->\n  1. One year <", []],
  [
    "By mail",
    "By mail:\n\n1. Print\n2. Send",
    "By mail: <!-- number: 2.1 -->\n1. Print\n2. Send",
    [],
  ],
])(
  "new items have the numbers that are written, or else are told: %j, %j",
  async (find, replace, expected, told) => {
    const file = await fileOf(
      "0 Price",
      "1 Monthly",
      "2 net",
      "2 gross",
      "In euros.",
      "0 End",
      "1 By mail",
    );
    expect((await change(file, { find, replace })).text).toContain(expected);
    // The change is made a second time on a fresh tree, as the helper gives no messages. The
    // arrays are compared in full, so an unexpected message fails a row just as a missing one
    // does.
    const { replaced } = changeDocument(await parseOfficeDocument(file), [{ find, replace }]);
    expect(replaced).toEqual(told.map((line) => expect.stringContaining(line)));
  },
);

test.each(["## ", "**"])("a new title with a typed number is no step: %j", async (sign) => {
  // A title in bold needs its sign on both sides, one with "## " only in front. Trimming and
  // removing "##" leaves an empty end for the heading and "**" for the other, so both kinds share
  // the same Markdown.
  const title = (text: string) => sign + text + sign.trim().replace("##", "");
  const markdown = `${title("1. Brew")}\n\n1. Fill\n\n${title("2. Clean")}\n\n1. Wash\n2. Dry`;
  const file = await generateOfficeDocument(buildDocxFromToolInput({ markdown }));
  const added = `\n\n${title("3. Repair")}\n\n1. Call\n2. Send`;
  const { text } = await change(file, { find: "2. Dry", replace: `2. Dry${added}` });
  // The list above ends with 2, so "3. Repair" would fit as its next item. The text must instead
  // be the old one with the new one behind it: the title keeps its typed 3, and the steps below it
  // start again at 1.
  expect(text).toBe(markdown + added);
});

// The second change quotes the line that the first has written, so the order of the changes
// matters. The date also begins with "3." but stays a text, while Costs in bold becomes a clause.
// When Term is then put in as § 2, End moves from § 2 to § 3 and Costs ends as § 4, although it
// was written as 3.
test("a typed clause above the signature is counted with the others", async () => {
  const file = await fileOf("0 Price", "1 Monthly", "0 End", "Signed");
  const { text } = await change(
    file,
    { find: "Signed", replace: "3. Mai 2027\n\nSigned" },
    { find: "3. Mai 2027", replace: "**3. Costs**\n\n3. Mai 2027" },
    { find: "1. Monthly", replace: "1. Monthly\n\n**2. Term**" },
  );
  expect(text).toContain("\n2. **Term** <!-- number: § 2 -->\n3. End <!-- number: § 3 -->");
  expect(text).toContain("\n4. **Costs** <!-- number: § 4 -->\n\n3. Mai 2027\n\nSigned");
});

// The new titles stand below item 1 of an inner list and begin with 1 themselves. As items they
// would be counted on from One year; as titles they keep 1 and 2 as typed, with their own text
// below each.
test("new titles that count from 1 are no items of the list above them", async () => {
  const markdown = "1. **Term**\n  1. One year";
  const file = await generateOfficeDocument(buildDocxFromToolInput({ markdown }));
  const replace = "One year\n\n**1. Tea**\n\nHot.\n\n**2. Milk**\n\nCold.";
  const { text } = await change(file, { find: "1. One year", replace: `1. ${replace}` });
  expect(text).toBe(markdown.replace("One year", replace));
});

// The paragraphs of a cell are read on one line with slashes between them, so an indent says
// little there. "  2. Water" is written deeper than "1. Gas" but has to stand between Gas and Oil
// on their level.
test("a new item in the cell of a table goes on with its list", async () => {
  const cells = [{ children: [words("Gas", false, counted), words("Oil", false, counted)] }];
  const children = [{ table: { rows: [{ cells }] } }];
  const file = await generateOfficeDocument({ sections: [{ children }] });
  const { text } = await change(file, { find: "1. Gas", replace: "1. Gas\n  2. Water" });
  expect(text.replaceAll(/ <!--.*?-->/g, "")).toContain("| Gas / Water / Oil |");
});

// Markdown has digits where the file shows letters: after (a) and (b), "3. tax" has to become (c).
// The plain paragraph between them does not end the list.
test("a new item goes on with the one before it also where letters are in its number", async () => {
  const file = await fileOf("0 Price", "2 net", "2 gross", "In euros.");
  const replace = "In euros.\n\n    3. tax";
  const { text } = await change(file, { find: "In euros.", replace });
  expect(text).toContain("3. tax <!-- number: (c) -->");
});

// Heading and clause share level 0, so Scope is § 1 and Cleaning § 2, and daily is 2.1 before the
// change. The new point is written first below Cleaning, takes 2.1 and moves daily to 2.2.
test("new points below a clause are counted with its others, also in a chapter", async () => {
  const file = await fileOf("# Scope", "0 Cleaning", "1 daily");
  const { text } = await change(file, { find: "Cleaning", replace: "Cleaning\n\n  1. hourly" });
  expect(text).toMatch(/hourly <!-- number: 2.1 -->\n  2. daily <!-- number: 2.2 -->$/);
});

test("a new last clause above a heading that has a number is no heading", async () => {
  // The headings have a list of their own, apart from that of Mix and Bake. The new "2. Stir"
  // stands right before a numbered heading, yet it must join the steps: Bake is then 3, and the
  // chapters gain no entry.
  const chapter = { heading: "Heading1", numbering: { reference: "chapters", isOrdered: true } };
  const children = [
    words("Use", false, chapter),
    words("Mix", false, counted),
    words("End", false, chapter),
    words("Bake", false, counted),
  ];
  const file = await generateOfficeDocument({ sections: [{ children }] });
  const { text } = await change(file, { find: "# End", replace: "2. Stir\n\n# End" });
  expect(text.match(/(?:#|\d\.) \w+/g)).toEqual(["# Use", "1. Mix", "2. Stir", "# End", "3. Bake"]);
});

test("an item is added to an inner list of a cell, which is read without its indent", async () => {
  // The item is on level 1, but inside a cell it is read without an indent, so the new "- Clean"
  // seems to be on level 0. It has to be added all the same. The check asks only that both stand
  // on one line in this order, which means in the same row.
  const inner = { numbering: { reference: "list_1", level: 1 } };
  const cells = [{ children: [words("Work")] }, { children: [words("Paint", false, inner)] }];
  const children = [{ table: { rows: [rowOf("Room", "Plan"), { cells }] } }];
  const file = await generateOfficeDocument({ sections: [{ children }] });
  const { text } = await change(file, { find: "Paint", replace: "Paint\n- Clean" });
  expect(text).toMatch(/Paint .*Clean/);
});

// The bold titles are a list with text between its items. A plain "1. Ada\n2. Ben" below the
// introduction must not push them on, so Scope stays 1 and Price 2. A bold "1. **Aim**" in the
// same place is one of them and makes Scope 2 and Price 3. The expected text runs from the
// replacement straight into what follows, so both are checked together.
test.each([
  ["Two firms.", "Two firms.\n1. Ada\n2. Ben", "1. **Scope**\nAll.\n2. **Price**\nLow."],
  ["All.", "All.\n\n1. net\n2. gross", "2. **Price**\nLow."],
  ["Two firms.", "Two firms.\n1. **Aim**\n\nWe.", "2. **Scope**\nAll.\n3. **Price**\nLow."],
  ["1. **Scope**", "1. **Aim**\n\nWe.\n\n2. **Scope**", "All.\n3. **Price**\nLow."],
  ["2. **Price**", "2. **Term**\n\nWe:\n\n1. sign\n2. pay\n\n3. **Price**", "Low."],
])("a new list is none of titles, and a new title is counted: %j, %j", async (find, to, below) => {
  const children = [
    words("Two firms."),
    words("Scope", true, counted),
    words("All."),
    words("Price", true, counted),
    words("Low."),
  ];
  const file = await generateOfficeDocument({ sections: [{ children }] });
  const { text } = await change(file, { find, replace: to });
  expect(text.replaceAll(/\n+/g, "\n")).toContain(`${to.replaceAll(/\n+/g, "\n")}\n${below}`);
});

test("a new list ends where the numbers begin again below it", async () => {
  const children = [words("For:"), words("Mix", false, counted), words("Bake", false, counted)];
  const file = await generateOfficeDocument({ sections: [{ children }] });
  // The second "1." is what separates the lists. Ada and Ben are counted as 1 and 2, then Mix
  // begins at 1 again and Bake stays 2. If the new items joined the old list, Mix would be 3.
  const replace = "For:\n\n1. Ada\n2. Ben\n\n1. Mix";
  const { text } = await change(file, { find: "For:\n\n1. Mix", replace });
  expect(text).toBe("For:\n\n1. Ada\n2. Ben\n1. Mix\n2. Bake");
});

// Mix and Bake have one list in two chapters, so the numbers run on below each heading. Stir
// becomes 2, and the two new chapters bring 3 and 4 as written, which moves Bake from 2 to 5. The
// second change depends on the first, without which its 3 would follow no 2.
test("clauses are counted on through new chapters", async () => {
  const [use, end] = ["Use", "End"].map((text) => words(text, false, { heading: "Heading1" }));
  const children = [use!, words("Mix", false, counted), end!, words("Bake", false, counted)];
  const file = await generateOfficeDocument({ sections: [{ children }] });
  const { text } = await change(
    file,
    { find: "1. Mix", replace: "1. Mix\n2. Stir" },
    { find: "# End", replace: "# Cut\n\n3. Slice\n\n# Wash\n\n4. Rinse\n\n# End" },
  );
  expect(text).toMatch(/2. Stir\n\n# Cut\n\n3. Slice\n\n# Wash\n\n4. Rinse\n\n# End\n\n5. Bake$/);
});

test("a new clause moves the numbers of those below it in a contract that was made here", async () => {
  // The inner "1. Mix" belongs to the first clause and begins a list of its own between two
  // titles. The outer count has to pass over it: with Term as 2, Price becomes 3 and Law, which is
  // not quoted, moves to 4.
  const markdown =
    "1. **Scope**\n\nAll:\n\n1. Mix\n\nSo.\n\n2. **Price**\n\nLow.\n\n3. **Law**\n\nOurs.";
  const file = await generateOfficeDocument(buildDocxFromToolInput({ markdown }));
  const replace = "2. **Term**\n\nA year.\n\n3. **Price**";
  const { text } = await change(file, { find: "2. **Price**", replace });
  expect(text.match(/^\d.*/gm)).toEqual([
    "1. **Scope**",
    "1. Mix",
    "2. **Term**",
    "3. **Price**",
    "4. **Law**",
  ]);
});

test.each(["  2. Take a spade", "  - Take a spade"])(
  "a new item below an inner list is counted with the outer ones: %j",
  async (find) => {
    // A quote with a number needs an item before it, so "Mark it" is put in as inner item 1; the
    // bullet needs none. The added space makes the indent three, enough to stand below "1. Dig".
    // With the numbered quote, "2. Rest" would be a second 2 in the inner list but goes on after
    // Dig in the outer one, and Plant moves from 2 to 4.
    const inner = find.includes("2.") ? `   1. Mark it\n ${find}` : ` ${find}`;
    const markdown = `1. Dig\n${inner}\n2. Plant`;
    const file = await generateOfficeDocument(buildDocxFromToolInput({ markdown }));
    const { text } = await change(file, { find, replace: `${find}\n2. Rest\n3. Eat` });
    expect(text).toMatch(/spade\n2. Rest\n3. Eat\n4. Plant$/);
  },
);

// Whether Mix and Bake share a list decides how a new chapter is counted. With "steps" for both,
// the numbers run through the document, and Plan as 1 makes Mix 2 and Bake 3. With "others" for
// Bake, the count starts again in each chapter, so Plan gets a list of its own and both stay 1.
test.each([
  ["steps", "2. Mix\n\n# End\n\n3. Bake"],
  ["others", "1. Mix\n\n# End\n\n1. Bake"],
])("a new first chapter is counted where the others are: %s", async (reference, below) => {
  const [use, end] = ["Use", "End"].map((text) => words(text, false, { heading: "Heading1" }));
  const bake = words("Bake", false, { numbering: { reference, isOrdered: true } });
  const children = [use!, words("Mix", false, counted), end!, bake];
  const file = await generateOfficeDocument({ sections: [{ children }] });
  const { text } = await change(file, { find: "# Use", replace: "# Aim\n\n1. Plan\n\n# Use" });
  expect(text).toBe(`# Aim\n\n1. Plan\n\n# Use\n\n${below}`);
});

test("new points of a chapter are counted as those of the others, and are no headings", async () => {
  // Chapters, sections and points are three levels of one list. The new points are written without
  // an indent below a plain sentence, but have to go to level 2, as "fresh" did in the next
  // section, which the four spaces in the expected text show. On level 0 or 1 they would stand
  // among the headings.
  const at = (level: number) => ({ numbering: { reference: "rules", isOrdered: true, level } });
  const children = [
    words("Use", false, { heading: "Heading1", ...at(0) }),
    words("Food", false, { heading: "Heading2", ...at(1) }),
    words("It is:"),
    words("fresh", false, at(2)),
  ];
  const file = await generateOfficeDocument({ sections: [{ children }] });
  const replace = "## Tools\n\nThey are:\n\n1. clean\n2. sharp\n\n## Food";
  const { text } = await change(file, { find: "## Food", replace });
  expect(text.replaceAll(/ <!--.*?-->/g, "")).toContain("    1. clean\n    2. sharp\n## Food");
});

// The heading may be quoted by its number, "2. Price", though it is read as "# Price". The
// replacement is written as an item too and must still leave a heading, since Monthly gets the 2
// in 2.1 from it.
test("a numbered heading that is quoted as an item still counts its chapter", async () => {
  const file = await fileOf("# Scope", "1 Cleaning", "# Price", "1 Monthly");
  const { text } = await change(file, { find: "2. Price", replace: "2. Prices" });
  expect(text).toMatch(/# Prices <!-- number: § 2 -->\s+1. Monthly <!-- number: 2.1 -->$/);
});

// Price is 1.2 on level 1 before. As a heading it takes the numbering of its style, which is on
// level 0, so it has to lose the level of its own and become § 2.
test("a clause that becomes a heading is counted as one", async () => {
  const file = await fileOf("# Scope", "1 Cleaning", "1 Price");
  const { text } = await change(file, { find: "  2. Price", replace: "# Price" });
  expect(text).toMatch(/# Price <!-- number: § 2 -->$/);
});

// In the first row the quote contains an item whose list can be taken over; in the second it is a
// heading without a number, and the list begins only after the quoted text. Both must give one
// list with Wash in front, so Mix is 2 and Bake 3.
test.each([
  ["1. Mix", "1. Wash\n2. Mix"],
  ["# Terms", "# Terms\n\n1. Wash"],
])(
  "a new first clause below a heading belongs to the list that it begins: %j",
  async (find, to) => {
    const heading = words("Terms", false, { heading: "Heading1" });
    const children = [heading, words("Mix", false, counted), words("Bake", false, counted)];
    const file = await generateOfficeDocument({ sections: [{ children }] });
    const { text } = await change(file, { find, replace: to });
    expect(text).toBe("# Terms\n\n1. Wash\n2. Mix\n3. Bake");
  },
);

// The first paragraph has the same word as the heading, followed by dots and a page. The quote "#
// Terms" means the heading, so without "all" that line stays as it is. With "all" its word is
// changed too, but the "#" of the replacement must not turn the line into a heading.
test.each([
  { all: true, line: "Rules ... 1" },
  { all: false, line: "Terms ... 1" },
])(
  "a heading that gets another name makes none of its line in the table of contents: $line",
  async ({ all, line }) => {
    const children = [words("Terms ... 1"), words("Terms", false, { heading: "Heading1" })];
    const file = await generateOfficeDocument({ sections: [{ children }] });
    const { text } = await change(file, { find: "# Terms", replace: "# Rules", all });
    expect(text).toBe(`${line}\n\n# Rules`);
  },
);

test("a clause that is written anew has the depths of its new text", async () => {
  const file = await fileOf("0 Price", "1 Monthly", "0 End", "1 By mail");
  const replace = "2. Notice\n  1. In writing\n    1. by mail\n  2. In time\n3. End";
  const { text } = await change(file, { find: "2. End\n  1. By mail", replace });
  expect(text.replaceAll(/ <!--.*?-->/g, "")).toContain(replace);
});

// The points stand two spaces deep in the file but are written with none or with four. Their depth
// among each other counts then: "a clerk" is one step below "It has now" and becomes (b), and "It
// votes" becomes 1.3. Taken literally, "2. It meets" without an indent would be a new § 2.
test.each([
  ["# Board", ""],
  ["0 Board", ""],
  ["# Board", "    "],
])(
  "points that are written anew without the depth of their list stay in it: %s, %j",
  async (title, room) => {
    const file = await fileOf(title, "1 It has", "2 a head", "1 It meets", "0 End");
    const find = "  1. It has\n    1. a head\n  2. It meets";
    const replace = "1. It has now\n   1. a head\n   2. a clerk\n2. It meets\n3. It votes";
    // The pattern matches the empty place at the start of each line, so the room is put before
    // every line and the steps between them remain.
    const { text } = await change(file, { find, replace: replace.replaceAll(/^/gm, room) });
    expect([...text.matchAll(/number: (.*?) -->/g)].map(([, number]) => number)).toEqual([
      "§ 1",
      "1.1",
      "(a)",
      "(b)",
      "1.2",
      "1.3",
      "§ 2",
    ]);
  },
);

// The words are the same and just the indent differs. As the item keeps its level, this must be
// refused like any change without effect, and not reported as done.
test("a point that can only stay where it is was not changed", async () => {
  const file = await fileOf("0 Use", "0 Price");
  await expect(change(file, { find: "2. Price", replace: "  2. Price" })).rejects.toThrow(
    "changes nothing",
  );
});

test("a clause that is written anew with fewer points stays the same clause", async () => {
  // The point is long and is left out of the new text, while the title gets nearly all new words.
  // If blocks were paired by likeness alone, the title could be lost with it. The first line of
  // the new text has to remain the first of the old one.
  const point = "The buyer shall pay the whole price at once";
  const file = await fileOf("0 Use", "0 Price", `1 ${point}`, "2 500 now", "1 Duty");
  const find = `2. Price\n  1. ${point}\n    1. 500 now\n  2. Duty`;
  const replace = "2. What he will pay\n  1. 500 now\n  2. The duty";
  const { text } = await change(file, { find, replace });
  expect(text.replaceAll(/ <!--.*?-->/g, "")).toContain(`1. Use\n${replace}`);

  const tree = await parseOfficeDocument(file);
  // The ids are compared in the trees, before anything is written. Index 1 is the second block,
  // Price, which follows Use both before and after the change.
  const clauseOf = ({ sections }: typeof tree) => sections[0]!.children[1] as ParagraphBlock;
  const changed = clauseOf(changeDocument(tree, [{ find, replace }]).tree).paragraph;
  expect(changed.sourceId).toBe(clauseOf(tree).paragraph.sourceId);
});

// The numbers in these rows can not all be right: the first has two items with 2. The indent
// decides there, as in "  2. Hot" that is written without its indent and moves out to the level of
// Price.
test.each([
  ["  2. Hot", "  2. Hot\n  2. Fresh\n    1. from ovens"],
  ["  2. Hot\n2. Price", "2. Hot\n2. Price"],
  ["2. Price\n  1. It is paid at noon", "2. It is paid at noon"],
  ["2. Price\n\nNet.\n\n  1. Monthly", "2. Price\n\n3. Tax\n\nNet.\n\n  1. Monthly"],
])("items stand as deep as they are written, whatever their numbers: %j, %j", async (find, to) => {
  const points = find.includes("noon") ? ["1 It is paid at noon"] : ["Net.", "1 Monthly"];
  const file = await fileOf("0 Supply", "1 Daily", "1 Hot", "0 Price", ...points, "0 End");
  // Numbers are set to 1 and blank lines dropped, so the comparison keeps the indent, the text and
  // the order of the lines. What is expected can then be made by a plain replacement in the old
  // text, without counting the items again.
  const linesOf = (text: string) =>
    text
      .replaceAll(/ <!--.*?-->/g, "")
      .replaceAll(/\d+(?=\. )/g, "1")
      .split(/\n+/);
  const before = officeTreeToText(await parseOfficeDocument(file)).replaceAll(/ <!--.*?-->/g, "");
  // A replacement with a string that does not occur returns the text as it was. This line makes
  // sure that the quote is there as written, so that the comparison below really has the new lines
  // in it.
  expect(before).toContain(find);
  const { text } = await change(file, { find, replace: to });
  expect(linesOf(text)).toEqual(linesOf(before.replace(find, to)));
});

test("the points of a new clause are counted below its heading", async () => {
  const file = await fileOf("# Price", "1 Monthly", "1 In euros", "# End", "1 By mail");
  const quote = "  2. In euros <!-- number: 1.2 -->";
  // The new heading stands directly below the points of another chapter. Its written numbers say
  // where it belongs: § 2 continues the headings, and 2.1 is the first point below it rather than
  // a third one after 1.2. End is pushed from § 2 to § 3.
  const added = "# Term <!-- number: § 2 -->\n\n  1. One year <!-- number: 2.1 -->";
  const { text } = await change(file, { find: quote, replace: `${quote}\n\n${added}` });
  expect(text).toContain(`${quote}\n\n${added}\n\n# End <!-- number: § 3 -->`);
});

// The heading is the sole paragraph with a numbering, so it is the one example for the new item.
// The item must not take over its style as well, or it would be read with "#".
test("the items above a heading that has a number are no headings", async () => {
  const heading = words("Price", false, { heading: "Heading1", ...counted });
  const file = await generateOfficeDocument({ sections: [{ children: [heading] }] });
  const replace = "# Term\n\n1. One year\n\n# Price";
  const { text } = await change(file, { find: "# Price", replace });
  expect(text).toContain("\n1. One year");
});

// The second row is built to mislead: its new point, "To return at the end of the lease", shares
// most words with the old heading "End of the lease". Paired by words, the point would become a
// heading. The signs and depths that are written must win over such likeness, so the text has to
// equal the replacement exactly.
test.each([
  "# Price\n  1. Monthly\n    1. net\n    2. gross\n# End of the lease\n  1. By mail",
  "# Price\n  1. Monthly\n    1. gross\n# Keys\n  1. To return at the end of the lease",
])("sections whose headings have numbers are written anew: %j", async (replace) => {
  // The numbering comes after the look and takes the reference of the shared list with its own
  // level. A heading thus has both a style and a level, and all five paragraphs are counted
  // together.
  const item = (text: string, level: number, look: Paragraph = {}) =>
    words(text, false, { ...look, numbering: { ...counted.numbering, level } });
  const heading = { heading: "Heading1" };
  const children = [
    item("Price", 0, heading),
    item("Monthly", 1),
    item("gross", 2),
    item("End of the lease", 0, heading),
    item("By mail", 1),
  ];
  const file = await generateOfficeDocument({ sections: [{ children }] });
  const find = "# Price\n  1. Monthly\n    1. gross\n# End of the lease\n  1. By mail";
  const { text } = await change(file, { find, replace });
  expect(text.replaceAll(/ <!--.*?-->/g, "")).toBe(replace);
});

test("a new clause between others is counted with them, also below a heading of its own", async () => {
  const file = await fileOf("Supply", "1 Daily", "2 hot", "Term", "1 One year");
  // The titles are plain text here and the clauses stand on level 1, with no level 0 in the file.
  // Written without an indent, 2 and 3 still go on after Daily, past the inner "hot", and One year
  // moves from 2 to 4.
  const replace = "Notice\n\n2. Until noon\n3. By phone\n\nTerm";
  const { text } = await change(file, { find: "Term", replace });
  expect(text.match(/\d\. .*(?= <)/g)).toEqual([
    "1. Daily",
    "1. hot",
    "2. Until noon",
    "3. By phone",
    "4. One year",
  ]);
});

test.each(["Title", "caption"])(
  "a text and a table below a %s look like the text",
  async (name) => {
    const parts = partsOf(await fileOf("Report", "# Sales", "They grow."));
    const [main, styles] = ["word/document.xml", "word/styles.xml"];
    // The first empty paragraph properties are those of "Report", as a string pattern replaces one
    // place. Sales already has a style and They grow comes later, so one paragraph alone gets the
    // style.
    parts[main] = parts[main]!.replace(
      "<w:pPr></w:pPr>",
      '<w:pPr><w:pStyle w:val="Titel"/></w:pPr>',
    );
    // The id is "Titel" while the name varies by row. A style is thus recognized as a title or
    // caption by its name, since the id may be in any language.
    const title = `<w:style w:type="paragraph" w:styleId="Titel"><w:name w:val="${name}"/></w:style>`;
    parts[styles] = parts[styles]!.replace("</w:styles>", `${title}$&`);
    const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
    const { written } = await change(
      zipSync(Object.fromEntries(entries)),
      { find: "Report", replace: "Report\n\nOf 2026" },
      { find: "# Sales", replace: "# Costs\n\nThey fall.\n\n# Sales" },
      { find: "# Sales", replace: "# Sales\n\nIn euros:\n\n| A | B |\n| --- | --- |\n| 1 | 2 |" },
    );
    // One use must be left, that of Report itself. The texts and the table cells that were added
    // below it or around the heading would raise the count if they copied the style of what stands
    // above them.
    expect(partsOf(written)[main]!.match(/"Titel"/g)).toHaveLength(1);
  },
);

// Each change starts from what the ones before have left. Bold from the first two must survive the
// exchange of 180 and of "in cash", which stand beside the bold words. The last one has "all", so
// it also reaches the sentence that the second change has added.
test("what one change has made bold stays so when the next ones change other words", async () => {
  const { text } = await change(
    await fileOf("Rent 90 € in cash."),
    { find: "90 €", replace: "**90 €**" },
    { find: "cash.", replace: "cash.\n\n**Deposit** of 180 € in cash." },
    { find: "180", replace: "270" },
    { find: "in cash", replace: "by card", all: true },
  );
  expect(text).toBe("Rent **90 €** by card.\n\n**Deposit** of 270 € by card.");
});

// The numbers that are written agree with those that the file counts, so they are dropped: "§ 1
// Aims" becomes the heading Aims, and "(a) each day" the first point. "28." fits no count and
// belongs to a date, so that line becomes the second point with its whole text, and weekly moves
// to 3.
test("a number that a model writes before a clause does not stand there twice", async () => {
  const file = await fileOf("# Scope", "1 Cleaning", "2 daily", "2 weekly");
  const { text } = await change(
    file,
    { find: "# Scope", replace: "# § 1 Aims\n\n# § 2 Scope of work" },
    { find: "Cleaning", replace: "Cleaning\n  2. Repairs" },
    { find: "daily", replace: "(a) each day\n28. Dezember 2026" },
    { find: "weekly", replace: "weekly\n\n# § 3 Price\n\nIt is free." },
  );
  expect(text).toMatch(/\n\nIt is free\.$/);
  // The pattern begins at a character that is no space, full stop or "#" and ends before the
  // comment with the number. Headings are thus listed by their text alone and items with their
  // Markdown number, and a number left in a title would show up here.
  expect(text.match(/[^\s.#].*(?= <)/g)).toEqual([
    "Aims",
    "Scope of work",
    "1. Cleaning",
    "2. Repairs",
    "1. each day",
    "2. 28. Dezember 2026",
    "3. weekly",
    "Price",
  ]);
});

test("what stands in a frame is read and changed like all else, and a new table stays apart", async () => {
  const table = "<w:tbl><w:tr><w:tc><w:p><w:r><w:t>Tea</w:t></w:r></w:p></w:tc></w:tr></w:tbl>";
  const parts = partsOf(await fileOf("0 Menu", "End"));
  const main = "word/document.xml";
  // The first paragraph and a table are put into a content control. The closing tags are inserted
  // behind the first paragraph and the opening ones at the start of the body, so together they
  // enclose Menu and the table, while End stays outside.
  parts[main] = parts[main]!.replace("</w:p>", `$&${table}</w:sdtContent></w:sdt>`).replace(
    "<w:body>",
    "$&<w:sdt><w:sdtContent>",
  );
  const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
  const file = zipSync(Object.fromEntries(entries));
  const { text } = await change(file, { find: "Menu", replace: "Drinks" });
  expect(text).toBe("1. Drinks <!-- number: § 1 -->\n\n| Tea |\n| --- |\n\nEnd");
  const tree = await parseOfficeDocument(file);
  const row = { table: { rows: [rowOf("New")] } };
  const written = await generateOfficeDocument({ ...tree, sections: [{ children: [row, row] }] });
  // Word joins two tables that follow each other directly into one. An empty paragraph has to be
  // written between them, as the tree here has two table blocks with nothing in between.
  expect(partsOf(written)[main]).toContain("</w:tbl><w:p/><w:tbl>");
});

test("a line with hidden words is changed as a model quotes it, and they stay hidden", async () => {
  // White letters are words that a reader of the page does not see. They are read as a comment, so
  // a quote of the whole line has to include it, and the comment in the replacement stands for the
  // same run with its color.
  const white = '<w:r><w:rPr><w:color w:val="FFFFFF"/></w:rPr><w:t> cost 40 </w:t></w:r>';
  const file = await fileOf(`<w:r><w:t>Price 90 €</w:t></w:r>${white}<w:r><w:t>a box</w:t></w:r>`);
  const find = "Price 90 € <!-- hidden: cost 40 --> a box";
  const replace = find.replace("90", "95");
  expect((await change(file, { find, replace })).text).toBe(replace);
  const end = "<w:r><w:t>Price 90 €</w:t></w:r>" + white;
  const longer = { find: "90 €", replace: "90 € plus VAT" };
  // The quote ends before the hidden words. Text that is added within the line goes in front of
  // them, so " plus VAT" is visible and the comment still follows it.
  expect((await change(await fileOf(end), longer)).text).toMatch(
    /^Price 90 € plus VAT\s+<!-- hidden/,
  );
  // Here the replacement would split the line after the price, and nothing says in which half the
  // hidden words belong. The error asks for the whole line, so that the caller has to write the
  // comment where it should stand.
  const cut = change(await fileOf(end), { find: "90 €", replace: "90 €\n\nIn cash." });
  await expect(cut).rejects.toThrow("Quote the whole line, which also has <!-- hidden: cost 40");
  const rows = `<w:tbl><w:tr><w:tc><w:p>${end}</w:p></w:tc></w:tr></w:tbl>`;
  const below = { after_row: "Price", cells: ["Free"] };
  // The markup closes the paragraph that the file helper has opened and begins a new one behind
  // the table, which keeps the body well formed. The row is found by "Price" though its cell also
  // has hidden words, and the new row must not show or copy them.
  expect((await change(await fileOf(`</w:p>${rows}<w:p>`), below)).text).toMatch(/\| Free \|$/);
  // The new words could take the place of the hidden ones, and their looks.
  await expect(change(file, { find, replace: "Price 95 € a bag" })).rejects.toThrow("Keep <!--");
  // Hidden words are removed when their comment itself is quoted and replaced by nothing. Leaving
  // them out in passing is refused above.
  const alone = { find: "<!-- hidden: cost 40 -->", replace: "" };
  expect((await change(file, alone)).text).not.toContain("cost");
});

test("a note at a price is none of its digits, and the price can be changed", async () => {
  // The raised 1 is a run of its own and is read as "¹", so 250 with a note can not be taken for
  // 2501. The price is changed across three runs, and the mark has to come back as the raised
  // character.
  const note = '<w:r><w:rPr><w:vertAlign w:val="superscript"/></w:rPr><w:t>1</w:t></w:r>';
  const file = await fileOf(`<w:r><w:t>250</w:t></w:r>${note}<w:r><w:t> €</w:t></w:r>`);
  const { text, written } = await change(file, { find: "250¹ €", replace: "300¹ €" });
  expect(text).toBe("300¹ €");
  expect(partsOf(written)["word/document.xml"]).toContain("300¹");
});

test("a new footnote is refused, and does not stand in the middle of the text", async () => {
  const file = await fileOf("Rent 90 €");
  // The Markdown of a footnote has two parts, the sign and its text below. Neither can be written,
  // so the change is refused as a whole and "[^1]" does not appear as plain characters.
  const replace = "Rent 90 €[^1]\n\n[^1]: Without VAT.";
  await expect(change(file, { find: "Rent 90 €", replace })).rejects.toThrow("No footnote can be");
});

test("a note is told with its place, and a row that begins further right keeps its columns", async () => {
  const cells = (...texts: string[]) =>
    texts.map((text) => `<w:tc><w:tcPr/><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`).join("");
  const grid = `<w:tblGrid>${"<w:gridCol/>".repeat(3)}</w:tblGrid>`;
  // The second row leaves out one grid column before its first cell and has just two cells. It is
  // read with an empty first column, so that 5 stands below May. The new row is given with three
  // texts, of which the empty one has to match this gap and 7 has to stand below 5.
  const rows = `<w:tr>${cells("", "May", "June")}</w:tr><w:tr><w:trPr><w:gridBefore w:val="1"/></w:trPr>${cells("5", "6")}</w:tr>`;
  const parts = partsOf(await readWordSample("footnotes"));
  const main = "word/document.xml";
  parts[main] = parts[main]!.replace("<w:body>", `$&<w:tbl><w:tblPr/>${grid}${rows}</w:tbl>`);
  const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
  const file = zipSync(Object.fromEntries(entries));
  const { text } = await change(file, { after_row: "| | 5 | 6 |", cells: ["", "7", "8"] });
  // The pattern needs the two spaces of an empty cell before both 5 and 7. A new row that lost its
  // gap would begin with 7 and fail here.
  expect(text).toMatch(/^\| {2}\| May \| June \|\n.*\n\| {2}\| 5 \| 6 \|\n\| {2}\| 7 \| 8 \|\n/);
  expect(text).toContain('Footnote after "Ouch": A tachyon walks into a bar');
});

test("a row with joined cells is quoted and written as a model reads it", async () => {
  // A cell across two columns is read as its text and one empty cell, so each line has as many
  // columns as the row above. Both ways of writing a row are accepted: "Paid", "", "40 €" by
  // columns and "Due", "55 €" by cells.
  const total = {
    cells: [
      { columnSpan: 2, children: [words("Total")] },
      { children: [words("90 €", false, { alignment: "right" })] },
    ],
  };
  const rows = [rowOf("May", "Rent", "90 €"), total];
  const file = await generateOfficeDocument({ sections: [{ children: [{ table: { rows } }] }] });
  const { text } = await change(
    file,
    { find: "| Total |  | 90 € |", replace: "| Sum |  | 95 € |" },
    { after_row: "Sum", cells: ["Paid", "", "40 €"] },
    { after_row: "Paid", cells: ["Due", "55 €"] },
  );
  expect(text.split("\n").slice(1)).toEqual([
    "| --- | --- | ---: |",
    "| Sum |  | 95 € |",
    "| Paid |  | 40 € |",
    "| Due |  | 55 € |",
  ]);
  // The second text is not empty and stands in the column that the wide cell covers. No cell
  // begins there, so the row is refused with the text named, since leaving out "4 €" would lose a
  // value.
  const lost = change(file, { after_row: "Total", cells: ["Tax", "4 €", "94 €"] });
  await expect(lost).rejects.toThrow('No cell of that row begins where "4 €" should stand');
});

test("a note that loses its text goes with its sign", async () => {
  const file = await readWordSample("footnotes");
  // The text of the note is taken from a plain round trip and not typed here, so the quote is
  // exactly what a reader of the sample gets.
  const note = (await change(file)).text.match(/(?<=after "Ouch": ).*/)![0];
  const { text, written } = await change(file, { find: note, replace: "" });
  expect(text).toBe('Ouch.\n\nFootnote after "Ouch.": Fin.');
  // The sample has two notes. One sign must be left in the body after the first note has lost its
  // text, and the other note now has its place told by "Ouch.", with the full stop that the
  // removed sign had separated.
  expect(partsOf(written)["word/document.xml"]!.match(/footnoteReference/g)).toHaveLength(1);
});

test("an Arabic text has the looks that its file gives to its script, and a new one below it too", async () => {
  // Word takes font, size and bold of a right-to-left run from separate properties for complex
  // scripts. A file with these alone looks plain if the common properties are read, so bold has to
  // be found in "bCs".
  const look = '<w:rFonts w:cs="Amiri"/><w:szCs w:val="32"/><w:rtl/>';
  const run = (text: string, more = "") =>
    `<w:r><w:rPr>${more}${look}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`;
  const file = await fileOf(run("المبلغ ") + run("نهائي", "<w:bCs/>"));
  const quote = "المبلغ **نهائي**";
  const { text, written } = await change(file, {
    find: quote,
    replace: `${quote}\n\nالقهوة مشمولة`,
  });
  expect(text).toBe(`${quote}\n\nالقهوة مشمولة`);
  // The last piece after a split at the paragraph tag is the new paragraph. It must have the font
  // and size of the one above but not the bold of its last word, because the new line is written
  // without signs.
  const added = partsOf(written)["word/document.xml"]!.split("<w:p>").at(-1);
  expect(added).toMatch(/w:cs="Amiri".*<w:szCs w:val="32"\/>.*القهوة/s);
  expect(added).not.toContain("<w:bCs/>");
});

test("what is chosen in a form is read, and stays when the words around it change", async () => {
  // A field is spread over several runs, and its state stands in the first one. The whole series
  // has to survive a change in the words around it.
  const field = (state: string, kind: string) =>
    `<w:r><w:fldChar w:fldCharType="begin"><w:ffData>${state}</w:ffData></w:fldChar></w:r><w:r><w:instrText>${kind}</w:instrText></w:r><w:r><w:fldChar w:fldCharType="end"/></w:r>`;
  const box = (isTicked: boolean) =>
    field(
      `<w:checkBox><w:sizeAuto/><w:default w:val="0"/>${isTicked ? "<w:checked/>" : ""}</w:checkBox>`,
      "FORMCHECKBOX",
    );
  // The chosen entry is given by its position counted from 0, so the result 1 in S, M, L is M.
  const sizes = ["S", "M", "L"].map((size) => `<w:listEntry w:val="${size}"/>`);
  const list = field(`<w:ddList><w:result w:val="1"/>${sizes.join("")}</w:ddList>`, "FORMDROPDOWN");
  const file = await fileOf(
    `<w:r><w:t>Nuts:</w:t></w:r>${box(true)}<w:r><w:t>yes</w:t></w:r>${box(false)}<w:r><w:t>no</w:t></w:r>`,
    `<w:r><w:t>Shirt:</w:t></w:r>${list}`,
    '<w:r><w:sym w:font="Wingdings" w:char="F0FE"/><w:t>paid, </w:t><w:sym w:font="Symbol" w:char="F0A3"/><w:t>5 kg</w:t></w:r>',
  );
  const find = "Nuts:<!-- choice: ticked -->yes<!-- choice: not ticked -->no";
  const { text, written } = await change(file, { find, replace: find.replace("Nuts", "Fish") });
  expect(text.split("\n\n")).toEqual([
    find.replace("Nuts", "Fish"),
    "Shirt:<!-- choice: M -->",
    "☑paid, ≤5 kg",
  ]);
  expect(await validationErrors(written, "docx")).toEqual([]);
  // The first "ticked" in the quote becomes "not ticked" and all other words stay. Choices are
  // kept as the file has them and are not set by their comments, so nothing is left to change.
  const unticked = find.replace("ticked", "not ticked");
  await expect(change(file, { find, replace: unticked })).rejects.toThrow("changes nothing");
});

const rent = "Rent. The tenant pays 900 € at the beginning of each month.";
const newRent = rent.replace("900", "950");

// The third column says whether the bookmark must survive. The first two rows move the clause with
// one new number, in one change or by deletion and a new text. The last row takes words from the
// clause, as "pays 900 €" and "of each month", but is about another thing, so references to the
// rent must not lead to it.
test.each([
  [[{ find: `${rent}\n\nTerm.`, replace: `Term.\n\n${newRent}` }], true],
  [
    [
      { find: rent, replace: "" },
      { find: "Term.", replace: `Term.\n\n${newRent}` },
    ],
    true,
  ],
  [
    [
      {
        find: `${rent}\n\nTerm.`,
        replace: "Term.\n\nCosts. The owner pays 900 € at the end of each month.",
      },
    ],
    false,
  ],
])(
  "a clause that is moved and changed is still the one that others refer to",
  async (changes, isSame) => {
    const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
    const file = await fileOf(
      `<w:bookmarkStart w:id="1" w:name="rent"/>${run(rent)}<w:bookmarkEnd w:id="1"/>`,
      run("Term."),
    );
    const { text, written } = await change(file, ...changes);
    expect(text.split("\n\n")).toEqual([
      "Term.",
      isSame ? newRent : expect.stringContaining("Costs"),
    ]);
    expect(partsOf(written)["word/document.xml"]!.includes('w:name="rent"')).toBe(isSame);
  },
);

test("clauses that change places keep their names for references, also with new numbers", async () => {
  // The length of the name serves as the id, which works because keys and costs have four and five
  // letters. Two names of the same length would share an id, and their starts and ends could no
  // longer be told apart.
  const clause = (name: string, text: string) =>
    `<w:bookmarkStart w:id="${name.length}" w:name="${name}"/><w:r><w:t>${text}</w:t></w:r><w:bookmarkEnd w:id="${name.length}"/>`;
  const file = await fileOf(clause("keys", "Art. 3 Keys"), clause("costs", "Art. 4 Costs"));
  const { written } = await change(file, {
    find: "Art. 3 Keys\n\nArt. 4 Costs",
    replace: "Art. 3 Costs\n\nArt. 4 Keys",
  });
  // This lists bookmarks and texts in the order of the markup. Costs was Art. 4 and is now Art. 3,
  // so the pairing has to follow the word and not the number, or each name would stay at its old
  // place.
  const shown = partsOf(written)["word/document.xml"]!.match(/(?<=w:name=")\w+|Art[^<]+/g);
  expect(shown).toEqual(["costs", "Art. 3 Costs", "keys", "Art. 4 Keys"]);
});

// The first change puts Keys in as 1.1 and moves Rent to 1.2. In each row the line must then be
// read just as it was written, whatever the field says. A sentence with one reference keeps its
// field; where two numbers are written, no reference to the rent is left in it.
test.each([
  { replace: "See 1.2.", isField: true },
  { replace: "Within 9 days see 1.1.", isField: true },
  { replace: "See 1.1 and 1.2.", isField: false },
])(
  "a reference never shows another number than a model writes: $replace",
  async ({ replace, isField }) => {
    const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
    const file = await fileOf(
      "0 Sale",
      `1 <w:bookmarkStart w:id="1" w:name="rent"/>${run("Rent")}<w:bookmarkEnd w:id="1"/>`,
      `${run("See ")}<w:fldSimple w:instr=" REF rent \\r \\h ">${run("1.1")}</w:fldSimple>${run(".")}`,
    );
    const { text, written } = await change(
      file,
      { find: "  1. Rent", replace: "  1. Keys\n  2. Rent" },
      { find: "See 1.1.", replace },
    );
    expect(text).toContain(`2. Rent <!-- number: 1.2 -->\n\n${replace}`);
    expect(partsOf(written)["word/document.xml"]!.includes("REF rent")).toBe(isField);
  },
);

test("a reference to a point is written anew with the number of its clause", async () => {
  const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
  const point = (name: string) =>
    `2 <w:bookmarkStart w:id="${name}" w:name="${name}"/>${run(name)}<w:bookmarkEnd w:id="${name}"/>`;
  const reference = (name: string, text: string) =>
    `<w:fldSimple w:instr=" REF ${name} \\w ">${run(text)}</w:fldSimple>`;
  const both = `${run("See ")}${reference("Gas", "1.1(a)")}${run(" and ")}${reference("Oil", "1.1(b)")}`;
  const file = await fileOf("0 Sale", "1 Costs", point("Gas"), point("Oil"), both);
  // Tax becomes (a), so Gas moves to (b) and Oil to (c). The second change is written with the new
  // letters. The first reference then needs something to point to, so a bookmark with a generated
  // name is added at Tax.
  const { written } = await change(
    file,
    { find: "    1. Gas", replace: "    1. Tax\n    2. Gas" },
    { find: "See 1.1(a) and 1.1(b)", replace: "See 1.1(a), 1.1(b) and 1.1(c)" },
  );
  const markup = partsOf(written)["word/document.xml"]!;
  const [, added] = /name="(_Ref\d+)".*?Tax/.exec(markup) ?? [];
  expect(markup.match(/REF \w+/g)).toEqual([`REF ${added}`, "REF Oil"]);
  // The field for Oil has to be the one that shows (c). The pattern allows no slash between the
  // name and the number, so no closing tag lies between them and both belong to one field.
  expect(markup).toMatch(/REF Oil[^/]*1\.1\(c\)/);
});

test("a reference that is only copied below a new clause follows its own", async () => {
  const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
  const file = await fileOf(
    "0 Sale",
    "1 Keys",
    `1 ${run("See ")}<w:fldSimple w:instr=" REF rent \\r ">${run("1.3")}</w:fldSimple>`,
    `1 <w:bookmarkStart w:id="1" w:name="rent"/>${run("Rent")}<w:bookmarkEnd w:id="1"/>`,
  );
  const { written } = await change(file, {
    find: "  1. Keys\n  2. See 1.3",
    replace: "  1. Keys\n  2. Pets\n  3. See 1.3",
  });
  expect(partsOf(written)["word/document.xml"]).toContain("REF rent");
});

test("sentences that differ only in their references show those of a text that is written anew", async () => {
  const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
  // Apart from the number, "See 1.1" and "See 2.1" are the same sentence. Each has a field that
  // points to the point in its own section, so pairing the sentences wrongly would show in the
  // names.
  const section = (title: string, number: number) => [
    `0 ${title}`,
    `1 <w:bookmarkStart w:id="${number}" w:name="${title}"/>${run(`${title} A`)}<w:bookmarkEnd w:id="${number}"/>`,
    `${run("See ")}<w:fldSimple w:instr=" REF ${title} \\r ">${run(`${number}.1`)}</w:fldSimple>`,
  ];
  const file = await fileOf(...section("Rent", 1), ...section("Pets", 2));
  const write = (titles: string[]) =>
    titles
      .map((title, at) => `${at + 1}. ${title}\n  1. ${title} A\n\nSee ${at + 1}.1`)
      .join("\n\n");
  const { written } = await change(file, {
    find: write(["Rent", "Pets"]),
    replace: write(["Rent", "Keys", "Pets"]),
  });
  const markup = partsOf(written)["word/document.xml"]!;
  // Bookmarks give their name, and references their name and the number shown. Pets is the third
  // clause after the change, so its reference must show 3.1 and still lead to Pets. The new
  // sentence below Keys has no field and is not in this list.
  const places = Array.from(markup.matchAll(/name="(\w+)"|REF (\w+)[^/]*?>(\d\.1)</g), (match) =>
    match.slice(1).join(" ").trim(),
  );
  expect(places).toEqual(["Rent", "Rent 1.1", "Pets", "Pets 3.1"]);
});

test("a contract of several pages is written anew at once", async () => {
  // Each paragraph begins with its own number, so that none equals another. The curly quotation
  // marks are written as straight ones in the quote below, which must count as the same text.
  const clauses = Array.from({ length: 300 }, (_, at) => `${at} The tenant pays “50 €” a month.`);
  const file = await generateOfficeDocument({
    sections: [{ children: clauses.map((each) => words(each)) }],
  });
  const find = clauses.join("\n\n").replaceAll(/[“”]/g, '"');
  expect((await change(file, { find, replace: "None" })).text).toBe("None");
  // The lookahead finds the last "month" alone, as the flag s lets it look past line breaks. One
  // wrong word in the last of 300 paragraphs is enough to refuse the whole quote, so a long quote
  // is not accepted because it is nearly right.
  const other = find.replace(/month(?!.*month)/s, "year");
  await expect(change(file, { find: other, replace: "None" })).rejects.toThrow(
    "is not in the file",
  );
});

// The clause has "2." at its end, which looks like the number of the next item. The first row must
// change item 2 and not this text. In the second row an item and its inner point become one line,
// whose "clause 2" is no number of an item either.
test.each([
  ["2. Costs", "2. Pets\n3. Costs", "  1. See clause 2.\n2. Pets\n3. Costs"],
  ["Sale\n  1. See clause 2.", "Sale, as clause 2 says", "1. Sale, as clause 2 says\n2. Costs"],
])("%j becomes %j below or in a clause of a list", async (find, replace, expected) => {
  const file = await fileOf("0 Sale", "1 See clause 2.", "0 Costs", "1 Costs rise.");
  const { text } = await change(file, { find, replace });
  expect(text.replaceAll(/ <!--.*?-->/g, "")).toContain(expected);
});

test("an item stays the same one where only the line above it goes", async () => {
  const file = await fileOf("Goods", "0 Sale", "0 Costs");
  const { written } = await change(file, { find: "Goods\n\n1. Sale", replace: "1. Sale" });
  const [before, after] = [file, written].map((each) => partsOf(each)["word/document.xml"]!);
  // The markup has to be the old one without the paragraph of Goods, down to each character, so
  // Sale is not written anew. The inner lookahead stops the match from beginning in an earlier
  // paragraph and running on into this one.
  expect(after).toBe(before!.replace(/<w:p>(?:(?!<w:p>).)*Goods.*?<\/w:p>/, ""));
});

test("the number of a new caption is counted as those of the others, and that of a sentence is not", async () => {
  // The number of a caption is the stored result of a counting field. The text around it stands in
  // separate runs, so a caption is seen as three texts in the markup.
  const caption = (number: number) =>
    `<w:r><w:t xml:space="preserve">Figure </w:t></w:r><w:fldSimple w:instr=" SEQ Figure "><w:r><w:t>${number}</w:t></w:r></w:fldSimple><w:r><w:t>: Map</w:t></w:r>`;
  const file = await fileOf(caption(1), "Text", caption(2));
  const { written } = await change(file, {
    find: "Text",
    replace: "Figure 2 is new.\n\nFigure 2: Plan\n\nFigure 9: Old\n\nText",
  });
  const markup = partsOf(written)["word/document.xml"]!;
  // The paragraph with the new number 2 comes after caption 1, so "Figure 2: Plan" fits the count
  // and gets a field. "Figure 9: Old" does not fit, and keeps its 9 without one. "Figure 2 is
  // new." is a sentence about a figure and stays a single text.
  expect(markup.match(/SEQ Figure|(?<=>)[^<>]+(?=<\/w:t>)/g)?.join("|")).toBe(
    "Figure |SEQ Figure|1|: Map|Figure 2 is new.|Figure |SEQ Figure|2|: Plan|Figure |9|: Old|Text|Figure |SEQ Figure|2|: Map",
  );
  expect(await validationErrors(written, "docx")).toEqual(await validationErrors(file, "docx"));
});

/** A picture or an equation, as it is in a file. */
const objectOf = (name: string) =>
  name.includes("=")
    ? `<m:oMath><m:r><m:t>${name}</m:t></m:r></m:oMath>`
    : `<w:r><w:drawing><wp:docPr id="${name.length}" descr="${name}"/><pic:pic/></w:drawing></w:r>`;

/** In the changes, "![bus]" is short for the whole mark of that picture. */
async function changeMarked(file: Uint8Array, changes: DocumentChange[]) {
  const text = officeTreeToText(await parseOfficeDocument(file));
  // The whole mark has an id in brackets that is known only after reading, so it is looked up in
  // the text of the file and cut at the first closing bracket. If several objects have the same
  // name, the first is taken.
  const markOf = (short: string) => {
    const at = text.indexOf(`${short}(`);
    return text.slice(at, text.indexOf(")", at) + 1);
  };
  // The lookahead leaves marks alone that already have their brackets. The short ones are replaced
  // in all texts of the changes, in the quotes, the replacements and the cells of a new row.
  const marked = mapTexts(changes, (part) => part.replaceAll(/!\[[^\]]*\](?!\()/g, markOf));
  const result = await change(file, ...marked);
  const markup = partsOf(result.written)["word/document.xml"]!;
  // Texts of words and equations and the descriptions of pictures are listed in the order of the
  // markup. This shows where an object stands between the words, which Markdown with its long
  // marks would make hard to read.
  const shown = markup.match(/(?<=<[wm]:t(?: [^>]*)?>)[^<]+|(?<=descr=")[^"]+/g) ?? [];
  return { ...result, markup, shown: shown.join("|") };
}

const [trip, roof] = ["# Trip\n\nBy bus.\n\n![bus]\n\nFig. 1", "# Roof\n\nIt leaks.\n\n![roof]"];

// The second column is the whole body in order. Pictures may be moved with their section, put
// inside a sentence, deleted or moved down by a new line. In the last row x=2 is written twice and
// so has to be copied, while x=1 goes from its own sentence to another.
test.each([
  [
    [
      { find: trip, replace: "" },
      { find: roof, replace: `${roof}\n\n${trip}` },
    ],
    "Roof|It leaks.|roof|Trip|By bus.|bus|Fig. 1|Solve |x=1|.|Solve |x=2|.",
  ],
  [
    [{ find: `${trip}\n\n${roof}`, replace: `${roof}\n\n${trip}` }],
    "Roof|It leaks.|roof|Trip|By bus.|bus|Fig. 1|Solve |x=1|.|Solve |x=2|.",
  ],
  [
    [{ find: trip, replace: "# Trip\n\nOn foot, ![bus] not by bus." }],
    "Trip|On foot, |bus| not by bus.|Roof|It leaks.|roof|Solve |x=1|.|Solve |x=2|.",
  ],
  [
    [{ find: "![bus]", replace: "" }],
    "Trip|By bus.|Fig. 1|Roof|It leaks.|roof|Solve |x=1|.|Solve |x=2|.",
  ],
  [
    [{ find: "![bus]", replace: "It rained.\n\n![bus]" }],
    "Trip|By bus.|It rained.|bus|Fig. 1|Roof|It leaks.|roof|Solve |x=1|.|Solve |x=2|.",
  ],
  [
    [
      {
        find: "Solve ![x=1].\n\nSolve ![x=2].",
        replace: "Solve ![x=2].\n\nDraw ![x=1] and ![x=2].",
      },
    ],
    "Trip|By bus.|bus|Fig. 1|Roof|It leaks.|roof|Solve |x=2|.|Draw |x=1| and |x=2|.",
  ],
])(
  "pictures and equations stand where a model writes their marks: %j",
  async (changes, expected) => {
    const run = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`;
    const exercise = (equation: string) => run("Solve ") + objectOf(equation) + run(".");
    const file = await fileOf(
      "# Trip",
      run("By bus."),
      objectOf("bus"),
      run("Fig. 1"),
      "# Roof",
      run("It leaks."),
      objectOf("roof"),
      exercise("x=1"),
      exercise("x=2"),
    );
    const { markup, shown } = await changeMarked(file, changes);
    expect(shown).toBe(expected);
    // The lookahead takes "bus" as a picture only before a separator, so the sentence "By bus." is
    // not mistaken for one. Each object must be in the file with its markup unchanged, not just
    // with its name.
    for (const name of expected.match(/bus(?=\|)|roof|x=\d/g) ?? [])
      expect(markup).toContain(objectOf(name));
  },
);

test("a mark without its picture is refused, and a text that lacks a mark", async () => {
  const file = await fileOf(
    "# Trip",
    objectOf("bus"),
    objectOf("x=1"),
    "The end.",
    objectOf("bus"),
  );
  const tree = await parseOfficeDocument(file);
  const [bus = "", equation = ""] = officeTreeToText(tree).match(/!.*\)/g) ?? [];
  // This returns a function, because changeDocument throws at once and "toThrow" has to make the
  // call itself. The same tree is used for each of them, so a change must not alter the tree that
  // it gets.
  const edit = (find: string, replace: string) => () => changeDocument(tree, [{ find, replace }]);
  // The new text mentions the equation but not the picture, which is refused as an oversight.
  // Together with a change that deletes this picture it is taken as meant: one message names the
  // picture, and the second copy at the end of the file stays, so splitting at its mark gives two
  // parts.
  const forgetful = { find: `${bus}\n\n${equation}`, replace: `Solve ${equation}` };
  expect(() => changeDocument(tree, [forgetful])).toThrow(`new text lacks ${bus}.`);
  const deletion = { find: bus, replace: "" };
  const deleted = changeDocument(tree, [forgetful, deletion]);
  expect(deleted.replaced).toEqual([expect.stringContaining(bus)]);
  expect(officeTreeToText(deleted.tree).split(bus)).toHaveLength(2);
  const both = { find: `${bus} ${equation}`, replace: "" };
  const shorter = { find: `${bus}\n\n${equation}`, replace: "Solved." };
  expect(changeDocument(tree, [shorter, both]).replaced).toHaveLength(1);
  expect(edit("The end.", "![roof](picture-1)")).toThrow("![roof](picture-1) is not in this");
  expect(edit(equation, equation.replace("x=1", "x=2"))).toThrow("Write a new equation as text");
  expect(edit(bus, "![Van](van.png)")).toThrow("no other picture");
  // The description in the mark may be translated, as the id in the brackets still tells which
  // picture is meant. An unknown id is refused above, and so is a new equation or an image file.
  const translated = bus.replace("bus", "autobús");
  expect(edit(`${bus}\n\n${equation}`, `${equation}\n\n${translated}`)).not.toThrow();
  expect(edit(`${bus}.`, "")).toThrow(JSON.stringify(`${bus}.`));
});

// The quotes have no marks, as a caller may leave out what it does not want to change. The picture
// keeps its place among the words: before Trip, before By bus, and between See and it. The second
// row also turns the line into an item, with the equation inside it.
test.each([
  ["# Trip", "# Journey", "# ![bus]Journey\n\n![x=1]By bus.\n\nSee ![map] it"],
  ["By bus.", "- On foot", "# ![bus]Trip\n\n- ![x=1]On foot\n\nSee ![map] it"],
  ["Trip\n\nBy bus.", "Journey\n\nBy bus.", "# ![bus]Journey\n\n![x=1]By bus.\n\nSee ![map] it"],
  ["See it", "Read it", "# ![bus]Trip\n\n![x=1]By bus.\n\nRead ![map] it"],
])(
  "%j is found beside pictures that the quote lacks, and these stay",
  async (find, replace, expected) => {
    const run = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`;
    const file = await fileOf(
      `# ${objectOf("bus")}${run("Trip")}`,
      objectOf("x=1") + run("By bus."),
      run("See ") + objectOf("map") + run(" it"),
    );
    const { text } = await change(file, { find, replace });
    expect(text.replaceAll(/(?<=\])\([^)]*\)| <!--.*?-->/g, "").trim()).toBe(expected);
  },
);

test("a picture that is copied has an id of its own, and the marks of all others stay", async () => {
  const file = await fileOf("# Trip", objectOf("bus"), objectOf("roof"), "The end.");
  const { text, markup } = await changeMarked(file, [
    { find: "# Trip", replace: "![roof]" },
    { find: "The end.", replace: "![bus]" },
  ]);
  // The ids come from the lengths of the names, 3 for bus and 4 for roof. After the change the
  // order is roof, bus, roof, bus. The first of each pair has the known id, and the later ones get
  // the next free numbers, 5 and 6.
  expect(markup.match(/(?<=docPr id=")\d+/g)).toEqual(["4", "3", "5", "6"]);
  const before = officeTreeToText(await parseOfficeDocument(file)).match(/!.*\)/g);
  expect(text.match(/!.*\)/g)).toEqual(expect.arrayContaining(before!));
});

test("sections change places also where numbers are typed", async () => {
  // The last paragraph is given as markup so that its "1." stays typed text instead of becoming
  // level 1. When the sections change places, it must not turn into an item of the numbered
  // headings.
  const file = await fileOf("# Roof", "It leaks.", "# Exam", "<w:r><w:t>1. Solve it.</w:t></w:r>");
  const [first, second] = ["# Roof\n\nIt leaks.", "# Exam\n\n1. Solve it."];
  const find = `${first}\n\n${second}`;
  const replace = `${second}\n\n${first}\n\nCall Tom.`;
  const { text } = await change(file, { find, replace });
  expect(text.replaceAll(/ <!--.*?-->/g, "")).toBe(replace);
});

test("beside a typed number, a new heading and a new list are no text", async () => {
  const quote = "1. Solve it.";
  const file = await fileOf(`<w:r><w:t>${quote}</w:t></w:r>`);
  const replace = `${quote}\n\n# Part B\n\n2. Draw:\n\n- a line`;
  const { written } = await change(file, { find: quote, replace });
  const texts = partsOf(written)["word/document.xml"]!.match(/(?<=<w:t[^>]*>)[^<]+/g);
  // Signs that made a heading or a bullet are gone from the text, as the style and the list show
  // them. "2. Draw:" keeps its number in the text, because the number above it is typed as well.
  expect(texts).toEqual([quote, "Part B", "2. Draw:", "a line"]);
});

test("a new number goes on counting as it is typed", async () => {
  const file = await fileOf("<w:r><w:t>1. Solve it.</w:t></w:r>", "Take a pen.");
  // The quoted line has no number, so the way to count has to be found further up, at "1. Solve
  // it.". The closing bracket of the tag before "2." shows that number and words are one text, and
  // not an item whose number comes from a list.
  const find = "Take a pen.";
  const { written } = await change(file, { find, replace: `${find}\n\n2. Draw it.` });
  expect(partsOf(written)["word/document.xml"]).toContain(">2. Draw it.<");
});

test("a list that is added to sections that change places gets signs of its own", async () => {
  const file = await fileOf("# Roof", "It leaks.", "# Trip", "By bus.");
  const [first, second] = ["# Roof\n\nIt leaks.", "# Trip\n\nBy bus."];
  const replace = `${second}\n\n${first}\n\n- Call Tom`;
  const { written, text } = await change(file, { find: `${first}\n\n${second}`, replace });
  expect(text.replaceAll(/ <!--.*?-->/g, "").trim()).toBe(replace);
  // The headings are numbered by their style and the other lines are plain, so the body had no
  // numbering of its own before. One that is found here can only be that of the new item.
  expect(partsOf(written)["word/document.xml"]).toContain("<w:numPr>");
});

test("lines that change places keep their looks", async () => {
  // The date differs from the greeting in alignment and spacing. If lines were changed in place
  // instead of moved, the words would change and the looks would stay behind.
  const date = words("2 May", false, { alignment: "right", spacing: { after: 400 } });
  const file = await generateOfficeDocument({
    sections: [{ children: [words("Dear Ann,"), date] }],
  });
  const { written } = await change(file, {
    find: "Dear Ann,\n\n2 May",
    replace: "2 May\n\nDear Ann,",
  });
  const [old, now] = [file, written].map((bytes) =>
    partsOf(bytes)["word/document.xml"]!.match(/<w:p>.*?<\/w:p>/gs),
  );
  expect(now).toEqual(old!.toReversed());
});

test("clauses that change places and numbers keep their looks", async () => {
  const title = (text: string) => words(text, true, { alignment: "center" });
  const children = [
    title("§ 1 Rent"),
    words("Net."),
    title("§ 2 Term"),
    words("A year."),
    words("Or two."),
  ];
  const file = await generateOfficeDocument({ sections: [{ children }] });
  // Both the order and the numbers change: Rent was § 1 and becomes § 2. Each title has to be
  // recognized by its word to stay centered, and the section with two lines must not shift its
  // looks onto the one with one line.
  const { written } = await change(file, {
    find: "**§ 1 Rent**\n\nNet.\n\n**§ 2 Term**\n\nA year.\n\nOr two.",
    replace: "**§ 1 Term**\n\nA year.\n\nOr two.\n\n**§ 2 Rent**\n\nNet.",
  });
  const looks = partsOf(written)["word/document.xml"]!.match(
    /(?<=<w:jc w:val=")\w+|(?<=<w:t[^>]*>)[^<]+/g,
  );
  expect(looks).toEqual(["center", "§ 1 Term", "A year.", "Or two.", "center", "§ 2 Rent", "Net."]);
});

// The number is how many tabs the file has afterwards. The old paragraphs have two. "(1) None." is
// written with a space, but gets the tab that the others have after their number, which makes
// three. "None." has no number, and "§ 1 applies." is a sentence that looks like a title, so both
// stay without a tab and are justified like the other texts.
test.each([
  ["(1) A year.", "(1) A year.\n\n**§ 3 Pets**\n\n(1) None.", 3],
  ["**§ 2 Term**", "**Pets**\n\nNone.\n\n**§ 2 Term**", 2],
  ["(1) A year.", "(1) A year.\n\n**§ 3 Pets**\n\n§ 1 applies.", 2],
])("a new clause looks like the others: %j becomes %j", async (find, replace, tabs) => {
  const children = ["Rent", "Term"].flatMap((name, at) => [
    words(`§ ${at + 1} ${name}`, true, { alignment: "center" }),
    words(name === "Rent" ? "(1)\tNet." : "(1)\tA year.", false, { alignment: "both" }),
  ]);
  const file = await generateOfficeDocument({ sections: [{ children }] });
  const { written } = await change(file, { find, replace });
  const markup = partsOf(written)["word/document.xml"]!;
  const looks = markup.match(/(?<=<w:jc w:val=")\w+/g);
  expect(looks).toEqual(["center", "both", "center", "both", "center", "both"]);
  expect(markup.match(/<w:tab\/>/g)).toHaveLength(tabs);
});

const pupils = [
  "| 1 | Moussa | ![Moussa] |",
  "| 2 | Amina | ![Amina] |",
  "| 3 | Idriss | ![Idriss] |",
];
const quoted = pupils.join("\n");

// The photo has to go with its name when rows are quoted in a new order, or deleted and added
// again with the mark. If only the name changes to Zara, the photo of the row stays. A new row
// with an empty third cell must have none, even though it stands in the place of a deleted one.
test.each([
  [
    [{ find: quoted, replace: [pupils[1], pupils[2], pupils[0]].join("\n") }],
    "2|Amina|Amina|3|Idriss|Idriss|1|Moussa|Moussa",
  ],
  [
    [{ delete_row: "Moussa" }, { after_row: "Idriss", cells: ["1", "Moussa", "![Moussa]"] }],
    "2|Amina|Amina|3|Idriss|Idriss|1|Moussa|Moussa",
  ],
  [[{ find: "Amina", replace: "Zara" }], "1|Moussa|Moussa|2|Zara|Amina|3|Idriss|Idriss"],
  [
    [{ delete_row: "Amina" }, { after_row: "Moussa", cells: ["2", "Zara", ""] }],
    "1|Moussa|Moussa|2|Zara|3|Idriss|Idriss",
  ],
])("so do photos in a table: %j", async (changes, expected) => {
  const parts = partsOf(await readForeignFile("contract.docx"));
  const cell = (content: string) => `<w:tc><w:p>${content}</w:p></w:tc>`;
  const rows = ["Moussa", "Amina", "Idriss"].map((name, index) => {
    const texts = [index + 1, name].map((text) => cell(`<w:r><w:t>${text}</w:t></w:r>`));
    return `<w:tr>${texts.join("")}${cell(objectOf(name))}</w:tr>`;
  });
  // The table is put at the very start of the body of a longer sample. The check below can
  // therefore compare just the beginning of what is shown, and the rest of the contract does not
  // matter.
  parts["word/document.xml"] = parts["word/document.xml"]!.replace(
    "<w:body>",
    `<w:body><w:tbl>${rows.join("")}</w:tbl>`,
  );
  const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
  const { shown } = await changeMarked(zipSync(Object.fromEntries(entries)), changes);
  expect(shown.slice(0, expected.length)).toBe(expected);
});

test("an item that a model adds in a cell is one", async () => {
  const list = ["Flour", "Eggs"].map((text) => words(text, false, bullet));
  const cells = [{ children: list }, { children: [words("Bowl")] }];
  const file = await generateOfficeDocument({
    sections: [{ children: [{ table: { rows: [{ cells }] } }] }],
  });
  const { written } = await change(
    file,
    { find: "Eggs", replace: "Eggs / Milk" },
    { find: "Bowl", replace: "Bowl / pan" },
  );
  const texts = partsOf(written)["word/document.xml"]!.match(/(?<=<w:t[^>]*>)[^<]+/g);
  expect(texts).toEqual(["Flour", "Eggs", "Milk", "Bowl / pan"]);
});

test.each(["| Ann | Bob |", "Ann | Bob", "| Owner | Tenant |\n| --- | --- |\n| Ann | Bob |"])(
  "a text that is written below %j stands behind the table",
  async (find) => {
    const table = { table: { rows: [rowOf("Owner", "Tenant"), rowOf("Ann", "Bob")] } };
    const file = await generateOfficeDocument({ sections: [{ children: [table] }] });
    const behind = "\n\n# Annex\n\nThe keys.";
    const { text } = await change(file, { find, replace: find + behind });
    expect(text).toBe(`| Owner | Tenant |\n| --- | --- |\n| Ann | Bob |${behind}`);
    // Text below a row in the middle would have to split the table or move behind rows that were
    // not quoted. It is refused with a hint to the last row, after which the same text is
    // accepted.
    const middle = { find: "Owner | Tenant", replace: `Owner | Tenant${behind}` };
    await expect(change(file, middle)).rejects.toThrow("quote its last row");
  },
);

test("a new number that has a line of its own stands where the others do", async () => {
  const children = [words("Article 1", true, { alignment: "center" }), words("It is free.")];
  const file = await generateOfficeDocument({ sections: [{ children }] });
  // The new title is written below a plain paragraph that is not centered. It has to take its look
  // from "Article 1", which has the same kind of number in a line of its own, so two centered
  // paragraphs are expected.
  const [find, added] = ["It is free.", "**Article 2**\n\nIt is open."];
  const { written } = await change(file, { find, replace: `${find}\n\n${added}` });
  expect(partsOf(written)["word/document.xml"]!.match(/"center"/g)).toHaveLength(2);
});

test("a table that is moved looks as before", async () => {
  const shading = { fill: "FFEEAA" };
  // The color is given to the cells of the first row alone. It is not visible in Markdown, so the
  // new table can have it only if the deleted rows are recognized in it.
  const row = { cells: rowOf("Fees", "50 €").cells.map((cell) => ({ ...cell, shading })) };
  const children = [{ table: { rows: [row, rowOf("Bus", "9 €")] } }, words("The end.")];
  const file = await generateOfficeDocument({ sections: [{ children }] });
  const { text, written } = await change(
    file,
    { delete_row: "Fees" },
    { delete_row: "Bus" },
    { find: "The end.", replace: "The end.\n\n| Fees | 50 € |\n| --- | --- |\n| Bus | 9 € |" },
  );
  expect(text).toBe("The end.\n\n| Fees | 50 € |\n| --- | --- |\n| Bus | 9 € |");
  const [old, now] = [file, written].map(
    (bytes) => /<w:tbl>.*<\/w:tbl>/s.exec(partsOf(bytes)["word/document.xml"]!)?.[0],
  );
  // Deleting both rows removes the table, and the third change writes the same cells below the
  // text. The markup of the whole table must be equal to the old one, with its color and widths,
  // as if it had been moved.
  expect(now).toBe(old);
});
