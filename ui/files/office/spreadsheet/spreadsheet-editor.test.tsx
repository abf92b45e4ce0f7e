/*
 * Drives the whole editor in a real browser, with keys, mouse, clipboard and input methods, and
 * then compares what was saved with what a user would expect. Each test opens a session on one
 * sheet of texts, acts on cells found by their address, and reads the saved workbook from an
 * object that stands for the disk. Keys go to whatever has the focus, so the order of the steps
 * matters, and the tests wait for the page wherever a later step depends on it.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { cdp, page, userEvent } from "vitest/browser";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import "#ui/styles/base.css";
import { parseCellAddress } from "#bridge/shared/office/formula/addresses.ts";
import { setUserCountry, userForms } from "#bridge/shared/office/local-forms.ts";
import type { Workbook } from "#bridge/shared/office/formula/sheet.ts";
import { sheetOf, textsOf } from "#bridge/shared/office/test-support/sheets.ts";
import { SpreadsheetSession } from "./session.ts";
import { SpreadsheetEditor } from "./spreadsheet-editor.tsx";

const button = (name: string) => page.getByRole("button", { name, exact: true });
const field = (name: string) => page.getByRole("textbox", { name, exact: true });

/**
 * Finds a cell by its address among those in the page. A cell that is scrolled far out of view has
 * no element, so despite its type the result can be null, and several tests wait for just that.
 */
function cell(address: string) {
  const { row, col } = parseCellAddress(address)!;
  return document.querySelector<HTMLElement>(`[data-row="${row}"][data-col="${col}"]`)!;
}

/**
 * Renders the editor on one sheet and waits until its cells are there. Gives the disk, for tests
 * that look at names, styles or further sheets, and a function that saves and reads the first
 * sheet.
 */
async function open(rows: string[][]) {
  await page.viewport(900, 600);
  // Setting failure to a text makes each later save fail with it, until it is emptied.
  const disk = { sheets: [] as Workbook, failure: "" };
  async function save(sheets: Workbook) {
    if (disk.failure) throw new Error(disk.failure);
    disk.sheets = sheets;
  }
  const session = new SpreadsheetSession({
    initialSheets: [sheetOf(rows)],
    allowFormatting: true,
    allowMultipleSheets: true,
    onSave: save,
  });
  await renderWithToasts(() => (
    <div style={{ height: 420 }}>
      <SpreadsheetEditor fileLabel="a.xlsx" session={session} onDiscard={async () => {}} />
    </div>
  ));
  // D8 may be empty, but it must have been drawn before a test can press on cells.
  await expect.poll(() => cell("D8")).not.toBeNull();
  async function saved(height: number, width: number) {
    await button("Save").click();
    // The button is disabled once nothing is left to save, so the disk is read after the save has
    // ended.
    await expect.element(button("Save")).toBeDisabled();
    return textsOf(disk.sheets[0]!.grid, height, width);
  }
  return { disk, saved };
}

test("typing, picking a range, cancelling and the formula bar edit cells; the handle fills", async () => {
  const { saved } = await open([]);
  await userEvent.click(cell("A1"));
  // Escape drops the x, so the formula begins in an empty A3. It is left open after the bracket
  // for the drag to fill in A1:A2.
  await userEvent.keyboard("10{Enter}30{Enter}x{Escape}=SUM(");
  await userEvent.dragAndDrop(cell("A1"), cell("A2"));
  await userEvent.keyboard("){Tab}");
  expect(cell("A3").textContent).toBe("40");
  await field("Formula").click();
  // Tab has led to B3, so the formula bar edits that cell. Enter goes on to B4, and the arrow key
  // back to B3, where the fill must begin.
  await userEvent.keyboard("=A3*2{Enter}{ArrowUp}");
  await userEvent.dragAndDrop(page.getByTestId("fill-handle"), cell("B4"));
  // The filled B4 holds =A4*2, and A4 is empty, so the sum of the selected cells is 80 + 0.
  await expect.element(page.getByText("SUM: 80")).toBeVisible();
  expect(await saved(4, 2)).toEqual([
    ["10", ""],
    ["30", ""],
    ["=SUM(A1:A2)", "=A3*2"],
    ["", "=A4*2"],
  ]);
});

test("a blank sheet takes what is typed at once, but not from another field", async () => {
  const { saved } = await open([]);
  // No cell is clicked before, so the sheet must have taken the focus by itself.
  await userEvent.keyboard("Oak{Enter}");
  expect(await saved(1, 1)).toEqual([["Oak"]]);
  const chat = document.body.appendChild(document.createElement("input"));
  onTestFinished(() => chat.remove());
  // The field has the focus before the second editor opens, and must still have it afterwards.
  chat.focus();
  await open([]);
  expect(document.activeElement).toBe(chat);
});

test("a press on a cell picks it where the formula lacks a reference, and else ends the edit", async () => {
  const { saved } = await open([["1", "2", "3"]]);
  await userEvent.click(cell("A2"));
  // Three steps to the left lead from the end to between the brackets, where a reference is
  // lacking.
  await userEvent.keyboard("=SUM()*2{ArrowLeft}{ArrowLeft}{ArrowLeft}");
  await userEvent.click(cell("A1"));
  // Takes the place of the A1 just picked, as nothing was typed in between. After the comma, a
  // second reference begins.
  await userEvent.dragAndDrop(cell("B1"), cell("C1"));
  await userEvent.keyboard(",");
  await userEvent.click(cell("A1"));
  await userEvent.click(cell("B1"), { modifiers: ["Shift"] });
  // Behind the 2 no reference can follow, so the next press ends the edit and selects B2.
  await userEvent.keyboard("{End}");
  await userEvent.click(cell("B2"));
  await userEvent.keyboard("5{Enter}");
  // B1:C1 gives 2 + 3 and A1:B1 gives 1 + 2, and twice 8 is 16.
  expect(cell("A2").textContent).toBe("16");
  expect(await saved(2, 2)).toEqual([
    ["1", "2"],
    ["=SUM(B1:C1,A1:B1)*2", "5"],
  ]);
});

test("an arrow key goes on from a typed figure, and moves inside a text that was opened", async () => {
  const { saved } = await open([]);
  await userEvent.click(cell("A1"));
  // The arrows end each typed figure and lead around from A1 over A2, B2 and B1 back to A1. After
  // F2 the arrow moves between 1 and 2 instead, so the 0 makes 102.
  await userEvent.keyboard(
    "12{ArrowDown}15{ArrowRight}7{ArrowUp}{ArrowLeft}{F2}{ArrowLeft}0{Enter}",
  );
  // F2 in the middle of typing switches too: the arrow then stays in 34, and the point makes 3.4.
  await userEvent.keyboard("{ArrowDown}34{F2}{ArrowLeft}.{Enter}");
  expect(await saved(3, 2)).toEqual([
    ["102", ""],
    ["15", "7"],
    ["3.4", ""],
  ]);
});

test("what is typed after Enter opened an empty cell, or after a line break, stays apart from other cells", async () => {
  const { saved } = await open([["", "Vilnius"]]);
  await userEvent.click(cell("A1"));
  // Enter on the empty A1 opens it, yet the arrow after 12 leaves the cell, unlike in a text
  // opened with F2.
  await userEvent.keyboard("{Enter}12{ArrowDown}15{ArrowDown}");
  // Alt or Control with Enter breaks the line within the cell; a plain Enter ends the entry, so
  // the 9 goes into the cell below.
  await userEvent.keyboard(
    "Oak St{Alt>}{Enter}{/Alt}Riga{Control>}{Enter}{/Control}LV{Enter}9{Enter}",
  );
  expect(await saved(4, 1)).toEqual([["12"], ["15"], ["Oak St\nRiga\nLV"], ["9"]]);
});

test("selected cells are filled in turn, from the first", async () => {
  const { saved } = await open([
    ["", "", "a"],
    ["", "", "b"],
    ["=SUM(A1:B2)", "c", "d"],
  ]);
  await userEvent.dragAndDrop(cell("A1"), cell("B2"));
  // Enter goes down the selected columns: 1 to A1, 2 to A2, 3 to B1, 4 to B2, and then back to A1.
  // Tab goes along the rows, so 5, 6 and 7 replace A1, B1 and A2, and just the 4 remains.
  await userEvent.keyboard("1{Enter}2{Enter}3{Enter}4{Enter}5{Tab}6{Tab}7{Enter}");
  expect(await saved(3, 3)).toEqual([
    ["5", "6", "a"],
    ["7", "4", "b"],
    ["=SUM(A1:B2)", "c", "d"],
  ]);
});

test("the keys that go through a sheet take the selected cell along", async () => {
  const { saved } = await open([["1", "2", "3"], ["4"]]);
  await userEvent.click(cell("C1"));
  await userEvent.keyboard("{Home}a{Enter}{PageDown}{PageDown}");
  // Two pages further down, A1 has left the page, so the keys that follow start from far below the
  // data.
  await expect.poll(() => cell("A1")).toBeNull();
  // The end of the sheet is C2, where the last filled row and column meet, although that cell is
  // empty. The way back leads to A1, whose a is deleted.
  await userEvent.keyboard("{Control>}{End}{/Control}b{Enter}{Control>}{Home}{/Control}{Delete}");
  expect(await saved(2, 3)).toEqual([
    ["", "2", "3"],
    ["4", "", "b"],
  ]);
});

test("Shift and the space bar select a row, and Shift and Delete cut it", async () => {
  const { saved } = await open([["1", "2"], ["3"]]);
  await userEvent.click(cell("B1"));
  // The row is selected from B1, but the cut takes all of it, so the paste in row 3 begins in
  // column A.
  await userEvent.keyboard(
    "{Shift>} {Delete}{/Shift}{ArrowDown}{ArrowDown}{Shift>}{Insert}{/Shift}",
  );
  // The paste reads the clipboard and ends later than the key press, so the test waits before it
  // saves.
  await expect.poll(() => cell("B3").textContent).toBe("2");
  expect(await saved(3, 2)).toEqual([
    ["", ""],
    ["3", ""],
    ["1", "2"],
  ]);
});

test("Control and an arrow key go to the end of a list, also while it is selected", async () => {
  const { saved } = await open([["1"], ["2"], ["3"], [""], ["9", "x"]]);
  await userEvent.click(cell("A1"));
  // The list ends at A3, so the 4 goes into the gap at A4 and joins the 9 below to the list.
  await userEvent.keyboard("{Control>}{ArrowDown}{/Control}{ArrowDown}4{Enter}");
  await userEvent.click(cell("A1"));
  // With the gap filled, the selection now reaches from A1 to A5, and the 9 is deleted as well.
  // The x in column B is not selected and stays.
  await userEvent.keyboard("{Control>}{Shift>}{ArrowDown}{/Shift}{/Control}{Delete}");
  // The selection still starts out from A1, so going right and back left in its row ends there,
  // and the 0 lands in A1.
  await userEvent.keyboard("{Control>}{ArrowRight}{ArrowLeft}{/Control}0{Enter}");
  expect(await saved(5, 2)).toEqual([
    ["0", ""],
    ["", ""],
    ["", ""],
    ["", ""],
    ["", "x"],
  ]);
});

test("Enter begins the next row where the Tabs of the last one began", async () => {
  const { saved } = await open([]);
  await userEvent.click(cell("B1"));
  // The Tabs began in column B, so Enter leads from E1 to B2, and from C2 to B3. An arrow key
  // begins anew: after it, Enter stays in column C, and 5 goes below 4.
  await userEvent.keyboard(
    "Oak{Tab}2{Tab}{Tab}9{Enter}Pine{Tab}3{Enter}{ArrowRight}4{Enter}5{Enter}",
  );
  expect(await saved(4, 5)).toEqual([
    ["", "Oak", "2", "", "9"],
    ["", "Pine", "3", "", ""],
    ["", "", "4", "", ""],
    ["", "", "5", "", ""],
  ]);
  await userEvent.click(cell("A6"));
  // The Tab leads to B6, but the arrows forget where the row began, so Enter goes from there to B7
  // and not back to A7.
  await userEvent.keyboard("Fir{Tab}{ArrowUp}{ArrowDown}7{Enter}8{Enter}");
  expect((await saved(7, 2)).slice(5)).toEqual([
    ["Fir", "7"],
    ["", "8"],
  ]);
});

test("a formula goes on while a cell of another sheet is picked for it", async () => {
  const { disk, saved } = await open([["40"], ["2"]]);
  await button("Add sheet").click();
  await userEvent.click(cell("A1"));
  await userEvent.keyboard("=");
  // A formula that lacks a reference is open, so the tab shows the other sheet without ending the
  // edit.
  await button("Sheet1").click();
  await userEvent.click(cell("A1"));
  await userEvent.keyboard("*");
  await userEvent.click(cell("A2"));
  await userEvent.keyboard("-10{Enter}");
  // Enter has led back to the sheet of the formula: 40 * 2 - 10 is 70.
  await expect.poll(() => cell("A1").textContent).toBe("70");
  await userEvent.keyboard("=A1+");
  await button("Sheet1").click();
  // Escape drops the formula and returns to its own sheet, so the 5 goes into A2 there, below the
  // 70.
  await userEvent.keyboard("{Escape}5{Enter}");
  // The first sheet was just looked at while picking, and must not have changed.
  expect(await saved(2, 1)).toEqual([["40"], ["2"]]);
  expect(textsOf(disk.sheets[1]!.grid, 2, 1)).toEqual([["='Sheet1'!A1*'Sheet1'!A2-10"], ["5"]]);
});

// With the month first, 31 is no month, so these texts stay texts. The message matters because
// they look like the date typed above them.
test.each(["31/12/2026", "31/12"])("the user hears of the text %s among dates", async (text) => {
  await open([]);
  await userEvent.click(cell("A1"));
  await userEvent.keyboard(`11/30/2026{Enter}${text}{Enter}`);
  await expect.element(page.getByText(new RegExp(`${text}.* is a text, not a date`))).toBeVisible();
});

test("a figure with the sign of a note is pasted as no other figure, and the user hears that totals lack it", async () => {
  const { saved } = await open([]);
  // As plain text the raised 1 is lost, and 1250 with a note reads as 12501. The table in HTML
  // still tells them apart, so the clipboard offers both.
  const html = "<table><tr><td>1666</td><td>1250<sup>1</sup></td></tr></table>";
  const types = { "text/html": new Blob([html], { type: "text/html" }) };
  vi.spyOn(navigator.clipboard, "readText").mockResolvedValue("1666\t12501");
  vi.spyOn(navigator.clipboard, "read").mockResolvedValue([new ClipboardItem(types)]);
  onTestFinished(() => void vi.restoreAllMocks());
  await userEvent.click(cell("A1"));
  await userEvent.keyboard("{Control>}v{/Control}");
  // The 1 stays a raised sign, which makes the cell a text and not another figure.
  await expect.poll(() => cell("B1").textContent).toBe("1250¹");
  await userEvent.keyboard("{ArrowDown}300{Enter}=SUM(B1:B2){Enter}");
  // The formula reads B1, which is no number, so its result lacks the 1250 and the user is told.
  await expect.element(page.getByText(/1250¹.*total/)).toBeVisible();
  expect(await saved(1, 2)).toEqual([["1666", "1250¹"]]);
});

test("the figures of selected hours are hours", async () => {
  await open([]);
  await userEvent.click(cell("A1"));
  await userEvent.keyboard("9:30{Enter}20:50{Enter}");
  await userEvent.dragAndDrop(cell("A1"), cell("A2"));
  // 9:30 and 20:50 make 30:20. As a time of day it would start again at 24 hours and show 6:20.
  await expect.element(page.getByText("SUM: 30:20")).toBeVisible();
  await expect.element(page.getByText("AVG: 15:10")).toBeVisible();
  await expect.element(page.getByText("COUNT: 2")).toBeVisible();
  await userEvent.click(cell("A1"));
  await userEvent.keyboard("40:00{Enter}");
  expect(cell("A1").textContent).toBe("40:00");
});

test("the keypad types the decimal sign of the country", async () => {
  // Read before the country is changed, as the forms are shared with the other tests and must be
  // set back.
  const { locale } = userForms;
  setUserCountry("fr-FR");
  onTestFinished(() => setUserCountry(locale));
  const { saved } = await open([]);
  // Both presses send the same key and text; just the code tells the keypad from the main
  // keyboard.
  const point = { type: "keyDown", key: ".", text: "." } as const;
  await userEvent.click(cell("A1"));
  // The first key in a cell must be changed as well as one within a figure, such as the one after
  // 12 below.
  await cdp().send("Input.dispatchKeyEvent", { ...point, code: "NumpadDecimal" });
  await userEvent.keyboard("5{Enter}12");
  await cdp().send("Input.dispatchKeyEvent", { ...point, code: "NumpadDecimal" });
  await userEvent.keyboard("50{Enter}a");
  await cdp().send("Input.dispatchKeyEvent", { ...point, code: "Period" });
  await userEvent.keyboard("b{Enter}");
  // The keypad gave commas, and the point of the main keyboard stays a point.
  expect(await saved(3, 1)).toEqual([[",5"], ["12,50"], ["a.b"]]);
  // The arrow selects the date again, so that the figures of the selection show it.
  await userEvent.keyboard("05/11/2026{Enter}{ArrowUp}");
  await expect.element(page.getByText("MAX: 05/11/2026")).toBeVisible();
});

test("an input method types into the selected cell, and into a sheet's name", async () => {
  const { disk, saved } = await open([["", "old"]]);
  await userEvent.click(cell("A1"));
  const compose = (text: string) =>
    cdp().send("Input.imeSetComposition", { text, selectionStart: 1, selectionEnd: 1 });
  // The first sign of a composition must begin the edit without being typed as such; the later
  // ones replace it until the word is inserted.
  await compose("n");
  await compose("に");
  await cdp().send("Input.insertText", { text: "日本" });
  await userEvent.keyboard("{Tab}");
  // B1 holds a text, which the composed one replaces as plain typing would.
  await compose("ㅎ");
  await cdp().send("Input.insertText", { text: "한" });
  await userEvent.keyboard("{Enter}");
  await button("Sheet1").dblClick();
  await compose("に");
  // Takes the word over, and leaves the field open.
  const enter = { type: "rawKeyDown", key: "Enter", windowsVirtualKeyCode: 229 } as const;
  await cdp().send("Input.dispatchKeyEvent", enter);
  // The Enter before belonged to the input method. Had it closed the field, this text would not
  // reach the name of the sheet.
  await cdp().send("Input.insertText", { text: "日" });
  await userEvent.keyboard("{Enter}");
  expect(await saved(2, 2)).toEqual([
    ["日本", "한"],
    ["", ""],
  ]);
  expect(disk.sheets[0]?.name).toBe("日");
});

test("the sheet is unsaved after a failure, and after an undo and another edit", async () => {
  const { disk, saved } = await open([]);
  await userEvent.click(cell("A1"));
  await userEvent.keyboard("a{Enter}");
  await saved(1, 1);
  await userEvent.click(cell("A1"));
  // One step was done at the time of the save, and after the undo and the b it is one again. The
  // sheet still differs from the saved one, so the count of steps cannot tell whether it is saved.
  await userEvent.keyboard("{Control>}z{/Control}b{Enter}");
  disk.failure = "Disk full";
  await button("Save").click();
  await expect.element(page.getByText("Failed to save: Disk full")).toBeVisible();
  // A failed save must leave the button enabled, so that the user can try again.
  await expect.element(button("Save")).toBeEnabled();
});

test("the menu of another column sorts the list around the selected cell", async () => {
  const list = [
    ["Name", "Cost"],
    ["b", "2"],
    ["a", "1"],
  ];
  const { disk } = await open([...list, [""], ["Other", "Cost"], ["d", "4"], ["c", "3"]]);
  // The selected cell is in the second list, and its row decides what is sorted; the menu opened
  // below gives just the column.
  await userEvent.click(cell("A6"));
  const scroller = cell("A6").closest(".overflow-auto")!;
  scroller.scrollTo(0, scroller.scrollHeight);
  // Waits for the last rows, so that the selected cell is far out of view when the menu opens.
  await expect.poll(() => cell("A100")).not.toBeNull();
  await page.getByRole("columnheader", { name: "B", exact: true }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Sort A → Z" }).click();
  // The view stays where the user has scrolled to.
  expect(cell("A100")).not.toBeNull();
  await button("Save").click();
  await expect.element(button("Save")).toBeDisabled();
  const names = textsOf(disk.sheets[0]!.grid, 7, 1).flat();
  // Sorted by cost, c with 3 comes before d with 4. The first list keeps b above a, although its
  // costs are in the same column.
  expect(names).toEqual(["Name", "b", "a", "", "Other", "c", "d"]);
});

test("the menu of a row deletes all rows that are selected with it", async () => {
  const { disk } = await open([["1"], ["=A1+B2", "2"], ["=A2+B3", "4"], ["=A3+B4", "8"]]);
  const header = (row: number) => page.getByRole("rowheader", { name: `${row}`, exact: true });
  await header(2).click();
  await header(3).click({ modifiers: ["Shift"] });
  // The press is on a row that is already selected, so both rows must stay selected for the menu.
  await header(2).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete row" }).click();
  await button("Save").click();
  await expect.element(button("Save")).toBeDisabled();
  // The last row moves up from 4 to 2. Its =A3+B4 read a deleted cell, and now goes on from the
  // row above as =A1+B2, so the running sum is not broken.
  expect(textsOf(disk.sheets[0]!.grid, 3, 2)).toEqual([
    ["1", ""],
    ["=A1+B2", "8"],
    ["", ""],
  ]);
});

test("sorting keeps blank rows last; a search replaces literally and doesn't hold the cursor", async () => {
  const { disk } = await open([
    ["n", "a.b"],
    ["10", "=A2", "axb"],
    ["9", "=A3", "A.B"],
  ]);
  // The n is no entry and stays on top. Below it, 9 comes before 10 as a number, where texts would
  // be the other way round.
  await page.getByRole("columnheader", { name: "A", exact: true }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Sort A → Z" }).click();
  await button("Find & replace (Ctrl+F)").click();
  await field("Find").fill("a.b");
  await button("Previous match").click();
  // After the sort, A.B stands in C2. It is found regardless of case, while axb is not, as the
  // point means itself and no other sign.
  await expect.element(page.getByLabelText("Address")).toHaveTextContent("C2");
  await userEvent.click(cell("A4"));
  // The search is still open, but the typed texts must go into the cells and not into its fields.
  await userEvent.keyboard("p{Tab}q{Enter}");
  // In a replacement by a pattern, these signs would stand for the match itself; here they must
  // appear as they are.
  await field("Replace with").fill("$&");
  await button("Replace all").click();
  await userEvent.keyboard("{Control>}s{/Control}");
  await expect.element(button("Save")).toBeDisabled();
  expect(textsOf(disk.sheets[0]!.grid, 4, 3)).toEqual([
    ["n", "$&", ""],
    ["9", "=A2", "$&"],
    ["10", "=A3", "axb"],
    ["p", "q", ""],
  ]);
});

test("what is typed after a row or column was added belongs to it", async () => {
  await open([["a"]]);
  await button("Row").click();
  await userEvent.keyboard("x{Enter}");
  // The new row comes below the 100 there were, and is selected at once, so the x needs no click.
  await expect.poll(() => cell("A101")?.textContent).toBe("x");
  await button("Column").click();
  await userEvent.keyboard("y{Enter}");
  // Enter after the x led to row 102. The new column keeps that row, so the y goes into AA102, and
  // its Enter to AA103.
  await expect.element(page.getByLabelText("Address")).toHaveTextContent("AA103");
});

test("a dropdown list is made and used; sheets are added and renamed", async () => {
  const { disk, saved } = await open([]);
  await userEvent.click(cell("A1"), { button: "right" });
  await page.getByRole("menuitem", { name: "Dropdown list options…" }).click();
  // The list is 257 characters long, which is too much to be applied.
  await field("Dropdown options").fill(`Open, ${"x".repeat(251)}`);
  await expect.element(button("Apply")).toBeDisabled();
  // The empty option and the second Open are dropped, as the saved style shows at the end.
  await field("Dropdown options").fill("Open, Done,, Open");
  await userEvent.keyboard("{Enter}");
  // As it fades out, it gives the focus back to the cells.
  await expect.element(field("Dropdown options")).not.toBeInTheDocument();
  await page.getByText("Select…").click();
  // The menu must have the focus before the keys come, or they would go to the cell.
  await expect.element(page.getByRole("menu")).toHaveFocus();
  await userEvent.keyboard("Done{Enter}");
  // The shortcut for bold is meant for the cell, so the menu has to be gone first.
  await expect.element(page.getByRole("menu")).not.toBeInTheDocument();
  await userEvent.keyboard("{Control>}b{/Control}");
  // Scrolls the first sheet down, so that A1 leaves the page. The new sheet must then show its own
  // top instead of keeping that place.
  await userEvent.wheel(cell("A3"), { delta: { y: 1_500 } });
  await expect.poll(() => cell("A1")).toBeNull();
  await button("Add sheet").click();
  await expect.poll(() => cell("A1")).not.toBeNull();
  await button("Sheet2").dblClick();
  // The old name is selected as the field opens, so typing replaces it.
  await userEvent.keyboard("Costs{Enter}");
  await saved(1, 1);
  expect(disk.sheets.map(({ name }) => name)).toEqual(["Sheet1", "Costs"]);
  // The choice, the list and the bold type all end up in one cell, and none of them may undo
  // another.
  expect(disk.sheets[0]?.grid[0]?.[0]).toEqual({
    text: "Done",
    style: { bold: true, options: ["Open", "Done"] },
  });
});
