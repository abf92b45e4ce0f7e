/*
 * Drives the document editor in a real browser and checks what it would write to a file. Most
 * tests follow one path: a `TestHost` answers the version and parse requests with a small
 * document, the editor is rendered, keys, clicks and clipboard events change it, and the document
 * that arrives at the write request is compared with the expected one. Tests of copying, layout or
 * undo read the page instead, and a few call the functions of `blocks.ts` without an editor. Saves
 * and many page updates come later than the action, so these checks poll. The ids in the data
 * matter: they tell whether a paragraph is still the one of the file or a new one.
 */
import { expect, test } from "vitest";
import { cdp, page, userEvent } from "vitest/browser";
import { officeContracts } from "#bridge/contracts/office.ts";
import type { DocumentBlock, Run } from "#bridge/shared/office/document-tree.ts";
import { noteSignOf } from "#bridge/shared/office/note-signs.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import "#ui/styles/base.css";
import { bodyOf, isTitleAbove, itemNumbersOf, readBlocks } from "./blocks.ts";
import DocxEditor from "./docx-editor.tsx";

/**
 * Names are matched exactly, since "Discard" would otherwise also find "Discard edits".
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });

/**
 * The characters `&`, `<` and `>` have to come through as text, both in the outline and in the
 * saved document.
 */
const heading = {
  paragraph: { heading: "Heading1", children: [{ text: "R&D <2>", color: "FF0000" }] },
};
/**
 * Numbering and spacing are there to be inherited: items split off from this one should carry
 * them, but not its `sourceId`.
 */
const item = { sourceId: "item", numbering: { reference: "1" }, spacing: { after: 80 } };
/**
 * Mixes a bare string with a run and has line breaks at the ends. Edited paragraphs are saved as a
 * list of runs, so getting exactly this shape back proves that the block was not rewritten.
 */
const untouched = {
  paragraph: { style: "Title", children: [" a\n", { text: "b\n", bold: true }] },
};
/**
 * One row with one cell, which holds all the given blocks. Given another table as a block, it
 * makes a nested one.
 */
const tableOf = (...children: DocumentBlock[]) => ({
  table: { rows: [{ cells: [{ children }] }] },
});
const nested = tableOf({ paragraph: { text: "inner" } });
/**
 * Neither a paragraph nor a table: the editor has to carry such a block along and keep its place
 * between the others.
 */
const marker = { other: { sourceId: "toc" } };
const documentOf = (...children: DocumentBlock[]) => ({ title: "Plan", sections: [{ children }] });

test("only what was edited is rewritten, and what is typed during a save stays unsaved", async () => {
  await page.viewport(900, 700);
  const host = new TestHost();
  // Holds the save open until the test resolves it, which makes room to type while the file is
  // being written.
  const write = Promise.withResolvers<void>();
  let written: unknown;
  const data = documentOf(
    heading,
    { paragraph: { ...item, children: [{ text: "Buy", italic: true }] } },
    marker,
    tableOf(untouched, nested, { paragraph: { sourceId: "cell", text: "Price" } }),
    untouched,
  );
  host.answer(officeContracts.getFileVersion, () => "1");
  host.answer(officeContracts.parseFile, () => ({ kind: "docx" as const, data }));
  // The document is recorded before the wait, so the test can check it while the save is still
  // pending.
  host.answer(officeContracts.writeDocxFile, async ({ document }) => {
    written = document;
    await write.promise;
    return { version: "1" };
  });
  await renderWithToasts(() => <DocxEditor appId={1} filePath="plan.docx" />);

  await button("Outline").click();
  await expect.element(button("R&D <2>")).toBeVisible();
  await page.getByText("Buy").click();
  await userEvent.keyboard("{End}");
  // Nothing is selected here, so the button affects only what is typed next: " oars" becomes bold
  // and "Buy" does not.
  await button("Bold (Ctrl+B)").click();
  await userEvent.keyboard(" oars");
  await expect.element(page.getByText(/^6 words/)).toBeVisible();
  await button("Justify").click();
  // Three kinds of line end in one go: Enter starts a new item, Shift+Enter puts a line break
  // inside it, and a second Enter on the still empty item leaves the list. "After it" is therefore
  // expected without numbering.
  await userEvent.keyboard("{Enter}New{Shift>}{Enter}{/Shift}line{Enter}{Enter}After it");
  await page.getByText("Price").click();
  await userEvent.keyboard("{End}s{Enter}net");
  await button("Save").click();

  // The keys set to undefined stand for absent ones, as `toEqual` treats both alike. A new item
  // names its origin in `follows` instead of repeating the id, and "Justify" is called "both" in
  // the document.
  const newItem = { ...item, sourceId: undefined, follows: item.sourceId, alignment: "both" };
  const runs = [
    { text: "Buy", italic: true },
    { text: " oars", bold: true, italic: true },
  ];
  await expect
    .poll(() => written)
    .toEqual(
      documentOf(
        heading,
        { paragraph: { ...item, alignment: "both", children: runs } },
        { paragraph: { ...newItem, children: [{ text: "New\nline" }] } },
        { paragraph: { ...newItem, numbering: undefined, children: [{ text: "After it" }] } },
        marker,
        tableOf(
          untouched,
          nested,
          { paragraph: { sourceId: "cell", children: [{ text: "Prices" }] } },
          { paragraph: { follows: "cell", children: [{ text: "net" }] } },
        ),
        untouched,
      ),
    );
  // The save has sent its document by now, so this "!" is not part of it. When the write ends,
  // Save has to stay enabled; marking everything as saved at that point would lose the "!"
  // unnoticed.
  await page.getByText("Prices").click();
  await userEvent.keyboard("!");
  write.resolve();
  await expect.element(page.getByText("Document saved")).toBeVisible();
  await expect.element(button("Save")).toBeEnabled();
});

test("a long document is rendered where it is in view, and saved as a whole", async () => {
  await page.viewport(900, 700);
  const host = new TestHost();
  // Spreading `false` adds nothing, so just paragraph 15,000 gets a heading. That makes it the one
  // entry to jump to in the outline.
  const paragraphs = Array.from({ length: 20_000 }, (_, number) => ({
    paragraph: { text: `Line ${number}`, ...(number === 15_000 && { heading: "Heading1" }) },
  }));
  let written: DocumentBlock[] = [];
  host.answer(officeContracts.getFileVersion, () => "1");
  host.answer(officeContracts.parseFile, () => ({
    kind: "docx" as const,
    data: documentOf(...paragraphs),
  }));
  host.answer(officeContracts.writeDocxFile, ({ document }) => {
    written = (document as ReturnType<typeof documentOf>).sections[0]?.children ?? [];
    return { version: "1" };
  });
  await renderWithToasts(() => <DocxEditor appId={1} filePath="long.docx" />);

  await page.getByText("Line 3", { exact: true }).click();
  await userEvent.keyboard("{End}!");
  // Far fewer editable areas than the 20,000 paragraphs may be in the page. The limit is generous,
  // as the exact number depends on the heights of lines and window.
  expect(document.querySelectorAll("[data-area]").length).toBeLessThan(1000);
  await button("Outline").click();
  await button("Line 15000").click();
  await expect.element(page.getByText("Line 15001", { exact: true })).toBeInViewport();
  await button("Save").click();
  // Saving has to use the whole document and not just the rendered part: the count is complete,
  // the edit at the top survives the jump far down, and a paragraph without edits equals its
  // source.
  await expect.poll(() => written.length).toBe(20_000);
  expect(JSON.stringify(written[3])).toContain("Line 3!");
  expect(written[9_000]).toEqual(paragraphs[9_000]);
});

test("one history takes back what was typed, pasted, split and deleted, and edits can be discarded", async () => {
  await page.viewport(900, 700);
  const host = new TestHost();
  let written: unknown;
  const red = { text: " in red", color: "FF0000" };
  const data = documentOf(
    { paragraph: { sourceId: "1", spacing: { after: 80 }, children: [{ text: "Write" }, red] } },
    { paragraph: { sourceId: "2", text: "Second" } },
  );
  host.answer(officeContracts.getFileVersion, () => "1");
  host.answer(officeContracts.parseFile, () => ({ kind: "docx" as const, data }));
  host.answer(officeContracts.writeDocxFile, ({ document }) => {
    written = document;
    return { version: "1" };
  });
  await renderWithToasts(() => <DocxEditor appId={7} filePath="history.docx" />);
  // Trimmed, so spaces at the ends of a paragraph go unnoticed here. The colored run " in red"
  // shows as "in red" after a split, while the saved document is checked with its space.
  const lines = () =>
    [...document.querySelectorAll<HTMLElement>("[data-area]")].map((area) => area.innerText.trim());
  const shows = (...expected: string[]) => expect.poll(lines).toEqual(expected);
  const press = (keys: string) => userEvent.keyboard(keys);
  const undo = "{Control>}z{/Control}";

  await page.getByText("Second").click();
  await press("{End} one two");
  await shows("Write in red", "Second one two");
  await page.getByText("Second one two").hover();
  await button("Delete paragraph").last().click();
  await shows("Write in red");
  await press(undo);
  await shows("Write in red", "Second one two");
  // Undo takes back typing word by word: one step removes " two", and the "!" then lands directly
  // after "Second one".
  await press(`${undo}!`);
  await shows("Write in red", "Second one!");

  // Enter and Backspace have to cancel each other out, leaving one paragraph with the caret at its
  // old place for the "?".
  await press("{Enter}");
  await shows("Write in red", "Second one!", "");
  await press("{Backspace}?");
  await shows("Write in red", "Second one!?");

  await page.getByText("Write in red").click();
  // Five steps from the start put the caret after "Write", just before the run with its own color.
  // The paste and the later split both happen at this border.
  await press("{Home}{ArrowRight>5/}");
  // A paste made by hand needs no access to the system clipboard and can hold exact Windows line
  // ends. It goes to the focused element, and has to bubble and be cancelable, so that a handler
  // further up can receive it and keep the browser from pasting as well.
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/plain", "!\r\nMiddle\r\n\r\nLast");
  document.activeElement?.dispatchEvent(
    new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
  );
  // The first pasted line joins the text before the caret, the last one the text after it, and the
  // empty line becomes a paragraph of its own.
  await shows("Write!", "Middle", "", "Last in red", "Second one!?");
  // A single undo has to remove all four pasted lines; then Enter splits at the same caret.
  await press(`${undo}{Enter}`);
  await shows("Write", "in red", "Second one!?");
  await press("{Control>}s{/Control}");
  // Of a split paragraph, the first half stays the one of the file. The second half points to it
  // twice, with `restOf` for the text it took over and `follows` for its place and looks, and
  // keeps the color of its run.
  await expect
    .poll(() => written)
    .toEqual(
      documentOf(
        { paragraph: { sourceId: "1", spacing: { after: 80 }, children: [{ text: "Write" }] } },
        { paragraph: { restOf: "1", follows: "1", spacing: { after: 80 }, children: [red] } },
        { paragraph: { sourceId: "2", children: [{ text: "Second one!?" }] } },
      ),
    );

  await press("{Backspace}");
  await shows("Write in red", "Second one!?");
  // The host answers each parse with the first data, even after the save. So the discarded
  // document is expected to show "Second", not the saved "Second one!?".
  await button("Discard").click();
  await button("Discard edits").click();
  await shows("Write in red", "Second");
  // No click comes before this key: the first paragraph has to hold the focus after the discard,
  // with the caret at its end.
  await press("?");
  await shows("Write in red?", "Second");
});

// Two ways to be a title. The first is flagged as one but has the same size as the body, 16; the
// second has no flag and stands out only by its size, 28 against 16.
test.each([
  { kind: "styled", isTitle: true, size: 16 },
  { kind: "large", size: 28 },
])(
  "below a $kind title, a new paragraph has the looks of the text, and a new heading those of its style",
  async ({ size, isTitle }) => {
    await page.viewport(900, 700);
    const host = new TestHost();
    let written: unknown;
    const look = { style: "Letter", spacing: { after: 140 } };
    const title = { paragraph: { isTitle, children: [{ text: "Offer", size }] } };
    const body = { paragraph: { ...look, children: [{ text: "Dear Ms Lee,", size: 16 }] } };
    host.answer(officeContracts.getFileVersion, () => "1");
    const data = documentOf(title, body);
    host.answer(officeContracts.parseFile, () => ({ kind: "docx" as const, data }));
    host.answer(officeContracts.writeDocxFile, ({ document }) => {
      written = document;
      return { version: "1" };
    });
    await renderWithToasts(() => <DocxEditor appId={11} filePath="offer.docx" />);
    await page.getByText("Offer").click();
    // Enter at the end of the title must not go on in the title's size. "Riyadh" and later "Both"
    // are expected with the style, spacing and size of the letter's body, though that stands below
    // them.
    await userEvent.keyboard("{End}{Enter}Riyadh{Enter}Halls");
    await page.getByRole("combobox", { name: "Paragraph style" }).click();
    await page.getByRole("option", { name: "Heading 2" }).click();
    // Puts the caret back into the heading after the menu, so the next Enter starts from a
    // heading.
    await page.getByText("Halls").click();
    await userEvent.keyboard("{End}{Enter}Both");
    await button("Insert Table").click();
    await button("Save").click();
    const [city, both] = ["Riyadh", "Both"].map((text) => ({
      paragraph: { ...look, children: [{ text, size: 16 }] },
    }));
    // Neither size nor style is left from the body text, as either would override what "Heading2"
    // sets in the file.
    const halls = { paragraph: { heading: "Heading2", children: [{ text: "Halls" }] } };
    // Cells take over the style and size of the body but not its spacing: the 140 after each
    // paragraph would stretch every row.
    const inCell = { style: "Letter", spacing: { before: 0, after: 0 } };
    const cellOf = (text: string) => ({
      children: [{ paragraph: { ...inCell, children: [{ text, size: 16 }] } }],
    });
    // A new table has two rows of three cells, from "Header 1" to "Item 3". It is expected right
    // after "Both", where the caret was, and before the old body.
    const rows = ["Header", "Item"].map((name) => ({
      cells: [1, 2, 3].map((number) => cellOf(`${name} ${number}`)),
    }));
    await expect
      .poll(() => written)
      .toEqual(documentOf(title, city!, halls, both!, { table: { rows } }, body));
  },
);

// The empty run states no size, and this must not make it count as larger than the 8 of the text
// below.
test("an empty line among small text is no title", () => {
  const body = { children: [{ text: "Terms", size: 8 }] };
  expect(isTitleAbove({ children: [{ text: "" }] }, body)).toBe(false);
});

// The longest single line is the small print, with 80 characters of size 7. Size 12 has 40 + 50 =
// 90 in two lines and wins, and of these the longer one is expected, not the first.
test("the body of a letter is not its small print", () => {
  const line = (length: number, size: number) => ({
    paragraph: { children: [{ text: "x".repeat(length), size }] },
  });
  const letter = readBlocks(documentOf(line(40, 12), line(50, 12), line(80, 7)));
  expect(bodyOf(letter)).toEqual(line(50, 12).paragraph);
});

test("Tab in a text stays there, and below the table of a file it makes a row that looks like the last", async () => {
  await page.viewport(900, 700);
  const host = new TestHost();
  let written: unknown;
  const cell = { sourceId: "cell", shading: { fill: "EEEEEE" } };
  const total = { paragraph: { sourceId: "total", alignment: "right", text: "5" } };
  // The only row with the only cell, so Tab in it has no next cell to go to.
  const row = { sourceId: "row", cells: [{ ...cell, children: [total] }] };
  const data = documentOf({ paragraph: { text: "Sum:" } }, { table: { rows: [row] } });
  host.answer(officeContracts.getFileVersion, () => "1");
  host.answer(officeContracts.parseFile, () => ({ kind: "docx" as const, data }));
  host.answer(officeContracts.writeDocxFile, ({ document }) => {
    written = document;
    return { version: "1" };
  });
  await renderWithToasts(() => <DocxEditor appId={9} filePath="row.docx" />);
  await page.getByText("Sum:").click();
  // Outside a table, Tab is a character of the text: it is saved as "\t" in the run instead of
  // moving the focus.
  await userEvent.keyboard("{End}{Tab}12");
  await page.getByText("5", { exact: true }).click();
  await userEvent.keyboard("{Tab}6");
  await button("Save").click();
  const look = { follows: "total", alignment: "right" };
  const children = [{ paragraph: { ...look, children: [{ text: "6" }] } }];
  // The new row and cell say in `like` what they are modeled on and have no `sourceId`, which
  // would claim that they are already in the file. Shading and alignment are copied, the text "5"
  // is not. The old row stays exactly as it was read.
  const added = { like: "row", cells: [{ like: "cell", shading: cell.shading, children }] };
  await expect
    .poll(() => written)
    .toEqual(
      documentOf(
        { paragraph: { children: [{ text: "Sum:\t12" }] } },
        { table: { rows: [row, added] } },
      ),
    );
});

test("Tab goes through the cells of a new table, and typing replaces their texts", async () => {
  await page.viewport(900, 700);
  const host = new TestHost();
  host.answer(officeContracts.getFileVersion, () => "1");
  host.answer(officeContracts.parseFile, () => ({ kind: "docx" as const, data: documentOf() }));
  await renderWithToasts(() => <DocxEditor appId={8} filePath="table.docx" />);
  await button("Insert Table").click();
  // Three clicks select the whole text of the cell, so the first word typed replaces the
  // placeholder. From then on Tab has to select the text of each cell it enters.
  await page.getByText("Header 1").tripleClick();
  // Six words fill the two rows. Shift+Tab then goes back from "121" to "21", which "22" replaces,
  // and Tab goes on to the last cell, where "122" replaces "121".
  await userEvent.keyboard(
    "Month{Tab}VAT{Tab}Sum{Tab}May{Tab}21{Tab}121{Shift>}{Tab}{/Shift}22{Tab}122",
  );
  const texts = () => [...document.querySelectorAll("td")].map(({ textContent }) => textContent);
  const rows = ["Month", "VAT", "Sum", "May", "22", "122"];
  expect(texts()).toEqual(rows);
  // Tab in the last cell adds a row, so two words and an empty cell follow.
  await userEvent.keyboard("{Tab}June{Tab}23");
  expect(texts()).toEqual([...rows, "June", "23", ""]);
  // Three steps take back "23", "June" and the added row, in this order. The test fails if moving
  // between cells counts as a step of its own.
  await userEvent.keyboard("{Control>}zzz{/Control}");
  expect(texts()).toEqual(rows);
  // Adds the row once more, so that a composition begins in an empty cell.
  await userEvent.keyboard("{Tab}");
  // As an input method writes a word.
  for (const text of ["J", "Ju"])
    await cdp().send("Input.imeSetComposition", { text, selectionStart: 1, selectionEnd: 1 });
  // Commits the word. It has to replace the unfinished "Ju", leaving "July" once in the cell and
  // nothing of the steps before.
  await cdp().send("Input.insertText", { text: "July" });
  expect(texts()).toEqual([...rows, "July", "", ""]);
});

test("who replaces the text of a cell keeps its pictures, and takes back a pasted list at once", async () => {
  await page.viewport(900, 700);
  const host = new TestHost();
  let written: unknown;
  // `hasObjects` says that the paragraph holds something besides its text, here shown as a
  // placeholder. Called without runs, the helper describes the same paragraph after its text is
  // gone.
  const stamp = (...children: Run[]) => ({
    paragraph: { sourceId: "stamp", hasObjects: true, children },
  });
  const table = tableOf({ paragraph: { sourceId: "name", text: "Paid" } }, stamp({ text: "by" }));
  host.answer(officeContracts.getFileVersion, () => "1");
  host.answer(officeContracts.parseFile, () => ({
    kind: "docx" as const,
    data: documentOf(table),
  }));
  host.answer(officeContracts.writeDocxFile, ({ document }) => {
    written = document;
    return { version: "1" };
  });
  await renderWithToasts(() => <DocxEditor appId={12} filePath="stamp.docx" />);
  await expect.element(page.getByText("[Embedded document object]")).toBeVisible();
  await page.getByText("Paid").click();
  const all = "{Control>}a{/Control}";
  // Select all covers both paragraphs of the cell. "Open" takes the place of the first one's text,
  // while the second has to survive without its "by", or the object in it would be lost from the
  // file.
  await userEvent.keyboard(`${all}Open`);
  const clipboardData = new DataTransfer();
  // Tabs between words and one line per row, as spreadsheets copy their cells.
  clipboardData.setData("text/plain", "May\t1\nJune\t2\nJuly\t3");
  document.activeElement?.dispatchEvent(
    new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
  );
  const cell = () => document.querySelector("td [contenteditable]")?.textContent;
  await expect.poll(cell).toContain("July");
  // One step has to take back the whole paste. The text is compared at once and exactly, so
  // neither a pasted line nor the typed "Open" may be affected.
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(cell()).toBe("Open");
  await button("Save").click();
  const name = { paragraph: { sourceId: "name", children: [{ text: "Open" }] } };
  await expect.poll(() => written).toEqual(documentOf(tableOf(name, stamp())));
});

test("a footnote goes with its sentence, also back, and to another document as a text", async () => {
  await page.viewport(900, 700);
  const host = new TestHost();
  let written: unknown;
  // Signs that stand for the notes inside the plain text of a paragraph. They are part of the
  // string, so they can be selected, cut and deleted like letters.
  const [one, two] = ["1", "2"].map((id) => noteSignOf("footnote", id));
  const data = documentOf(
    { paragraph: { sourceId: "1", text: `Rent.${one} Pets.${two}` } },
    { paragraph: { sourceId: "2", text: "Term." } },
  );
  host.answer(officeContracts.getFileVersion, () => "1");
  host.answer(officeContracts.parseFile, () => ({ kind: "docx" as const, data }));
  host.answer(officeContracts.writeDocxFile, ({ document }) => {
    written = document;
    return { version: "1" };
  });
  // Ids count from 1 in the order of the texts. Each paragraph keeps its id while sentences move
  // between them.
  const textsOf = (...texts: string[]) =>
    documentOf(
      ...texts.map((text, index) => ({
        paragraph: { sourceId: String(index + 1), children: [{ text }] },
      })),
    );
  await renderWithToasts(() => <DocxEditor appId={15} filePath="notes.docx" />);
  await page.getByText(/^Rent/).click();
  // Five steps select "Rent." and the sixth the sign of its note, so that both are cut together.
  // The space before "Pets." stays behind.
  await userEvent.keyboard("{Home}{Shift>}{ArrowRight>6/}{/Shift}");
  await userEvent.cut();
  await page.getByText(/^Term/).click();
  await userEvent.keyboard("{End} ");
  await userEvent.paste();
  await button("Save").click();
  await expect.poll(() => written).toEqual(textsOf(` Pets.${two}`, `Term. Rent.${one}`));

  // Backspace removes the sign as a single character and leaves the full stop.
  await userEvent.keyboard("{End}{Backspace}");
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/plain", "!");
  // The note has the same sign as one of this document, so `data-of` alone tells that it belongs
  // elsewhere. Taken as a sign, it would point to the wrong note; its words are expected in
  // brackets instead.
  clipboardData.setData(
    "text/html",
    `!<span data-note="${one}" data-of="another" data-text="Lease, p. 4"></span>`,
  );
  document.activeElement?.dispatchEvent(
    new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
  );
  await button("Save").click();
  await expect.poll(() => written).toEqual(textsOf(` Pets.${two}`, "Term. Rent.! [Lease, p. 4]"));
  // Two steps back: the first removes the paste, the second brings the deleted note back, with the
  // same sign and thus the same words.
  await userEvent.keyboard("{Control>}z{/Control}{Control>}z{/Control}");
  await button("Save").click();
  await expect.poll(() => written).toEqual(textsOf(` Pets.${two}`, `Term. Rent.${one}`));
});

test("who copies all that is shown gets the words of the notes, too", async () => {
  const host = new TestHost();
  const sign = noteSignOf("footnote", "1");
  const data = {
    ...documentOf({ paragraph: { sourceId: "1", text: `Rent.${sign}` } }),
    margins: [{ sign, children: [{ paragraph: { text: "Without heating." } }] }],
  };
  host.answer(officeContracts.getFileVersion, () => "1");
  host.answer(officeContracts.parseFile, () => ({ kind: "docx" as const, data }));
  await renderWithToasts(() => <DocxEditor appId={15} filePath="notes.docx" />);
  await expect.element(page.getByText("Rent.")).toBeVisible();
  const area = document.querySelector<HTMLElement>("[data-area]")!;
  getSelection()?.selectAllChildren(document.body);
  // Sent to the body, as the selection covers the page and not one editable area.
  document.body.dispatchEvent(new ClipboardEvent("copy", { bubbles: true }));
  // Checked without waiting: a browser copies the page as it stands once the event has been
  // handled, so the words have to be there by then. They are for the copy alone and must disappear
  // again, which the poll after it waits for.
  expect(area.innerText).toBe("Rent. [Without heating.]");
  await expect.poll(() => area.innerText).toBe("Rent.");
});

test("clauses are copied with their numbers, which they lose again in another list", async () => {
  const host = new TestHost();
  // "%1" in the text of a level is the place of its number, so the count 2 shows as "§ 2".
  const levels = [
    { start: 1, format: "decimal", text: "§ %1", hasPlainDigits: false, goesOn: false },
  ];
  const numbering = { lists: { 1: { design: "1", levels, restarts: {} } }, headings: {} };
  const clause = (text: string, count: number) => {
    const number = { listId: 1, level: 0, count };
    return { paragraph: { sourceId: text, numbering: { reference: "list_1" }, number, text } };
  };
  host.answer(officeContracts.getFileVersion, () => "1");
  host.answer(officeContracts.parseFile, () => ({
    kind: "docx" as const,
    data: {
      ...documentOf(clause("Term", 1), clause("Rent", 2), { paragraph: { text: "Free" } }),
      numbering,
    },
  }));
  await renderWithToasts(() => <DocxEditor appId={19} filePath="clauses.docx" />);
  await expect.element(page.getByText("Rent")).toBeVisible();
  getSelection()?.selectAllChildren(document.querySelector("article")!);
  document.body.dispatchEvent(new ClipboardEvent("copy", { bubbles: true }));
  const article = document.querySelector("article")!;
  const clipboardData = new DataTransfer();
  // Read straight after the copy event, while the numbers are still written into the page. A
  // moment later they are gone from it, and the clipboard would hold bare clauses.
  clipboardData.setData("text/plain", article.innerText);
  clipboardData.setData("text/html", article.innerHTML);
  expect(article.innerText.split(/\n+/)).toEqual(["§ 1 Term", "§ 2 Rent", "Free"]);
  const areas = () =>
    [...document.querySelectorAll<HTMLElement>("[data-area]")].map((area) => area.innerText.trim());
  await expect.poll(areas).toEqual(["Term", "Rent", "Free"]);
  // The same clipboard is pasted below normal text and below a clause. Starting with the lower
  // place keeps the upper one as it was for the second round.
  for (const place of ["Free", "Rent"]) {
    await page.getByText(place, { exact: true }).first().click();
    await userEvent.keyboard("{End}{Enter}");
    document.activeElement?.dispatchEvent(
      new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
    );
  }
  const inList = ["Term", "Rent", "Free"];
  // In the list the new items get numbers of their own, so the copied "§ 1" and "§ 2" have to go,
  // or they would show twice. Below "Free" nothing numbers the lines, and the signs stay as a part
  // of the text.
  await expect
    .poll(areas)
    .toEqual(["Term", "Rent", ...inList, "Free", "§ 1 Term", "§ 2 Rent", "Free"]);
});

test("a pasted line keeps its bold words and raised figures, and is taken back also when it was the first edit", async () => {
  await page.viewport(900, 700);
  const host = new TestHost();
  let written: unknown;
  const data = documentOf({ paragraph: { sourceId: "1", text: "Between " } });
  host.answer(officeContracts.getFileVersion, () => "1");
  host.answer(officeContracts.parseFile, () => ({ kind: "docx" as const, data }));
  host.answer(officeContracts.writeDocxFile, ({ document }) => {
    written = document;
    return { version: "1" };
  });
  await renderWithToasts(() => <DocxEditor appId={13} filePath="lease.docx" />);
  await page.getByText("Between").click();
  await userEvent.keyboard("{End}");
  const clipboardData = new DataTransfer();
  // Plain text flattens raised figures: "16501" is 1650 with a raised 1. Only the HTML can tell
  // the two apart.
  clipboardData.setData("text/plain", "the Tenant of 16501 and 17002");
  // One figure is raised by a tag and the other by a style. The line break after "Tenant" is the
  // only space between two words, so it has to become a space, whereas the breaks at the ends must
  // add nothing.
  const html =
    "<p>\n<span>the </span><b style='color:red'>Tenant</b>\nof 1650<sup>1</sup> and 1700<span style='vertical-align:super'>2</span></p>\n";
  clipboardData.setData("text/html", html);
  const paste = () =>
    document.activeElement?.dispatchEvent(
      new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
    );
  paste();
  await expect.element(page.getByText("Tenant")).toBeVisible();
  // The paste is the first edit of all, so undo has to return to the text as it was read, with its
  // space at the end.
  await userEvent.keyboard("{Control>}z{/Control}");
  await expect.poll(() => document.querySelector("[data-area]")?.textContent).toBe("Between ");
  paste();
  await button("Save").click();
  // Bold is kept and the red is not. The raised figures become characters of their own, which need
  // no formatting, so they share a run with the text around them.
  const children = [
    { text: "Between the " },
    { text: "Tenant", bold: true },
    { text: " of 1650¹ and 1700²" },
  ];
  await expect.poll(() => written).toEqual(documentOf({ paragraph: { sourceId: "1", children } }));
});

test("pasted paragraphs keep their looks, and neither a picture nor what is typed to search for changes the text", async () => {
  await page.viewport(900, 700);
  const host = new TestHost();
  let written: unknown;
  const data = documentOf({ paragraph: { sourceId: "1", text: "Lease. Signed" } });
  host.answer(officeContracts.getFileVersion, () => "1");
  host.answer(officeContracts.parseFile, () => ({ kind: "docx" as const, data }));
  host.answer(officeContracts.writeDocxFile, ({ document }) => {
    written = document;
    return { version: "1" };
  });
  await renderWithToasts(() => <DocxEditor appId={17} filePath="letter.docx" />);
  const paste = (text: string, html: string) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", text);
    clipboardData.setData("text/html", html);
    document.activeElement?.dispatchEvent(
      new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
    );
  };
  await page.getByText("Lease. Signed").click();
  // "Lease. " has seven characters, so the caret stands right before "Signed".
  await userEvent.keyboard("{Home}{ArrowRight>7/}");
  // The items are never closed, which HTML allows, and their numbers are in the plain text only.
  // Each line has to be matched with the page without its "1." to find which words are bold or
  // italic.
  const items = "<ol><li><p>The <b>Tenant</b>\npays</p><li><p>No <i>pets</i></p></ol>";
  // The outer `b` is switched off by its style, and the bold word has only a font weight. Going by
  // tags alone would get both wrong: "Zurich, " bold, and "May" no different from it.
  const end = `<b style="font-weight:normal"><p>Zurich, <span style="font-weight:700">May</span></p></b>`;
  paste(
    "Terms\n    1. The Tenant pays\n    2. No pets\n\nZurich, May",
    `<p>Terms</p>${items}${end}`,
  );
  // The "!" continues the bold of "May". Then three letters of "Signed" are selected, which a
  // careless paste would delete.
  await userEvent.keyboard("!{Shift>}{ArrowRight>3/}{/Shift}");
  // Stands for a clipboard without any text, as with a picture. The selected letters have to stay.
  paste("", "");
  // The search has to take the focus, or "rent" would replace the selection in the document.
  await userEvent.keyboard("{Control>}f{/Control}rent");
  await button("Save").click();
  const follows = "1";
  // The last paragraph holds "Signed" from behind the caret, so it is the one with `restOf`. The
  // lines between are new and just follow the first, including the empty one.
  await expect
    .poll(() => written)
    .toEqual(
      documentOf(
        { paragraph: { sourceId: "1", children: [{ text: "Lease. Terms" }] } },
        {
          paragraph: {
            follows,
            children: [{ text: "    1. The " }, { text: "Tenant", bold: true }, { text: " pays" }],
          },
        },
        {
          paragraph: {
            follows,
            children: [{ text: "    2. No " }, { text: "pets", italic: true }],
          },
        },
        { paragraph: { follows, children: [{ text: "" }] } },
        {
          paragraph: {
            follows,
            restOf: "1",
            children: [{ text: "Zurich, " }, { text: "May!", bold: true }, { text: "Signed" }],
          },
        },
      ),
    );
});

test("a pasted text keeps its empty lines, unless they would be items of a list", async () => {
  const host = new TestHost();
  const numbering = { reference: "list_1", isOrdered: true };
  const data = documentOf(
    { paragraph: { sourceId: "1", text: "Letter" } },
    { paragraph: { sourceId: "2", numbering, text: "Clause" } },
  );
  host.answer(officeContracts.getFileVersion, () => "1");
  host.answer(officeContracts.parseFile, () => ({ kind: "docx" as const, data }));
  await renderWithToasts(() => <DocxEditor appId={18} filePath="lines.docx" />);
  const clipboardData = new DataTransfer();
  // The breaks at both ends add no paragraphs, and three breaks between the words mean two empty
  // lines. In the letter these two are kept; in the list each would be a numbered item without
  // words, so they are dropped.
  clipboardData.setData("text/plain", "\r\nYours\r\n\r\n\r\nAda\r\n\r\n");
  for (const place of ["Letter", "Clause"]) {
    await page.getByText(place).click();
    await userEvent.keyboard("{End}");
    document.activeElement?.dispatchEvent(
      new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
    );
  }
  const areas = () =>
    [...document.querySelectorAll<HTMLElement>("[data-area]")].map((area) => area.innerText.trim());
  await expect.poll(areas).toEqual(["LetterYours", "", "", "Ada", "ClauseYours", "Ada"]);
});

test("underlined words, callouts and dividers are saved as the page shows them", async () => {
  await page.viewport(900, 700);
  const host = new TestHost();
  let written: unknown;
  const data = documentOf({ paragraph: { sourceId: "1", text: "Rent" } });
  host.answer(officeContracts.getFileVersion, () => "1");
  host.answer(officeContracts.parseFile, () => ({ kind: "docx" as const, data }));
  host.answer(officeContracts.writeDocxFile, ({ document }) => {
    written = document;
    return { version: "1" };
  });
  await renderWithToasts(() => <DocxEditor appId={15} filePath="looks.docx" />);
  await page.getByText("Rent").click();
  // Both keys are pressed while Control is down: A selects the text and U underlines it.
  await userEvent.keyboard("{Control>}au{/Control}");
  await button("Insert Horizontal Divider").click();
  // The callout is expected above the divider although it was inserted later: the divider does not
  // take the focus, so both go right below "Rent". The callout does take it, and the next word
  // becomes its text.
  await button("Insert Callout Container").click();
  await userEvent.keyboard("Note");
  await button("Save").click();
  // Just the style of a line matters here; `objectContaining` lets its width and color be
  // anything.
  const line = expect.objectContaining({ style: "single" });
  // A callout is a paragraph with lines on all four sides, a divider an empty one with a line at
  // the bottom.
  const box = { top: line, bottom: line, left: line, right: line };
  await expect
    .poll(() => written)
    .toMatchObject(
      documentOf(
        { paragraph: { sourceId: "1", children: [{ text: "Rent", underline: true }] } },
        { paragraph: { border: box, children: [{ text: "Note" }] } },
        { paragraph: { border: { bottom: line }, text: "" } },
      ),
    );
});

test("a clause that is cut and pasted stays the same one, and what is typed before it or in its old place is new", async () => {
  await page.viewport(900, 700);
  const host = new TestHost();
  let written: unknown;
  // The space that does not break has to survive the cut and the paste, so the expected text has
  // it as well.
  const data = documentOf(
    { paragraph: { sourceId: "1", text: "Rent:\u00a0500" } },
    { paragraph: { sourceId: "2", text: "Pets" } },
  );
  host.answer(officeContracts.getFileVersion, () => "1");
  host.answer(officeContracts.parseFile, () => ({ kind: "docx" as const, data }));
  host.answer(officeContracts.writeDocxFile, ({ document }) => {
    written = document;
    return { version: "1" };
  });
  await renderWithToasts(() => <DocxEditor appId={14} filePath="moved.docx" />);
  await page.getByText("Rent: 500").click();
  await userEvent.keyboard("{Control>}a{/Control}");
  await userEvent.cut();
  // Typed into the emptied paragraph, before the cut clause is back. It must not keep id "1", or
  // two paragraphs would claim it after the paste.
  await userEvent.keyboard("Rent: none");
  await page.getByText("Pets").click();
  await userEvent.keyboard("{End}{Enter}");
  await userEvent.paste();
  // Editing the clause after the move must not cost it its identity: it is expected as "Rent:
  // 5000" with id "1".
  await userEvent.keyboard("0");
  await page.getByText("Pets").click();
  // Enter at the start of "Pets" opens a line above it. The new line is the new paragraph, and the
  // one with the text stays the one of the file.
  await userEvent.keyboard("{Home}{Enter}{ArrowUp}Fires");
  await page.getByText("Pets").click();
  // The same from the other side: "Noise" is typed into the old paragraph and then split off, so
  // the text before the caret is new and "Pets." keeps id "2".
  await userEvent.keyboard("{End}.{Home}Noise{Enter}");
  await button("Save").click();
  const texts = ["Rent: none", "Fires", "Noise", "Pets.", "Rent:\u00a05000"];
  const [added, before, typed, changed, moved] = texts.map((text) => ({ children: [{ text }] }));
  await expect
    .poll(() => written)
    .toEqual(
      documentOf(
        { paragraph: { follows: "1", ...added } },
        { paragraph: { follows: "2", ...before } },
        { paragraph: { follows: "2", ...typed } },
        { paragraph: { sourceId: "2", ...changed } },
        { paragraph: { sourceId: "1", ...moved } },
      ),
    );
});

test("a changed clause that is pasted before another one stays the same, too", async () => {
  await page.viewport(900, 700);
  const host = new TestHost();
  let written: unknown;
  const pets = { paragraph: { sourceId: "2", text: "Pets" } };
  const data = documentOf({ paragraph: { sourceId: "1", text: "Rent: 500" } }, pets);
  host.answer(officeContracts.getFileVersion, () => "1");
  host.answer(officeContracts.parseFile, () => ({ kind: "docx" as const, data }));
  host.answer(officeContracts.writeDocxFile, ({ document }) => {
    written = document;
    return { version: "1" };
  });
  await renderWithToasts(() => <DocxEditor appId={16} filePath="before.docx" />);
  await page.getByText("Rent: 500").click();
  // The clause is changed before it is cut, so its text no longer equals that of the file and
  // cannot be what it is recognized by.
  await userEvent.keyboard("{End}0{Control>}a{/Control}");
  await userEvent.cut();
  // Removes the emptied paragraph, so nothing is left in the old place.
  await userEvent.keyboard("{Backspace}");
  await page.getByText("Pets").click();
  await userEvent.keyboard("{Home}");
  await userEvent.paste();
  // The paste has joined the clause to the front of "Pets", and Enter parts them again. Each half
  // has to find its own id, and "Pets" is even expected in the shape in which it was read.
  await userEvent.keyboard("{Enter}");
  await button("Save").click();
  const rent = { paragraph: { sourceId: "1", children: [{ text: "Rent: 5000" }] } };
  await expect.poll(() => written).toEqual(documentOf(rent, pets));
});

test("Backspace and Delete join paragraphs of the file, and take an empty line away", async () => {
  await page.viewport(900, 700);
  const host = new TestHost();
  let written: unknown;
  const [one, none, two, three] = ["One", "", "Two", "Three"].map((text, index) => ({
    paragraph: { sourceId: String(index), text },
  }));
  host.answer(officeContracts.getFileVersion, () => "1");
  const data = documentOf(one!, none!, two!, three!);
  host.answer(officeContracts.parseFile, () => ({ kind: "docx" as const, data }));
  host.answer(officeContracts.writeDocxFile, ({ document }) => {
    written = document;
    return { version: "1" };
  });
  await renderWithToasts(() => <DocxEditor appId={15} filePath="joined.docx" />);
  await page.getByText("Two").click();
  // The first Backspace removes the empty line and the second joins "Two" to "One". The comma is
  // typed where they meet, and Delete at the end pulls "Three" up.
  await userEvent.keyboard("{Home}{Backspace}{Backspace}, {End}{Delete}");
  await button("Save").click();
  const children = [{ text: "One, TwoThree" }];
  // `joined` lists the paragraphs whose text was taken in, in order. The empty one, id "1", is not
  // among them, as nothing of it was left to join.
  await expect
    .poll(() => written)
    .toEqual(documentOf({ paragraph: { sourceId: "0", joined: ["2", "3"], children } }));
  // Enough steps to take back both Backspaces, the typing and the Delete. The save then has to
  // equal the first data, without `joined` and with plain `text` instead of runs.
  await userEvent.keyboard("{Control>}z{/Control}".repeat(5));
  await button("Save").click();
  await expect.poll(() => written).toEqual(data);
});

test("a Hebrew sentence that begins with a Latin name runs from right to left", async () => {
  const host = new TestHost();
  // The second text has a Latin name at either end. Judged by its first letter, it would run from
  // left to right.
  const texts = ["חוזה שכירות", "IBM משלמת ל-Dell"];
  const data = documentOf(...texts.map((text) => ({ paragraph: { text } })));
  host.answer(officeContracts.getFileVersion, () => "1");
  host.answer(officeContracts.parseFile, () => ({ kind: "docx" as const, data }));
  await renderWithToasts(() => <DocxEditor appId={10} filePath="rent.docx" />);
  const area = page.getByRole("textbox").last();
  await expect.element(area).toBeVisible();
  const text = area.element().firstChild!;
  // Measures where a name is drawn: a range around its letters gives their left edge in the
  // window.
  const placeOf = (name: string) => {
    const range = document.createRange();
    range.setStart(text, texts[1]!.indexOf(name));
    range.setEnd(text, texts[1]!.indexOf(name) + name.length);
    return range.getBoundingClientRect().left;
  };
  // Read from the right, the name at the beginning stands further right than the one at the end.
  expect(placeOf("IBM")).toBeGreaterThan(placeOf("Dell"));
});

// The counts in the data are all 1, as if each clause came first, so the expected numbers can only
// come from the order of the blocks.
test("clauses have the numbers that the saved file will show", () => {
  const levels = ["§ %1", "%1.%2"].map((text) => {
    return { start: 1, format: "decimal", text, hasPlainDigits: false, goesOn: false };
  });
  const list = { design: "1", levels, restarts: {} };
  // A heading names no numbering of its own. Its level in the list is found here, by its style.
  const numbering = { lists: { 1: list }, headings: { Heading1: { listId: 1, level: 0 } } };
  const number = { listId: 1, level: 0, count: 1 };
  const title = { paragraph: { sourceId: "a", heading: "Heading1", number } };
  const clause = {
    paragraph: { numbering: { reference: "list_1", level: 1 }, number: { ...number, level: 1 } },
  };
  const children = [title, clause, tableOf(clause), clause, title, clause, { paragraph: {} }];
  const blocks = readBlocks({ sections: [{ children }] });
  const numbersOf = (shown: typeof blocks) => [...itemNumbersOf(shown, numbering).values()];
  // The clause in the table counts as 1.2 but is not among the blocks with a number to show, hence
  // the step from 1.1 to 1.3. The second title raises the first level and starts the second one
  // anew.
  expect(numbersOf(blocks)).toEqual(["§ 1", "1.1", "1.3", "§ 2", "2.1"]);
  // Without the first title, its clauses still count below 1, and the next title stays "§ 2".
  expect(numbersOf(blocks.slice(1))).toEqual(["1.1", "1.3", "§ 2", "2.1"]);
  // Normal text that becomes a heading, and a heading that becomes normal text.
  const withLevel = (index: number, headingLevel: number) =>
    blocks.map((block, at) =>
      at === index && "look" in block ? { ...block, look: { ...block.look, headingLevel } } : block,
    );
  // Index 6 is the empty paragraph at the end. As a heading it becomes the third title.
  expect(numbersOf(withLevel(6, 1)).at(-1)).toBe("§ 3");
  // Index 4 is the second title. Once it is normal text, the clause after it no longer starts anew
  // and goes on from 1.3 to 1.4.
  expect(numbersOf(withLevel(4, 0)).slice(2)).toEqual(["1.3", "1.4"]);
});

test("an arrow key leaves a paragraph only from its first line, and its second one may begin where that ends", async () => {
  await page.viewport(900, 700);
  const host = new TestHost();
  // Long enough to wrap in a window of this width. The lines below the first come from wrapping
  // alone, with no line break in the text.
  const long = "The tenant pays at the beginning of each month. ".repeat(4).trim();
  const data = documentOf({ paragraph: { text: "Rent" } }, { paragraph: { text: long } });
  host.answer(officeContracts.getFileVersion, () => "1");
  host.answer(officeContracts.parseFile, () => ({ kind: "docx" as const, data }));
  await renderWithToasts(() => <DocxEditor appId={31} filePath="lines.docx" />);
  const texts = () =>
    [...document.querySelectorAll<HTMLElement>("[data-area]")].map((area) => area.innerText.trim());
  await page.getByText(long).click();
  // Home puts the caret at the start of the last line, which is the same place in the text as the
  // end of the line above. Taken for the latter, ArrowUp would leave the paragraph too early, and
  // "1. " would end up in "Rent".
  await userEvent.keyboard("{Control>}{End}{/Control}{Home}{ArrowUp}{Home}1. ");
  await expect.poll(texts).toEqual(["Rent", `1. ${long}`]);
  // Now the caret really is in the first line, though at its end, where the second begins. ArrowUp
  // has to leave the paragraph from here, so the colon belongs behind "Rent".
  await userEvent.keyboard("{End}{ArrowUp}{End}:");
  await expect.poll(texts).toEqual(["Rent:", `1. ${long}`]);
});
