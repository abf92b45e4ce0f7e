import type { DataValidation } from "../workbook-tree.ts";
import { moveFormula, moveRanges, moveRule } from "../formula/moves.ts";
import {
  cellAddress,
  type CellPosition,
  type CellRange,
  firstOfRange,
  lastOfRange,
  parseCellAddress,
  positionsIn,
  rangeBetween,
  rangeLabel,
} from "../formula/addresses.ts";
import {
  cellAt,
  type Grid,
  gridWidth,
  placeCells,
  type SheetModel,
  type Workbook,
} from "../formula/sheet.ts";

/** Only a quoted list has options; one that refers to cells is left alone. */
function listOptions({ type, formula1 = "" }: DataValidation): string[] | undefined {
  const [, list = ""] = (type === "list" && /^"(.*)"$/s.exec(formula1.trim())) || [];
  const options = list
    .split(",")
    .map((entry) => entry.trim().replaceAll('""', '"'))
    .filter(Boolean);
  return options.length > 0 ? options : undefined;
}

const rangesOf = (sqref: string): CellRange[] =>
  sqref.split(/\s+/).flatMap((part) => {
    const [from, to = from] = part.split(":").map(parseCellAddress);
    return from && to && from.row >= 0 && to.row >= 0 ? [rangeBetween(from, to)] : [];
  });

/** Splits a range into what the grid covers, what is below it, and what is right of it. */
function splitAtGrid(range: CellRange, grid: Grid) {
  const [rows, cols] = [grid.length, gridWidth(grid)];
  const maxRow = Math.min(range.maxRow, rows - 1);
  const outside = [
    { ...range, minRow: Math.max(range.minRow, rows) },
    { ...range, maxRow, minCol: Math.max(range.minCol, cols) },
  ];
  return {
    inside: { ...range, maxRow, maxCol: Math.min(range.maxCol, cols - 1) },
    outside: outside.filter((part) => part.minRow <= part.maxRow && part.minCol <= part.maxCol),
  };
}

const beyondGrid = (sqref: string, grid: Grid): string[] =>
  rangesOf(sqref)
    .flatMap((range) => splitAtGrid(range, grid).outside)
    .map((range) => rangeLabel(firstOfRange(range), lastOfRange(range)));

/** The validation that a list of options was read from. */
const origins = new WeakMap<readonly string[], DataValidation>();

export function applyValidations(grid: Grid, validations: DataValidation[] = []): Grid {
  const cells = validations.flatMap((validation) => {
    const options = listOptions(validation);
    if (!options) return [];
    origins.set(options, validation);
    return rangesOf(validation.sqref)
      .flatMap((range) => positionsIn(splitAtGrid(range, grid).inside))
      .map((position) => {
        const cell = cellAt(grid, position);
        return { ...position, cell: { ...cell, style: { ...cell.style, options } } };
      });
  });
  return placeCells(grid, cells);
}

/** Cells below each other are joined to one range. */
function rangesLabel(cells: CellPosition[]): string {
  const ranges: CellRange[] = [];
  for (const cell of cells.toSorted((a, b) => a.col - b.col || a.row - b.row)) {
    const last = ranges.at(-1);
    if (last?.minCol === cell.col && last.maxRow === cell.row - 1) last.maxRow = cell.row;
    else ranges.push(rangeBetween(cell, cell));
  }
  return ranges.map((range) => rangeLabel(firstOfRange(range), lastOfRange(range))).join(" ");
}

/** The addresses of the cells that have a list: by its loaded validation, or by its new formula. */
function cellsByList(grid: Grid): Map<DataValidation | string, string> {
  const lists: (CellPosition & { options: readonly string[] })[] = [];
  for (const [row, cells] of grid.entries())
    for (const [col, { style }] of cells.entries())
      if (style?.options) lists.push({ row, col, options: style.options });
  const groups = Map.groupBy(
    lists,
    ({ options }) => origins.get(options) ?? `"${options.join(",").replaceAll('"', '""')}"`,
  );
  return new Map([...groups].map(([list, cells]) => [list, rangesLabel(cells)]));
}

type FollowMoves = (validation: DataValidation) => DataValidation;

/** Moves a validation as its sheet, and those that its formula reads, were moved. */
export function followMoves(workbook: Workbook, own: SheetModel): FollowMoves {
  const movedSheets = workbook.filter(({ moves = [] }) => moves.length > 0);
  if (movedSheets.length === 0) return (validation) => validation;
  const isNamed = (sheet: SheetModel, name: string) =>
    [sheet.name, sheet.loadedName].some((one) => one?.toLowerCase() === name.toLowerCase());
  return (validation) => ({
    ...validation,
    sqref: moveRanges(validation.sqref, own.moves ?? []),
    formula1: movedSheets.reduce((formula, sheet) => {
      const { moves = [] } = sheet;
      const isMoved = (name: string | null) =>
        name === null ? sheet === own : isNamed(sheet, name);
      if (!formula) return formula;
      return sheet === own
        ? moveRule(formula, validation.sqref, moves, isMoved)
        : moveFormula(formula, moves, isMoved);
    }, validation.formula1),
  });
}

/**
 * Keeps the loaded validations, with the cells that they have now, and adds the new lists. The moves
 * since then have been applied to the loaded grid.
 */
export function writeValidations(
  grid: Grid,
  loadedGrid: Grid,
  loaded: DataValidation[] = [],
  follow: FollowMoves = (validation) => validation,
) {
  const [before, now] = [cellsByList(loadedGrid), cellsByList(grid)];
  const newLists = [...now].filter(([list]) => typeof list === "string").map(([, sqref]) => sqref);
  const taken = new Set(
    newLists.flatMap((sqref) => rangesOf(sqref).flatMap(positionsIn).map(cellAddress)),
  );
  const kept = loaded.map((validation) => {
    const moved = follow(validation);
    const cells = now.get(validation);
    if (before.get(validation) !== cells)
      return { ...moved, sqref: [cells, ...beyondGrid(moved.sqref, loadedGrid)].join(" ").trim() };
    // A cell has one validation: in its place comes the new list.
    const inside = rangesOf(moved.sqref).flatMap((range) =>
      taken.size > 0 ? positionsIn(splitAtGrid(range, grid).inside) : [],
    );
    const left = inside.filter((cell) => !taken.has(cellAddress(cell)));
    if (left.length === inside.length) return moved;
    const sqref = [rangesLabel(left), ...beyondGrid(moved.sqref, grid)].join(" ").trim();
    return { ...moved, sqref };
  });
  const added = [...now].flatMap(([list, sqref]): DataValidation[] => {
    if (typeof list === "string")
      return [{ sqref, type: "list", formula1: list, allowBlank: true }];
    // Pasted from another sheet.
    return loaded.includes(list) ? [] : [{ ...list, sourceId: undefined, sqref }];
  });
  const all = [...kept, ...added].filter(({ sqref }) => sqref !== "");
  return all.length > 0 ? all : undefined;
}
