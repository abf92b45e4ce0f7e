/*
 * Takes templates through the whole path of placeholders: collect them, match them with values,
 * generate a file, and parse that file again to compare its text. The built-in templates are also
 * held against the format validator and against a fresh calculation of their formulas. Files of
 * the user's own are imitated by generated documents or by a sample whose XML parts are edited and
 * zipped again. Some tests change the user's country, which is shared state, and set it back
 * afterwards.
 */
import { strToU8, zipSync } from "fflate";
import { expect, test } from "vitest";
import { storedValue } from "#bridge/shared/office/formula/cell-values.ts";
import { formulaOf, withFormulaResults } from "#bridge/shared/office/formula/tree-results.ts";
import { valueToText } from "#bridge/shared/office/formula/values.ts";
import { setUserCountry, userForms } from "#bridge/shared/office/local-forms.ts";
import type { WorkbookTree } from "#bridge/shared/office/workbook-tree.ts";
import { collectOfficeText, officeTextLines } from "#bridge/shared/office/text.ts";
import {
  generateOfficeDocument,
  generateOfficePresentation,
  generateOfficeWorkbook,
  officeParsers,
} from "../codec/index.ts";
import { partsOf, readForeignFile, validationErrors } from "../test-support/office-files.ts";
import { describeOfficeTemplate } from "./describe.ts";
import { docxTemplates } from "./docx/index.ts";
import { bodyOf, instantiateOfficeTemplate, openFileTemplate } from "./instantiate.ts";
import {
  collectBracketPlaceholders,
  matchValues,
  replacePlaceholders,
  toPlaceholderValues,
  openPlaceholders,
  ownPlaceholder,
} from "./placeholders.ts";
import { pptxTemplates } from "./pptx/index.ts";
import { officeTemplates } from "./registry.ts";
import { xlsxTemplates } from "./xlsx/index.ts";

// The value is chosen to be awkward: &, < and > must be escaped in the XML, and "$&" would insert
// the matched text if it were used as a replacement pattern. Finding it unchanged in the parsed
// text rules out both mistakes.
test.each(officeTemplates)(
  "$kind $id is filled completely, and none of its own colours is left",
  async ({ kind, template }) => {
    const placeholders = collectBracketPlaceholders(bodyOf(template));
    const values = new Map(placeholders.map((placeholder) => [placeholder, "R&D <$&>"]));
    const bytes = await instantiateOfficeTemplate(template, { colorScheme: "forest" }).generate(
      values,
    );

    const text = collectOfficeText(await officeParsers[kind](bytes)).join("\n");
    expect(text).toContain("R&D <$&>");
    // No square bracket may remain anywhere, so a placeholder that was split or only half replaced
    // fails too.
    expect(text).not.toMatch(/[[\]]/);
    const markup = Object.values(partsOf(bytes)).join("");
    // White is left out of the check, so it may still occur in the recoloured file.
    const ownColors = Object.keys(template.colorMap).filter((color) => color !== "FFFFFF");
    // The closing quotation mark ties the match to the end of an attribute value, so a colour is
    // found with or without other digits before it.
    expect(ownColors.filter((color) => markup.includes(`${color}"`))).toEqual([]);
  },
);

// One file for each format: the validator takes a second to start.
test.each([
  [
    "docx",
    () =>
      generateOfficeDocument({
        sections: Object.values(docxTemplates).flatMap(({ sections }) => sections),
      }),
  ],
  [
    "xlsx",
    () =>
      generateOfficeWorkbook({
        worksheets: Object.values(xlsxTemplates).flatMap(({ worksheets }) => worksheets),
      }),
  ],
  [
    "pptx",
    () =>
      generateOfficePresentation({
        slides: Object.values(pptxTemplates).flatMap(({ slides }) => slides),
      }),
  ],
] as const)("all %s templates are valid", async (kind, generate) => {
  expect(await validationErrors(await generate(), kind)).toEqual([]);
});

test("the formulas of the templates give the results that are stored with them", () => {
  const worksheets = Object.values(xlsxTemplates).flatMap((template) => template.worksheets);
  // One line for each formula cell, with sheet, formula and result as text, so a failure shows
  // which formula differs. Cells without a formula give an empty array, which flatMap drops.
  const resultsOf = (tree: WorkbookTree) =>
    tree.worksheets.flatMap(({ name, rows }) =>
      rows.flatMap(({ cells }) =>
        cells.flatMap((cell) =>
          formulaOf(cell) ? `${name} ${formulaOf(cell)} ${valueToText(storedValue(cell))}` : [],
        ),
      ),
    );
  // Only formula cells lose their value. The inputs must stay, as the results are calculated from
  // them, and a stored result that was left in place could hide a wrong one.
  const withoutResults = worksheets.map((sheet) => ({
    ...sheet,
    rows: sheet.rows.map(({ cells, ...row }) => ({
      ...row,
      cells: cells.map((cell) => (formulaOf(cell) ? { ...cell, value: null } : cell)),
    })),
  }));
  expect(resultsOf(withFormulaResults({ worksheets: withoutResults }))).toEqual(
    resultsOf({ worksheets }),
  );
});

test("a description lists each placeholder once, those of header and footer in stored order", () => {
  const lines = describeOfficeTemplate("nda_template", docxTemplates.nda_template).split("\n");
  expect(lines.slice(0, 9)).toEqual([
    "Template: nda_template (Non-Disclosure Agreement)",
    "Category: Legal",
    "Description: Mutual NDA with confidentiality, term, and return-of-materials clauses.",
    "",
    "Placeholders (fill via the `values` map when creating):",
    "- [Company Name]",
    "- [Email]",
    "- [Phone]",
    "- [Effective Date]",
  ]);
  // Four of the 16 stand in the lines compared above. The count covers the rest, and a placeholder
  // listed twice would raise it.
  expect(lines.filter((line) => line.startsWith("- "))).toHaveLength(16);
});

// What follows the "$" decides: letters make it a currency, even with the no-break space of "F
// CFA", whereas an ordinary space or a digit, as in "[$ total]" and "[$5B]", leaves it a
// placeholder.
test("the currency of a number format is no placeholder", () => {
  const texts = ["[$CHF] #,##0.00", "#,##0 [$F\u00a0CFA]", "[$ total] of [$5B]"];
  expect(collectBracketPlaceholders(texts)).toEqual(["[$ total]", "[$5B]"]);
});

// The first pair differs in its letter t, with a cedilla in the placeholder and a comma below in
// the column. The second differs in case, where Turkish pairs i with İ and ı with I. The result is
// keyed by the placeholder as the document writes it, not by the column.
test.each([
  ["«Scadenţă»", "Scadență"],
  ["[Yetkilinin Adı]", "YETKİLİNİN ADI"],
])("the placeholder %s is filled from the column %s", (placeholder, column) => {
  const matched = matchValues([placeholder], new Map([[column, "16.12.2026"]]));
  expect([...matched]).toEqual([[placeholder, "16.12.2026"]]);
});

// Where marks are nested, only the inner field is matched: "« {{Title}} »" yields "{{Title}}", so
// the outer marks survive the filling.
test("a field between quotation marks or brackets is filled, and keeps them", () => {
  const line = "«Name», « {{Title}} » («[Year]») [No. {{Number}}]";
  expect(line.match(ownPlaceholder)).toEqual(["«Name»", "{{Title}}", "[Year]", "{{Number}}"]);
});

// Order matters because a later value also works on text that an earlier one put in. "[A]" becomes
// "x[B]" and then "xy", but in reverse "[B]" is looked for before it exists, so "x[B]" stays.
// "[C]" has no value and is kept.
test("values are filled in order, and an empty key is skipped", () => {
  const entries = Object.entries({ "[A]": "x[B]", "": "!", "[B]": "y" });
  expect(replacePlaceholders(["[A] [C]"], new Map(entries))).toEqual(["xy [C]"]);
  expect(replacePlaceholders(["[A] [C]"], new Map(entries.toReversed()))).toEqual(["x[B] [C]"]);
});

// Guillemets may be plain quotation marks. In the first case «Flour Mill» is not reported, as only
// a field in braces was filled. Once «Name» has a value, «Town» counts as open, and so do both
// when the document has no other kind of field.
test.each([
  [["{{Date}}", "«Flour Mill»", "{{Sum}}"], ["{{Date}}"], ["{{Sum}}"]],
  [["{{Date}}", "«Name»", "«Town»"], ["{{Date}}", "«Name»"], ["«Town»"]],
  [["«Name»", "«Town»"], [], ["«Name»", "«Town»"]],
])("of %j, with values for %j, %j are open", (placeholders, filled, open) => {
  expect(openPlaceholders(placeholders, (each) => filled.includes(each))).toEqual(open);
});

test("the model learns that two items of an invoice have got the same price", () => {
  const { describeLeftovers } = instantiateOfficeTemplate(docxTemplates.invoice_template, {});
  const values = ["[Your Company Name]", "[$ rate]"].map((each) => [each, "5"] as const);
  // The full stop right after "[$ rate]" matters: it shows that the list ends there and does not
  // name the company, which was given a value as well.
  expect(describeLeftovers(new Map(values))).toContain("several rows now: [$ rate]. ");
  expect(describeLeftovers(new Map())).not.toContain("rows");
});

test("the merge fields of an own document are filled, and no longer fields", async () => {
  const parts = partsOf(await readForeignFile("contract.docx"));
  const run = (content: string) => `<w:r><w:rPr><w:b/></w:rPr>${content}</w:r>`;
  const mark = (type: string) => run(`<w:fldChar w:fldCharType="${type}"/>`);
  const shown = run("<w:t>Letzter Kunde</w:t>");
  // Word stores a field in two ways. This one spreads over several runs, with the instruction
  // between "begin" and "separate" and the last shown result before "end". The name is in
  // quotation marks because it holds a space.
  const complex = `${mark("begin")}${run('<w:instrText> MERGEFIELD "Kunde Nr" </w:instrText>')}${mark("separate")}${shown}${mark("end")}`;
  const simple = `<w:fldSimple w:instr=" MERGEFIELD Ort "><w:r><w:t>«Ort»</w:t></w:r></w:fldSimple>`;
  parts["word/document.xml"] = parts["word/document.xml"]!.replace(
    "<w:body>",
    `<w:body><w:p>${run("<w:t>An «Lux» </w:t>")}${complex}${simple}</w:p>`,
  );
  const relationships = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
  // "$&" puts the matched "<w:zoom" back, so the mail merge settings are inserted before it and
  // nothing is lost.
  parts["word/settings.xml"] = parts["word/settings.xml"]!.replace(
    "<w:zoom",
    `<w:mailMerge><w:query w:val="SELECT * FROM debtors.csv"/><w:dataSource xmlns:r="${relationships}" r:id="rId1"/></w:mailMerge>$&`,
  );
  parts["word/_rels/settings.xml.rels"] =
    `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="rId1" Type="${relationships}/mailMergeSource" Target="file:///C:/Shop/debtors.csv" TargetMode="External"/></Relationships>`;
  const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
  const template = await openFileTemplate("docx", zipSync(Object.fromEntries(entries)));
  // One key has guillemets and the other is the bare field name. Both have to find their field.
  const given = { "«Kunde Nr»": "Ann", Ort: ", Köln" };
  const values = matchValues(template.placeholders, new Map(Object.entries(given)));
  // «Lux» is ordinary text beside real merge fields, so it must neither be reported as left over
  // nor be changed.
  expect(template.describeLeftovers(values)).not.toContain("Lux");
  const filled = await template.generate(values);
  const [first] = (await officeParsers.docx(filled)).sections[0]!.children;
  expect(collectOfficeText(first).join("")).toBe("An «Lux» Ann, Köln");
  // Neither the field instructions nor the link to the data source may remain, in whichever part
  // of the file they stood.
  expect(Object.values(partsOf(filled)).join("")).not.toMatch(/MERGEFIELD|debtors/);
});

test("an address without a second line has no gap, and values stay beside their labels", async () => {
  const lines = (...texts: string[]) =>
    texts.map((text) => ({ paragraph: { children: [{ text }] } }));
  const fields = ["«Street»", "«Box»", "«Town»"];
  const cells = [lines("Street:", "Box:", "Town:"), lines(...fields)];
  const table = { rows: [{ cells: cells.map((children) => ({ children })) }] };
  // The same three fields appear as lines of one paragraph, as paragraphs of their own, and in a
  // table cell beside a cell of labels. The empty «Box» loses its line in the first two, but keeps
  // its paragraph in the cell, or "Bonn" would move up beside "Box:".
  const children = [...lines(fields.join("\n"), ...fields), { table }];
  const own = await generateOfficeDocument({ sections: [{ children }] });
  const template = await openFileTemplate("docx", own);
  const values = Object.entries({ "«Street»": "Weg 1", "«Box»": "", "«Town»": "Bonn" });
  const filled = await officeParsers.docx(await template.generate(new Map(values)));
  // An empty line between the values shows as a second blank.
  expect(officeTextLines(filled.sections[0]!.children)).toEqual([
    "Weg 1\nBonn",
    "Weg 1",
    "Bonn",
    "Street: Box: Town:  |  Weg 1  Bonn",
  ]);
});

test("raw numbers and dates are filled into merge fields in the format of the field", async () => {
  // Read before the country changes, so that it can be restored at the end.
  const { locale } = userForms;
  setUserCountry("de-CH");
  // The "|" after each field shows in the joined text where one value ends and the next begins.
  const field = (instruction: string) =>
    `<w:fldSimple w:instr=" MERGEFIELD ${instruction} "><w:r><w:t>x</w:t></w:r></w:fldSimple><w:r><w:t>|</w:t></w:r>`;
  const parts = partsOf(await readForeignFile("contract.docx"));
  // "\#" introduces a number format and "\@" a date format. «Frist» occurs with two date formats,
  // so one value must come out in two forms, while PLZ has none and has to stay as given.
  parts["word/document.xml"] = parts["word/document.xml"]!.replace(
    "<w:body>",
    `<w:body><w:p>${field("Betrag \\# &quot;#'##0.00&quot;")}${field("Frist \\@ dd.MM.yyyy")}${field("Frist \\@ yyyy")}${field("PLZ")}</w:p>`,
  );
  const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
  const template = await openFileTemplate("docx", zipSync(Object.fromEntries(entries)));
  // Texts belong to the columns by position, and one that is left out becomes an empty value.
  const fill = async (...texts: string[]) => {
    const values = new Map(["Betrag", "Frist", "PLZ"].map((name, at) => [name, texts[at] ?? ""]));
    const matched = matchValues(template.placeholders, values);
    const tree = await officeParsers.docx(await template.generate(matched));
    return collectOfficeText(tree.sections[0]!.children[0]).join("");
  };
  expect(await fill("12450.5", "2027-01-15", "3600")).toBe("12’450.50|15.01.2027|2027|3600|");
  // A number already written with separators and a date in words are not raw values, so they pass
  // through unchanged in spite of the formats.
  expect(await fill("12'450.5", "Mitte Mai", "3600")).toBe("12'450.5|Mitte Mai|Mitte Mai|3600|");
  setUserCountry(locale);
});

test("a number is filled in as the user's country writes it, and a missing value as nothing", () => {
  const { locale } = userForms;
  setUserCountry("de-DE");
  const values = toPlaceholderValues({ Price: 12.5, Pieces: 1500, Partner: null });
  // The numbers are already text at this point, so the country can be set back before the
  // comparison, and a failure there does not affect other tests.
  setUserCountry(locale);
  expect([...values.values()]).toEqual(["12,5", "1500", ""]);
});

// "2. Floor" looks like a typed list number at the start of a clause that is numbered anyway. It
// belongs to the value, so it must not be removed as a duplicate. "[Day]" got no value and stays.
test("a value in a numbered clause keeps the number that it begins with", async () => {
  const numbering = { reference: "clauses", isOrdered: true };
  const clauses = ["[Floor], left", "From [Day]"].map((text) => ({
    paragraph: { numbering, children: [{ text }] },
  }));
  const own = await generateOfficeDocument({ sections: [{ children: clauses }] });
  const template = await openFileTemplate("docx", own);
  const bytes = await template.generate(new Map([["[Floor]", "2. Floor"]]));
  const { sections } = await officeParsers.docx(bytes);
  expect(officeTextLines(sections[0]!.children)).toEqual(["2. Floor, left", "From [Day]"]);
});
