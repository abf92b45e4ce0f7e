/*
 * Times edits and jumps of the scroll bar in a large workbook that is opened in the application's
 * code view. The workbook is written straight into the app's folder and opened by clicks, as a
 * user would do it. The clocks start only once the first cell can be clicked, so loading is not
 * part of the figures.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import ExcelJS from "exceljs";
import { Studio } from "../e2e/studio.ts";
import { type Figure, startStepClock, watchLongTasks } from "./measure.ts";

const rounds = 20;

/** 10,000 rows of nine numbers and their sum. */
async function largeWorkbook(): Promise<Uint8Array> {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("Sales");
  // Rows count from 1, as in the formulas. Row 1 holds 1 to 9 in A to I, and its formula in the
  // tenth column adds up to 45.
  for (let row = 1; row <= 10_000; row++)
    sheet.addRow([
      ...Array.from({ length: 9 }, (_, col) => row + col),
      { formula: `SUM(A${row}:I${row})` },
    ]);
  return new Uint8Array(await workbook.xlsx.writeBuffer());
}

/** Editing and scrolling in a workbook of 100,000 cells with 10,000 formulas. */
export async function benchmarkSpreadsheet(): Promise<Figure[]> {
  const studio = await Studio.start();
  try {
    const app = await studio.seedApp("Ledger");
    // The first rows of the tree: only those in view exist.
    mkdirSync(join(app.folder, "a"));
    writeFileSync(join(app.folder, "a", "a.xlsx"), await largeWorkbook());
    const page = await studio.open(`/chat?id=${app.chatId}&appId=${app.id}`);
    await page.getByRole("button", { name: "Code", exact: true }).click();
    await page.locator('[data-path="a/a.xlsx"]').click({ timeout: 120_000 });
    await page.locator('[data-row="0"][data-col="0"]').click({ timeout: 120_000 });

    const longestTask = await watchLongTasks(page);
    const timeOfEach = await startStepClock(page, rounds);
    // Types into the cell that was clicked above, and the line break is the Enter key.
    const editing = await timeOfEach(() => page.keyboard.type("0\n"));
    // With 20 rounds, round 5 jumps to a quarter of the height. The share is passed as an argument
    // because the function runs in the page, where it cannot see `round`.
    const scrolling = await timeOfEach((round) =>
      page.locator("[role=grid]").evaluate(
        // The grid has no box of its own.
        (grid, share) => {
          const scroller = grid.parentElement!.parentElement!;
          scroller.scrollTo(0, scroller.scrollHeight * share);
        },
        round / rounds,
      ),
    );
    return Object.entries({
      "script for an edit": editing,
      "script for a jump of the scroll bar": scrolling,
      "longest task": await longestTask(),
    }).map(([what, ours]) => ({
      what: `sheet of 100,000 cells: ${what}`,
      ours,
      unit: "ms",
      aim: 50,
    }));
  } finally {
    await studio.stop();
  }
}
