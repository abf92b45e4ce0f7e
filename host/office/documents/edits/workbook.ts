// Single changes of a workbook, as its editor makes them. All else stays as the file has it.
import {
  type CellPosition,
  cellAddress,
  parseCellAddress,
} from "#bridge/shared/office/formula/addresses.ts";
import { constantOf, hasFigure, isFormula } from "#bridge/shared/office/formula/cell-values.ts";
import { beginChain, copyToRow, nextFilled } from "#bridge/shared/office/formula/chains.ts";
import {
  continueColumn,
  formulasOfEntry,
  isTotalRow,
} from "#bridge/shared/office/formula/column-formulas.ts";
import { computeEdited } from "#bridge/shared/office/formula/grow-tables.ts";
import { isFirstOfList, moveWorkbook } from "#bridge/shared/office/formula/move-workbook.ts";
import { namesOf, withNewFormula, withoutNames } from "#bridge/shared/office/formula/names.ts";
import {
  isOnlyResult,
  isTotalAt,
  moveReference,
  moveSpan,
  type Span,
} from "#bridge/shared/office/formula/moves.ts";
import { type ComputedWorkbook, openWorkbook } from "#bridge/shared/office/formula/recalculate.ts";
import {
  findInputs,
  type Reference,
  rewriteReferences,
  sheetOfPrefix,
} from "#bridge/shared/office/formula/references.ts";
import {
  blankCell,
  cellAt,
  type Grid,
  gridWidth,
  isFormulaText,
  type PlacedCell,
  placeCells,
  type SheetCell,
  sheetIndexes,
  type SheetModel,
  type Workbook,
} from "#bridge/shared/office/formula/sheet.ts";
import { columnLettersFromOne } from "#bridge/shared/office/cell-references.ts";
import { currencySigns, plainSign } from "#bridge/shared/office/currencies.ts";
import {
  inFormOf,
  lettersWithForms,
  withCommas,
  withSplitAm,
} from "#bridge/shared/letter-forms.ts";
import { followCurrency } from "#bridge/shared/office/sheets/follow-currency.ts";
import { showDecimals } from "#bridge/shared/office/sheets/show-decimals.ts";
import { toFileFormula } from "#bridge/shared/office/formula/typed-formula.ts";
import { refuseUnclearNumber } from "#bridge/shared/office/typed-columns.ts";
import { labelsOf, withTypedText } from "#bridge/shared/office/sheets/typed-cell.ts";
import { readSheets, writeSheets } from "#bridge/shared/office/sheets/workbook.ts";
import type { WorkbookTree } from "#bridge/shared/office/workbook-tree.ts";
import { rowTexts } from "../model/to-markdown.ts";
import { type Value, withValue } from "./cell-value.ts";
import { refuseCountedPlaces } from "./counted-places.ts";
import { inCurrency } from "./currency.ts";
import { findCountedTwice, findLostResults, findUncountedTexts } from "./lost-results.ts";
import {
  describeNewColumns,
  describeOldReads,
  describePassedRows,
  describeUnmoved,
} from "./passed-rows.ts";

export interface WorkbookChange {
  /** As the builder takes one. */
  new_sheet?: Record<string, unknown>;
  sheet?: string;
  cell?: string;
  value?: Value;
  after_row?: number;
  delete_row?: number;
  cells?: Value[];
  /** The letters of its place. */
  new_column?: string;
  delete_column?: string;
}

interface ChangedWorkbook {
  tree: WorkbookTree;
  /** What the changed and deleted rows held, and which formulas have lost their results. */
  replaced: string[];
  /** Rows have other numbers now. */
  movesPlaces: boolean;
}

type Step = { sheet: number; row: number } & (
  | { kind: "set"; position: CellPosition; value: Value }
  | { kind: "add"; rows: Value[][] }
  | { kind: "delete" }
);

/**
 * All changes count rows as the tree does: cells are set first, and rows of a sheet are added from the last to the
 * first, so that none has moved when its turn comes. Those to be deleted go last: new ones follow the formulas there.
 * The formulas of `newSheets` are as new.
 */
export function changeWorkbook(
  tree: WorkbookTree,
  changes: WorkbookChange[],
  newSheets: readonly string[] = [],
): ChangedWorkbook {
  const loaded = readSheets(tree);
  const opened = openWorkbook(loaded);
  const columns = changes.flatMap((change) => findColumn(opened.workbook, change) ?? []);
  if (columns.length > 0) {
    const isAlone = (change: WorkbookChange) =>
      Object.values({ ...change, sheet: undefined }).filter((value) => value !== undefined)
        .length === 1;
    if (columns.length < changes.length || !changes.every(isAlone) || newSheets.length > 0)
      throw new Error(
        "Nothing was changed: add and delete columns first, each as a change without cells, and read the file again before all else.",
      );
    refuseCountedColumns(columns);
    const changed = columns
      .toSorted((a, b) => b.at - a.at || a.count - b.count)
      .reduce(
        (before, { sheet, at, count }) =>
          moveWorkbook(before, sheet, { axis: "col", at, count }, at),
        opened,
      );
    const { workbook, values } = changed;
    const sheets = columns.map(({ sheet }) => sheet);
    const replaced = [
      ...findLostResults(opened, changed),
      ...describeUnmoved(sheets, workbook, "col"),
      ...describeNewColumns(
        columns.filter(({ count }) => count > 0),
        workbook,
      ),
      ...columns.flatMap(({ sheet, at, count }) => {
        const { name, grid } = opened.workbook[sheet]!;
        const texts = [...new Set(grid.map((cells) => cells[at]!.text).filter(Boolean))];
        // Below a list, its last column but one often has the names of the totals.
        if (texts.length > 10) texts.splice(5, texts.length - 10, "...");
        const column = `Column ${columnLettersFromOne(at + 1)} of ${JSON.stringify(name)}`;
        return count < 0 ? `${column} is gone: ${texts.join(" | ")}` : [];
      }),
    ];
    return { tree: writeSheets(tree, loaded, workbook, values), replaced, movesPlaces: true };
  }
  const steps = toSteps(changes, opened.workbook);
  refuseUnclearRows(steps, opened.workbook, newSheets);
  const styled = { ...opened, workbook: styleNewColumns(opened.workbook, steps) };
  const set = steps.filter((step) => step.kind === "set");
  const deleted = steps.filter((step) => step.kind === "delete");
  const before = set.reduce(takeStep, styled);
  const added = findNewRows(steps, before);
  // All are there before they are filled: else their formulas would read other rows than those of their own number.
  const spaced = added.toReversed().reduce(makeRoom, before);
  const filled = added.reduce(fillRows, continueTables(spaced, added));
  const changed = deleted.reduce(takeStep, filled);
  const { workbook, values } = changed;
  const movesPlaces = steps.some(({ kind }) => kind !== "set");
  if (!movesPlaces && steps.every((step) => isAsBefore(step, opened, workbook)))
    throw new Error("Nothing was changed: the cells already have these values.");
  const replaced = [
    ...findLostResults(opened, changed),
    ...findUncountedTexts(changed, { before: opened }),
    ...findCountedTwice(workbook),
    ...describePassedRows(added, workbook),
    ...describeNewColumns(findLastColumns(set, opened.workbook), workbook),
    ...describeOldReads(added, filled.workbook),
    ...describeUnmoved(
      [...added, ...deleted].map(({ sheet }) => sheet),
      workbook,
    ),
    ...describeReplaced(steps, tree),
  ];
  return { tree: writeSheets(tree, loaded, workbook, values), replaced, movesPlaces };
}

/**
 * A column to be added before this one, or to be deleted. Were a total overwritten instead, formulas of other sheets,
 * charts and names would go on with what is new there.
 */
function findColumn(workbook: Workbook, change: WorkbookChange) {
  const { new_column: added, delete_column: deleted } = change;
  const letters = added ?? deleted;
  if (letters === undefined) return undefined;
  const sheet = workbook.indexOf(findSheet(workbook, change.sheet));
  const at = parseCellAddress(`${letters}1`)?.col ?? Infinity;
  if (at < gridWidth(workbook[sheet]!.grid)) return { sheet, at, count: added ? 1 : -1 };
  throw new Error(`There is no column ${JSON.stringify(letters)}.`);
}

/** As with rows, many models count on from what they add or delete: the second one would be another than they mean. */
function refuseCountedColumns(columns: { sheet: number; at: number; count: number }[]): void {
  const isCounted = columns.some(({ sheet, at, count }, index) => {
    const former = columns.slice(0, index).findLast((each) => each.sheet === sheet);
    const counted = count > 0 ? at - 1 : at;
    return former?.count === count && former.at === counted;
  });
  if (isCounted)
    throw new Error(
      "Nothing was changed: columns count as in the file that you have read, whatever else changes. Give new ones that follow each other the same new_column. To add one before each of two neighbours, begin with the last.",
    );
}

/** Where amounts are written behind all columns of a sheet, each with the place after it. */
function findLastColumns(steps: Step[], workbook: Workbook) {
  return workbook.flatMap(({ grid }, sheet) => {
    const written = steps.flatMap((step) =>
      step.kind === "set" && step.sheet === sheet && typeof step.value === "number"
        ? step.position.col
        : [],
    );
    const isFree = (col: number) =>
      grid.every((cells) => cells.slice(col).every(({ text }) => text === ""));
    return [...new Set(written)].filter(isFree).map((col) => ({ sheet, at: col + 1 }));
  });
}

interface NewRows extends Extract<Step, { kind: "add" }> {
  /** The first and the last one, as the model counts them. */
  added: Span;
  /** So many others are added above them. */
  shift: number;
  /** The cells that shares are of. */
  totals: ReadonlySet<string>;
  /** Below a header. */
  areFirst: boolean;
}

/** From the first to the last of each sheet. */
function findNewRows(steps: Step[], computed: ComputedWorkbook): NewRows[] {
  const added = steps.filter((step) => step.kind === "add");
  return added
    .toSorted((a, b) => a.row - b.row)
    .map((step) => {
      const { sheet, row, rows } = step;
      const above = added.filter((other) => other.sheet === sheet && other.row < row);
      return {
        ...step,
        added: [row, row + rows.length - 1],
        shift: above.reduce((sum, other) => sum + other.rows.length, 0),
        totals: totalsOfShares(rows, computed.workbook[sheet]!.grid),
        areFirst: isFirstEntry(computed, sheet, row),
      };
    });
}

/** For a model: what the formulas of the sheets that it has added leave out or count twice. */
export function describeNewSheets(tree: WorkbookTree, names: readonly string[]): string[] {
  if (names.length === 0) return [];
  const opened = openWorkbook(readSheets(tree));
  return [
    ...findUncountedTexts(opened, { newSheets: names }),
    ...findCountedTwice(opened.workbook, names),
  ];
}

const isBlankFrom = (grid: Grid, row: number) =>
  grid.slice(row).every((cells) => cells.every(({ text }) => text === ""));

/** Below the last row there is none that a counted one could mean: what is added there stays together. */
function joinRowsAtEnd(changes: WorkbookChange[], workbook: Workbook): WorkbookChange[] {
  let former: { row: number; after: number; sheet: string | undefined } | undefined;
  return changes.map((change) => {
    const { after_row: row, sheet } = change;
    if (row === undefined) return change;
    const { grid } = findSheet(workbook, sheet);
    const isAtEnd = isBlankFrom(grid, row - 1);
    const after = isAtEnd && former?.row === row - 1 && former.sheet === sheet ? former.after : row;
    former = { row, after, sheet };
    return { ...change, after_row: after };
  });
}

function toSteps(given: WorkbookChange[], workbook: Workbook): Step[] {
  const steps: Step[] = [];
  const changes = joinRowsAtEnd(given, workbook);
  const inForm = inFormOfWorkbook(workbook);
  refuseCountedPlaces(
    "row",
    changes.map(({ after_row: after, sheet }) => ({ after, sheet })),
  );
  for (const change of changes) {
    const found = findSheet(workbook, change.sheet);
    const sheet = workbook.indexOf(found);
    const { cell, after_row: afterRow, delete_row: deletedRow } = change;
    const cells = change.cells?.map((each) => inForm(each));
    const findStep = <Kind extends Step["kind"]>(kind: Kind, row: number) =>
      steps.find(
        (step): step is Extract<Step, { kind: Kind }> =>
          step.kind === kind && step.sheet === sheet && step.row === row,
      );
    if (deletedRow !== undefined) {
      rowIn(found, deletedRow);
      if (findStep("delete", deletedRow))
        throw new Error(
          `Row ${deletedRow} is deleted twice: rows count as in the file that you have read.`,
        );
      steps.push({ kind: "delete", sheet, row: deletedRow });
      continue;
    }
    if (afterRow !== undefined && cells) {
      const before = findStep("add", afterRow);
      if (before) before.rows.push(cells);
      // A row that is deleted is the model of what comes after it.
      else steps.unshift({ kind: "add", sheet, row: afterRow, rows: [cells] });
      continue;
    }
    const position = parseCellAddress(cell ?? "");
    if (!position || change.value === undefined)
      throw new Error(
        'A change is { "cell": "C4", "value" }, where "" empties the cell, { "after_row", "cells" } or { "delete_row" }.',
      );
    const value = inForm(change.value, cellAt(found.grid, position).text);
    steps.push({ kind: "set", sheet, row: position.row + 1, position, value });
  }
  return steps;
}

/**
 * Below row 6, a new row gets the number 7. In another sheet, =Jan!B7 may mean that one, or what the model has read in
 * row 7, such as the total. So may =B7 in a new row that is added elsewhere, as that for the sum of new subtotals.
 */
function refuseUnclearRows(steps: Step[], workbook: Workbook, newSheets: readonly string[]): void {
  const indexes = sheetIndexes(workbook);
  const added = steps.filter((step) => step.kind === "add");
  const isNew = (at: number, { row, rows }: (typeof added)[number]) =>
    at >= row && at < row + rows.length;
  const isBoth = (index: number, at: number) =>
    added.some(
      (step) =>
        step.sheet === index &&
        isNew(at, step) &&
        // Below the last row, there is no other one.
        !isBlankFrom(workbook[index]!.grid, step.row),
    );
  const written: { own: number; values: Value[]; step?: (typeof added)[number] }[] = [
    ...steps.map((step) => ({
      own: step.sheet,
      values: step.kind === "set" ? [step.value] : step.kind === "add" ? step.rows.flat() : [],
      step: step.kind === "add" ? step : undefined,
    })),
    ...workbook.flatMap(({ name, grid }, own) =>
      newSheets.includes(name) ? { own, values: grid.flat().map(({ text }) => text) } : [],
    ),
  ];
  for (const { own, values, step } of written)
    for (const value of values)
      if (typeof value === "string" && isFormulaText(value))
        for (const { sheet, range } of findInputs(value).references) {
          const index = indexes.get(sheet?.toLowerCase() ?? "") ?? own;
          const { minRow, maxRow } = range;
          const { grid, name } = workbook[index]!;
          const isCountedOn =
            minRow === maxRow &&
            // Below the last row, nothing has moved: a formula may be waiting for what comes next.
            added.some((each) => each.sheet === index && !isBlankFrom(grid, each.row)) &&
            isBlankFrom(grid, minRow) &&
            !steps.some(
              (each) =>
                each.sheet === index &&
                (each.kind === "add" ? isNew(minRow, each) : each.row === minRow + 1),
            );
          if (isCountedOn)
            throw new Error(
              `Nothing was changed: ${value} reads row ${minRow + 1} of ${JSON.stringify(name)}, which is empty. Rows count as in the file that you have read, whatever is added.`,
            );
          // In its own sheet, a cell means what has been read. A new row may also mean others, but not by a list, and not by
          // "$", which marks what is there already, as the total of shares.
          const isOther = (at: number) =>
            step
              ? minRow === maxRow && !value.includes("$") && !isNew(at, step)
              : isBlankFrom(workbook[own]!.grid, at);
          const row = [minRow, maxRow].find(
            (at) => isBoth(index, at) && (index !== own || isOther(at)),
          );
          if (row !== undefined)
            throw new Error(
              `Nothing was changed: ${value} may mean the new row ${row + 1} of ${JSON.stringify(workbook[index]!.name)}, or the one that you have read there. Add the rows first, and write this formula once you have read the file again. A null in a new row goes on with the formula above it, also to the new rows of other sheets.`,
            );
        }
}

/**
 * Writes a value with the letters of the workbook: in another form, a formula would name no sheet, and a
 * total leave out what looks the same. The letters may be what is changed in an old text.
 */
function inFormOfWorkbook(workbook: Workbook): (value: Value, old?: string) => Value {
  const texts = workbook.flatMap(({ name, grid }) => [
    name,
    ...grid.flat().map(({ text }) => text),
  ]);
  const letters = lettersWithForms(texts.join(""));
  return (value, old = "") =>
    typeof value === "string" && withCommas(value) !== withCommas(old)
      ? inFormOf(letters, value)
      : value;
}

/** A column that is written beside a list looks like the one before it, but for what its values are. */
function styleNewColumns(workbook: Workbook, steps: Step[]): Workbook {
  const hasLook = ({ text, style }: SheetCell) => text !== "" || style !== undefined;
  return workbook.map((sheet, index) => {
    const isNew = (col: number) => sheet.grid.every((cells) => !hasLook(cells[col] ?? blankCell));
    const positions = steps
      .flatMap((step) => (step.kind === "set" && step.sheet === index ? step.position : []))
      .filter(({ col }) => isNew(col))
      .toSorted((a, b) => a.col - b.col);
    const grid = positions.reduce((before, { row, col }) => {
      const [other, model] = [col - 2, col - 1].map((at) => cellAt(before, { row, col: at }));
      // Beside a single label, as in a form, stands its value.
      if (!other || !model?.style || !hasLook(other)) return before;
      const style = { ...model.style, numberFormat: undefined, align: undefined };
      const { loaded } = model;
      const origin = { text: "", style: loaded?.style, record: { style: loaded?.record?.style } };
      return placeCells(before, [{ row, col, cell: { text: "", style, loaded: origin } }]);
    }, sheet.grid);
    return { ...sheet, grid };
  });
}

function takeStep(
  computed: ComputedWorkbook,
  step: Exclude<Step, { kind: "add" }>,
): ComputedWorkbook {
  const { sheet: index, row } = step;
  const sheet = computed.workbook[index];
  if (!sheet) return computed;
  if (step.kind === "delete") {
    const [at = row - 1] = moveSpan([row - 1, row - 1], "row", sheet.moves ?? []) ?? [];
    return moveWorkbook(computed, index, { axis: "row", at, count: -1 }, at);
  }
  const { position, value } = step;
  const old = cellAt(sheet.grid, position);
  const written = changeCell(old, value, sheet, position, computed.workbook);
  const isFigure =
    old.text === "" && !isFormula(written) && typeof constantOf(written) === "number";
  const formulas = isFigure ? formulasOfEntry(sheet.grid, position) : [];
  const cells = [{ ...position, cell: written }, ...formulas];
  const placed = withGrid(computed, index, placeCells(sheet.grid, cells));
  return { ...placed, workbook: followCurrency(placed.workbook, index, sheet.grid, [position]) };
}

/**
 * In a new row 8 above the total, "=C8/C$8" is its share of the total that the model has read in row 8. Elsewhere it is
 * that of a new total, which is all of it.
 */
function totalsOfShares(rows: Value[][], grid: Grid): ReadonlySet<string> {
  const shares = rows
    .flat()
    .flatMap((value) => [...String(value).matchAll(/\b([a-z]{1,3})(\d+)\/\$?\1\$\2\b/gi)]);
  const totals = shares.map(([, column = "", row = ""]) => column.toUpperCase() + row);
  return new Set(
    totals.filter((cell) => {
      const position = parseCellAddress(cell)!;
      return isTotalAt(cellAt(grid, position).text, "row", position.row);
    }),
  );
}

/**
 * The formula of a new row names rows by their numbers in the file, which have moved, and itself and
 * those that are added with it, from the first to the last, by their own.
 */
function asMoved(
  value: Value,
  workbook: Workbook,
  own: number,
  { added, shift, totals }: NewRows,
): Value {
  if (typeof value !== "string" || !isFormulaText(value)) return value;
  const indexes = sheetIndexes(workbook);
  return rewriteReferences(value, (reference) => {
    const name = sheetOfPrefix(reference.prefix);
    const index = name === null ? own : (indexes.get(name.toLowerCase()) ?? -1);
    const { from, to = from } = reference;
    const isTotal =
      from.row?.mark === "$" &&
      from.col !== undefined &&
      !reference.to &&
      totals.has(cellAddress({ row: from.row.at, col: from.col.at }));
    const isAdded = (row = -1) => index === own && row >= added[0] && row <= added[1] && !isTotal;
    const keepAdded = (now: Reference["from"], { row }: Reference["from"]) =>
      row && isAdded(row.at) ? { ...now, row: { ...row, at: row.at + shift } } : now;
    const isOwn = isAdded(from.row?.at) && isAdded(to.row?.at);
    const moved = (isOwn ? [] : (workbook[index]?.moves ?? [])).reduce<Reference | undefined>(
      // A new row belongs to none of its own ranges.
      (each, move) =>
        each && moveReference(each, isAdded(move.at) ? { ...move, joins: undefined } : move),
      reference,
    );
    if (!moved) return undefined;
    return {
      ...moved,
      from: keepAdded(moved.from, from),
      ...(moved.to && { to: keepAdded(moved.to, to) }),
    };
  });
}

const isAsBefore = (step: Step, { workbook: before }: ComputedWorkbook, after: Workbook) => {
  if (step.kind !== "set") return false;
  const [old, written] = [before, after].map((workbook) =>
    cellAt(workbook[step.sheet]?.grid ?? [], step.position),
  );
  return (
    old !== undefined &&
    written !== undefined &&
    old.text === written.text &&
    constantOf(old) === constantOf(written) &&
    // Such as the currency of an amount.
    old.style?.numberFormat === written.style?.numberFormat
  );
};

function describeReplaced(steps: Step[], tree: WorkbookTree): string[] {
  const texts = new Map<number, ReadonlyMap<number, string>>();
  const lines = steps.flatMap(({ kind, sheet: index, row }) => {
    const sheet = tree.worksheets[index];
    if (!sheet || kind === "add") return [];
    const rows = texts.get(index) ?? rowTexts(sheet, tree);
    texts.set(index, rows);
    const text = rows.get(row) ?? "(empty)";
    return `Row ${row} of "${sheet.name}" ${kind === "delete" ? "is gone" : "was"}: ${text}`;
  });
  return [...new Set(lines)];
}

function findSheet(workbook: Workbook, name: string | undefined): SheetModel {
  const plain = (text = "") => withSplitAm(withCommas(text.normalize())).trim().toLowerCase();
  const isNamed = (sheet: SheetModel) => plain(sheet.name) === plain(name);
  const found = name === undefined ? workbook[0] : workbook.find(isNamed);
  if (found) return found;
  const names = workbook.map((sheet) => JSON.stringify(sheet.name)).join(", ");
  throw new Error(`There is no sheet ${JSON.stringify(name)}. Those of the file: ${names}.`);
}

function rowIn({ grid }: SheetModel, row: number): number {
  if (Number.isInteger(row) && row >= 1 && row <= grid.length) return row - 1;
  throw new Error(`There is no row ${row}.`);
}

const place = (computed: ComputedWorkbook, index: number, cells: PlacedCell[]) =>
  withGrid(computed, index, placeCells(computed.workbook[index]?.grid ?? [], cells));

function withGrid({ workbook, values }: ComputedWorkbook, index: number, grid: Grid) {
  const edited = workbook.map((sheet, position) =>
    position === index ? { ...sheet, grid } : sheet,
  );
  const before = workbook[index]?.grid ?? [];
  return showDecimals(values, computeEdited(edited, index, before, { workbook, values }));
}

function changeCell(
  cell: SheetCell,
  value: Value,
  sheet: SheetModel,
  at: CellPosition,
  workbook: Workbook,
  cells = sheet.grid[at.row],
): SheetCell {
  if (typeof value === "string" && isFormulaText(value)) {
    const labels = labelsOf(sheet.grid, at, cells);
    const typed = withTypedText(cell, toFileFormula(value), sheet.grid, workbook, labels);
    return withNewFormula(typed, workbook, sheet, at.row);
  }
  const written = withValue(cell, value, sheet, at.col);
  if (typeof value === "string") refuseUnclearNumber(value, constantOf(written));
  return written;
}

/** The first row below a header is no header. */
function isFirstEntry({ workbook, values }: ComputedWorkbook, index: number, row: number): boolean {
  const sheet = workbook[index]!;
  const hasNumber = (at: number) =>
    values.get(sheet.id)?.[at]?.some((value) => typeof value === "number") === true;
  const boldOf = (at: number) =>
    (sheet.grid[at] ?? []).flatMap(({ text, style }) => (text === "" ? [] : style?.bold === true));
  const above = boldOf(row - 1);
  const isBelowBold = above.includes(true) && !above.includes(false);
  return (
    isFirstOfList(sheet, row) ||
    (isBelowBold && boldOf(row).includes(false)) ||
    // The entry above may have no amount yet.
    (!hasNumber(row - 1) && hasNumber(row) && !isTotalRow(sheet.grid, row))
  );
}

/** Whether a new row adds up those above it, which a total further down would else count twice. */
function isNewTotal({ workbook }: ComputedWorkbook, { sheet, row, rows }: NewRows, at: number) {
  const names = namesOf(workbook);
  const own = { sheet: workbook[sheet]?.loadedName ?? "", row: row + at };
  return rows[at]!.some((value) => {
    if (typeof value !== "string" || !isFormulaText(value)) return false;
    const formula = (names && withoutNames(toFileFormula(value), names, own)) ?? value;
    return isOnlyResult(formula) && isTotalAt(formula, "row", row + at);
  });
}

function makeRoom(computed: ComputedWorkbook, added: NewRows): ComputedWorkbook {
  const { sheet: index, row, rows, areFirst } = added;
  return rows.reduce((before, _, offset) => {
    const at = row + offset;
    const sheet = before.workbook[index]!;
    // Between the total of one group and the first entry of the next, they may be another group.
    const isApart =
      isNewTotal(before, added, offset) || (areFirst && isTotalRow(sheet.grid, row - 1));
    const joins = isApart ? "none" : areFirst ? "after" : "before";
    const move = {
      axis: "row",
      at,
      count: 1,
      joins,
      isAtEnd: isBlankFrom(sheet.grid, at),
    } as const;
    return moveWorkbook(before, index, move, areFirst ? at : rowIn(sheet, at));
  }, computed);
}

/** In tables, new rows have got their formulas when those of other sheets were not there yet. */
function continueTables(computed: ComputedWorkbook, added: NewRows[]): ComputedWorkbook {
  const workbook = computed.workbook.map((sheet, index) => {
    const cells = added
      .filter((each) => each.sheet === index)
      .flatMap(({ row, shift, rows }) => [...rows.keys()].map((at) => row + shift + at))
      .flatMap((row) =>
        (sheet.grid[row] ?? []).flatMap((cell, col) =>
          isFormula(cell) && cell.text.includes("!") ? { row, col, cell } : [],
        ),
      );
    const emptied = cells.map((each) => ({ ...each, cell: { ...each.cell, text: "" } }));
    const grid = cells.reduce(
      (before, { cell, ...at }) => {
        const next = continueColumn(before, at);
        return placeCells(before, [{ ...at, cell: next ? { ...next, style: cell.style } : cell }]);
      },
      placeCells(sheet.grid, emptied),
    );
    return cells.length > 0 ? { ...sheet, grid } : sheet;
  });
  return { ...computed, workbook };
}

/** Each goes on with the row beside it. */
function fillRows(computed: ComputedWorkbook, added: NewRows): ComputedWorkbook {
  const places = [...added.rows.keys()];
  return (added.areFirst ? places.toReversed() : places).reduce(
    (before, at) => fillRow(before, added, at),
    computed,
  );
}

/**
 * A null goes on with the formula above it, or below a header with the one that stood there. What is left out at the end is
 * as if a user had written the row.
 */
function fillRow(computed: ComputedWorkbook, added: NewRows, offset: number): ComputedWorkbook {
  const { sheet: index, areFirst } = added;
  const row = added.row + added.shift + offset;
  const cells = added.rows[offset]!;
  const { workbook } = computed;
  const sheet = workbook[index]!;
  const { grid } = sheet;
  const given = cells.map((value) => ({ text: typeof value === "string" ? value : "" }));
  const currencies = given.flatMap(({ text }) => [...(currencySigns().get(plainSign(text)) ?? [])]);
  let beside = areFirst ? added.row + added.shift + added.rows.length : row - 1;
  // Below a subtotal stands the heading of the next group, or its first entry, which is like those above.
  if (!areFirst && cells.some((value) => typeof value === "number"))
    while (isTotalRow(grid, beside)) beside--;
  const placed = (grid[row] ?? []).flatMap((inserted, col): PlacedCell[] => {
    const cell = inCurrency(inserted, currencies, grid, col);
    const at = { row, col };
    const value = cells[col] ?? null;
    if (value !== null) {
      const moved = asMoved(value, workbook, index, added);
      return [{ ...at, cell: changeCell(cell, moved, sheet, at, workbook, given) }];
    }
    // A new row of a table has its formulas already.
    if (inserted.text !== "") return [{ ...at, cell }];
    const next =
      col in cells &&
      (continueColumn(grid, at) ??
        (isTotalRow(grid, beside) ? undefined : copyToRow(grid, { row: beside, col }, row)));
    return next ? [{ ...at, cell: { ...next, style: cell.style } }] : [];
  });
  const [texts = [], figures = []] = [false, true].map((isFigure) =>
    placed.filter(({ cell }) => hasFigure(cell) === isFigure),
  );
  const before = placeCells(grid, texts);
  const typed = figures.length > 0 ? figures : texts;
  const formulas = (isNewTotal(computed, added, offset) ? [] : typed)
    .flatMap((one) => formulasOfEntry(before, one))
    .filter(({ col }) => !(col in cells));
  const withNew = placeCells(grid, placed);
  const isEntry = figures.length > 0 && !isTotalRow(withNew, row);
  const begun = (areFirst && isEntry ? (grid[row] ?? []) : []).flatMap((_, col) => {
    const second = { row: nextFilled(grid, row + 1, [col], 1) ?? -1, col };
    const isGiven = (cells[col] ?? null) !== null;
    const joined = cells[col] === "" ? [] : beginChain(grid, second, row, grid, withNew);
    return isGiven ? joined.filter((one) => one.row === row + 1) : joined;
  });
  const filled = place(computed, index, [...formulas, ...placed, ...begun]);
  const written = placed.filter(({ col }) => (cells[col] ?? null) !== null);
  return { ...filled, workbook: followCurrency(filled.workbook, index, grid, written) };
}
