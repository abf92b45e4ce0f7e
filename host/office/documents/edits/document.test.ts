import { strToU8, zipSync } from "fflate";
import { expect, test } from "vitest";
import type { DocumentBlock, Paragraph } from "#bridge/shared/office/document-tree.ts";
import { generateOfficeDocument, parseOfficeDocument } from "../codec/index.ts";
import { officeTreeToText } from "../model/to-markdown.ts";
import { partsOf, readForeignFile, validationErrors } from "../test-support/office-files.ts";
import { changeDocument, type DocumentChange } from "./document.ts";

async function change(file: Uint8Array, ...changes: DocumentChange[]) {
  const tree = await parseOfficeDocument(file);
  const written = await generateOfficeDocument(changeDocument(tree, changes).tree);
  return { written, text: officeTreeToText(await parseOfficeDocument(written)) };
}

const words = (text: string, bold = false, look: Paragraph = {}): DocumentBlock => ({
  paragraph: { ...look, children: [{ text, bold }] },
});
const rowOf = (...texts: string[]) => ({
  cells: texts.map((text) => ({ children: [words(text)] })),
});
const bullet = { numbering: { reference: "list_1" } };
const counted = { numbering: { reference: "steps", isOrdered: true } };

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
  ["| Rent | 50 € |\n| Gas | 9 € |", "| Rent | 55 € |\n| Gas | 9 € |", "| Rent | 55 € |"],
  ["2*3*4 m", "2*3*5 m", "Size*: 2*3*5 m."],
  [": 2*3*4", ": - 5, not **2*3**", "Size*: - 5, not **2*3** m."],
  ["**2. Te", "**2. Fi", "**2. Firm**"],
  ["The end.", "# The end", "# The end"],
  ["The end.", "~~The~~ An end.", "~~The~~ An end."],
])("%j becomes %j as the Markdown that it is", async (find, replace, expected) => {
  const children = [
    words("2. Term", true),
    words("31. Dezember 2026", true),
    words("Size*: 2*3*4 m."),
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
  await expect(change(file, { find, replace: find })).rejects.toThrow("changes nothing");
});

test("a line between two others changes neither of them", async () => {
  const file = await readForeignFile("contract.docx");
  const [before, after] = ["vertreten durch [Ansprechpartner].", "## § 1 Leistungen"];
  const replace = `${before}\n\nDer Vertrag ist neu.\n\n${after} und Preise`;
  const { text } = await change(file, { find: `${before}\n\n${after}`, replace });
  expect(text).toContain(replace);
});

test("a model hears that its change is not marked where Word marks each", async () => {
  const parts = partsOf(await readForeignFile("contract.docx"));
  const settings = "word/settings.xml";
  const changeWith = async (mark: string) => {
    const changed = {
      ...parts,
      [settings]: parts[settings]!.replace("<w:defaultTab", `${mark}$&`),
    };
    const entries = Object.entries(changed).map(([path, text]) => [path, strToU8(text)]);
    const tree = await parseOfficeDocument(zipSync(Object.fromEntries(entries)));
    return changeDocument(tree, [{ find: "zweimal", replace: "einmal" }]).replaced;
  };
  expect(await changeWith("<w:trackRevisions/>")).toEqual([expect.stringMatching(/not marked/)]);
  expect(await changeWith('<w:trackRevisions w:val="false"/>')).toEqual([]);
});

test("a model adds headings, lists and tables to a document of the user", async () => {
  const original = await readForeignFile("contract.docx");
  const find = "**Er verlängert sich um je ein weiteres Jahr.**";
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
  expect(text).toContain(`${find}\n\n${added.replace("\n\n1.", "\n1.")}\n\nHeader`);
  expect(await validationErrors(written, "docx")).toEqual(await validationErrors(original, "docx"));
});
