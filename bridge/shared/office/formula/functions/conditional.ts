// The functions that count and add the cells that meet criteria.
import { criterionTest } from "../compare.ts";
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

/** Which cells meet all pairs of range and criterion that begin at an argument. */
function matches(args: CallArguments, from: number): boolean[][] {
  const first = cellsOf(args, from);
  let result = first.map((cells) => cells.map(() => true));
  for (let index = from; index < args.count; index += 2) {
    const rows = cellsOf(args, index);
    if (rows.length !== first.length || rows[0]?.length !== first[0]?.length)
      raise(formulaErrors.value);
    const test = criterionTest(args.result(index + 1));
    result = result.map((cells, row) =>
      cells.map((matched, col) => matched && test(rows[row]?.[col] ?? null)),
    );
  }
  return result;
}

function numbersWhere(rows: FormulaValue[][], matched: boolean[][]): number[] {
  return matched.flatMap((cells, row) =>
    cells.flatMap((isMatch, col) => {
      const value = isMatch ? rows[row]?.[col] : undefined;
      if (value instanceof FormulaError) raise(value);
      return typeof value === "number" ? [value] : [];
    }),
  );
}

/** SUMIF and AVERAGEIF: the cells to add begin at the third argument and lie like the first. */
const forOneCriterion = (combine: (numbers: number[]) => number): FormulaFunction =>
  defineForRanges(2, 3, (args) => {
    const rows = cellsOf(args, 0);
    const test = criterionTest(args.result(1));
    const matched = rows.map((cells) => cells.map(test));
    const given = args.range(2);
    if (!given) return combine(numbersWhere(rows, matched));
    const { minRow, minCol } = given.range;
    const maxRow = minRow + rows.length - 1;
    const maxCol = minCol + (rows[0]?.length ?? 1) - 1;
    const summed = args.cells({ ...given, range: { minRow, minCol, maxRow, maxCol } });
    return combine(numbersWhere(summed, matched));
  });

/** SUMIFS and its like: the cells to combine come first. */
const forCriteria = (combine: (numbers: number[]) => number): FormulaFunction =>
  defineForRanges(3, most, (args) => {
    const [rows, matched] = [cellsOf(args, 0), matches(args, 1)];
    if (rows.length !== matched.length || rows[0]?.length !== matched[0]?.length)
      raise(formulaErrors.value);
    return combine(numbersWhere(rows, matched));
  });

const extreme = (pick: (...numbers: number[]) => number) => (numbers: number[]) =>
  numbers.reduce((a, b) => pick(a, b), numbers[0] ?? 0);

const countMatches = (args: CallArguments) => matches(args, 0).flat().filter(Boolean).length;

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
