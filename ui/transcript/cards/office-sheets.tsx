/*
 * Draws a parsed workbook as one table for each sheet. The tree comes in as unknown, so sheets,
 * rows and cells are read through the tolerant helpers for JSON, which turn a value of the wrong
 * kind into an empty list, record or text. A row's cells are first put into their columns, then
 * each value becomes text by way of its number format.
 */
import { columnFromOne } from "#bridge/shared/office/cell-references.ts";
import { shownText, storedValue } from "#bridge/shared/office/formula/cell-values.ts";
import { cellFormat } from "#bridge/shared/office/formula/tree-results.ts";
import { valueToLocalText } from "#bridge/shared/office/formula/values.ts";
import type { WorkbookTree } from "#bridge/shared/office/workbook-tree.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { ToolCardNote, ToolCardSection } from "./frame/card-texts.tsx";
import { asList, asRecord, asText } from "./json.ts";

/** How many rows of a sheet, and cells of a row, are shown. 100,000 cells would freeze the chat. */
const maxShown = 100;

/**
 * Has to be the default export, since lazy takes the component from there.
 */
export default function OfficeSheets({ workbook }: { workbook: unknown }) {
  return asList(asRecord(workbook).worksheets).map((sheet, index) => (
    <SheetTable key={index} workbook={workbook} sheet={sheet} index={index} />
  ));
}

/** By column: a sheet holds only the cells that are filled. */
function cellsInPlace(cells: unknown): unknown[] {
  // A1 and C1 land at indexes 0 and 2. A cell whose reference yields no column goes behind the
  // last one placed, after C1 at index 3.
  const placed: unknown[] = [];
  for (const cell of asList(cells))
    placed[(columnFromOne(asText(asRecord(cell).reference)) || placed.length + 1) - 1] = cell;
  // slice keeps the holes and map would skip them, sliding C under B. Array.from turns them into
  // undefined, so a gap gets its own td.
  return Array.from(placed.slice(0, maxShown));
}

/** As the sheet shows it: half past nine is no 0.3958. */
function cellText(cell: unknown, workbook: unknown): string {
  // A gap arrives as undefined and is read as a record without members.
  const value = storedValue(asRecord(cell));
  // A null value alone would not tell a formula without a stored result from an empty cell.
  if (asRecord(cell).formula && value === null)
    return String(phrase("chat:transcript.cards.notCalculated"));
  // The format is looked up through the workbook, which is why the whole tree is passed down to
  // each cell.
  const numberFormat = cellFormat(workbook as WorkbookTree, asRecord(cell));
  return shownText({ text: valueToLocalText(value), style: { numberFormat } }, value);
}

interface SheetTableProps {
  workbook: unknown;
  sheet: unknown;
  index: number;
}

function SheetTable({ workbook, sheet, index }: SheetTableProps) {
  const { t } = useTranslator("chat");
  const { name, rows } = asRecord(sheet);
  // 250 rows give 150 here. With 100 or fewer it is zero or negative, and the note is left out.
  const hiddenRows = asList(rows).length - maxShown;
  return (
    <ToolCardSection label={asText(name) || t("transcript.cards.sheet", { value: index + 1 })}>
      <table className="w-full bg-paper text-small text-2">
        <tbody>
          {asList(rows)
            .slice(0, maxShown)
            .map((row, rowIndex) => (
              <tr key={rowIndex}>
                {cellsInPlace(asRecord(row).cells).map((cell, cellIndex) => (
                  <td key={cellIndex} className="border px-2 py-1">
                    {cellText(cell, workbook)}
                  </td>
                ))}
              </tr>
            ))}
        </tbody>
      </table>
      {hiddenRows > 0 && (
        <ToolCardNote>{t("transcript.cards.moreRows", { count: hiddenRows })}</ToolCardNote>
      )}
    </ToolCardSection>
  );
}
