// The functions that count and add the cells that meet criteria.
import { criterionTest, wantedBy } from "../compare.ts";
import { placesLike } from "../equal-cells.ts";
import { FormulaError, formulaErrors, type FormulaValue, raise } from "../values.ts";
import { average, sum } from "./aggregates.ts";
import {
  type CallArguments,
  defineForRanges,
  type FormulaFunction,
  type FunctionTable,
} from "./call.ts";

const most = 255;

/** The argument must be written as a range, or be the "#REF!" that a deleted one has left. */
function cellsOf(args: CallArguments, index: number): FormulaValue[][] {
  if (args.range(index)) return args.rows(index);
  args.value(index);
  return raise(formulaErrors.value);
}

/** The places of the cells that meet a criterion, counted row by row. Long lists call this for each of their rows. */
function placesWhere(rows: FormulaValue[][], criterion: FormulaValue): number[] {
  const test = criterionTest(criterion);
  const likely = placesLike(rows, wantedBy(criterion));
  if (likely) return likely.filter((place) => test(valueAt(rows, place)));
  const places: number[] = [];
  let place = 0;
  for (const cells of rows)
    for (const value of cells) {
      if (test(value)) places.push(place);
      place++;
    }
  return places;
}

function valueAt(rows: FormulaValue[][], place: number): FormulaValue {
  const width = rows[0]?.length ?? 1;
  return rows[Math.floor(place / width)]?.[place % width] ?? null;
}

const haveSameSize = (one: FormulaValue[][], other: FormulaValue[][]) =>
  one.length === other.length && one[0]?.length === other[0]?.length;

/** Where cells meet all pairs of range and criterion that begin at an argument. */
function matches(args: CallArguments, from: number): number[] {
  const first = cellsOf(args, from);
  let places: number[] | undefined;
  for (let index = from; index < args.count; index += 2) {
    const rows = cellsOf(args, index);
    if (!haveSameSize(rows, first)) raise(formulaErrors.value);
    const criterion = args.result(index + 1);
    const test = criterionTest(criterion);
    places = places?.filter((place) => test(valueAt(rows, place))) ?? placesWhere(rows, criterion);
  }
  return places ?? [];
}

function numbersAt(rows: FormulaValue[][], places: number[]): number[] {
  return places.flatMap((place) => {
    const value = valueAt(rows, place);
    if (value instanceof FormulaError) raise(value);
    return typeof value === "number" ? [value] : [];
  });
}

/** SUMIF and AVERAGEIF: the cells to add begin at the third argument and lie like the first. */
const forOneCriterion = (combine: (numbers: number[]) => number): FormulaFunction =>
  defineForRanges(2, 3, (args) => {
    const rows = cellsOf(args, 0);
    const places = placesWhere(rows, args.result(1));
    const given = args.range(2);
    if (!given && args.count > 2) args.value(2);
    if (!given) return combine(numbersAt(rows, places));
    const { minRow, minCol } = given.range;
    const maxRow = minRow + rows.length - 1;
    const maxCol = minCol + (rows[0]?.length ?? 1) - 1;
    const summed = args.cells({ ...given, range: { minRow, minCol, maxRow, maxCol } });
    return combine(numbersAt(summed, places));
  });

/** SUMIFS and its like: the cells to combine come first. */
const forCriteria = (combine: (numbers: number[]) => number): FormulaFunction =>
  defineForRanges(3, most, (args) => {
    const [rows, places] = [cellsOf(args, 0), matches(args, 1)];
    if (!haveSameSize(rows, cellsOf(args, 1))) raise(formulaErrors.value);
    return combine(numbersAt(rows, places));
  });

const extreme = (pick: (...numbers: number[]) => number) => (numbers: number[]) =>
  numbers.reduce((a, b) => pick(a, b), numbers[0] ?? 0);

const countMatches = (args: CallArguments) => matches(args, 0).length;

export const conditionalFunctions: FunctionTable = {
  COUNTIF: defineForRanges(2, 2, countMatches),
  COUNTIFS: defineForRanges(2, most, countMatches),
  SUMIF: forOneCriterion(sum),
  AVERAGEIF: forOneCriterion(average),
  SUMIFS: forCriteria(sum),
  AVERAGEIFS: forCriteria(average),
  MINIFS: forCriteria(extreme(Math.min)),
  MAXIFS: forCriteria(extreme(Math.max)),
};
