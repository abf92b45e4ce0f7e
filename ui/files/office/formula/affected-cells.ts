import { type CellPosition, type CellRange, isInRange, rangeBetween } from "./addresses.ts";
import { type FormulaNode, parseFormula } from "./parser.ts";
import { gridWidth, isFormulaText, type SheetCell, sheetIndexes, type Workbook } from "./sheet.ts";

/** `sheet` is the position of the sheet in its workbook. */
export type WorkbookPosition = CellPosition & { sheet: number };

type Reference = { sheet: string | null; range: CellRange };
type RowFormula = { col: number; references: Reference[]; readsClock: boolean };

/** Each is compared with every formula, so for more of them computing everything is faster. */
const maxAffectedCells = 100;

/**
 * The cells that differ between two snapshots, and the formulas that depend on them. Undefined when
 * there are many, or when a sheet was added, moved, renamed or resized.
 */
export function findAffectedCells(
  before: Workbook,
  after: Workbook,
): WorkbookPosition[] | undefined {
  const affected = findChangedCells(before, after);
  if (!affected) return undefined;
  const indexes = sheetIndexes(after);
  const sheets = after.map(({ grid }) => grid.map(formulasOfRow));
  const found = new Set<string>();
  // This runs over all formulas within a key press, so it allocates only for those that it adds.
  const addFormulas = (isAffected: (formula: RowFormula, sheet: number) => boolean) =>
    sheets.forEach((rows, sheet) =>
      rows.forEach((formulas, row) => {
        for (const formula of formulas) {
          if (!isAffected(formula, sheet)) continue;
          const key = `${sheet} ${row} ${formula.col}`;
          if (!found.has(key)) affected.push({ sheet, row, col: formula.col });
          found.add(key);
        }
      }),
    );

  addFormulas(({ readsClock }) => readsClock);
  // The list grows while it is walked.
  for (const cell of affected) {
    if (affected.length > maxAffectedCells) return undefined;
    addFormulas(({ references }, own) =>
      references.some(
        ({ sheet, range }) =>
          isInRange(range, cell) &&
          (sheet === null ? own : indexes.get(sheet.toLowerCase())) === cell.sheet,
      ),
    );
  }
  return affected;
}

function findChangedCells(before: Workbook, after: Workbook): WorkbookPosition[] | undefined {
  if (before.length !== after.length) return undefined;
  const changed: WorkbookPosition[] = [];
  for (const [sheet, { id, name, grid }] of after.entries()) {
    const old = before[sheet];
    if (old?.id !== id || old.name !== name) return undefined;
    if (old.grid.length !== grid.length || gridWidth(old.grid) !== gridWidth(grid))
      return undefined;
    for (const [row, cells] of grid.entries()) {
      const oldCells = old.grid[row];
      if (cells === oldCells) continue;
      for (const [col, { text, loaded }] of cells.entries())
        if (text !== oldCells?.[col]?.text || loaded !== oldCells[col].loaded)
          changed.push({ sheet, row, col });
      if (changed.length > maxAffectedCells) return undefined;
    }
  }
  return changed;
}

/** Snapshots share their unchanged rows, so only an edited one is searched again. */
const formulasByRow = new WeakMap<readonly SheetCell[], RowFormula[]>();

export function formulasOfRow(cells: readonly SheetCell[]): RowFormula[] {
  let formulas = formulasByRow.get(cells);
  if (formulas) return formulas;
  formulasByRow.set(cells, (formulas = []));
  for (const [col, cell] of cells.entries()) {
    if (!isFormulaText(cell.text)) continue;
    const readsClock = /\b(TODAY|NOW)\s*\(/i.test(cell.text);
    formulas.push({ col, references: referencesOfCell(cell), readsClock });
  }
  return formulas;
}

function referencesOfCell(cell: SheetCell): Reference[] {
  try {
    return referencesOf(parseFormula(cell));
  } catch {
    // Its value is the same error whatever other cells hold.
    return [];
  }
}

function referencesOf(node: FormulaNode): Reference[] {
  if (node.type === "range") return [node];
  if (node.type === "ref") return [{ sheet: node.sheet, range: rangeBetween(node.ref, node.ref) }];
  if (node.type === "binary") return [node.left, node.right].flatMap(referencesOf);
  if (node.type === "call") return node.args.flatMap(referencesOf);
  return "arg" in node ? referencesOf(node.arg) : [];
}
