/*
 * Builds the functions that decide between values, combine conditions or test what kind a value
 * is. Arguments are asked for by index, so a branch that isn't chosen is never requested here.
 * Errors travel in two ways: `raise` leaves the calculation, while `args.result` hands an error
 * over as a value that can be tested or replaced.
 */
import { compareValues } from "../compare.ts";
import {
  FormulaError,
  formulaErrors,
  type FormulaValue,
  raise,
  valueToBoolean,
} from "../values.ts";
import {
  type CallArguments,
  define,
  defineForRanges,
  type FormulaFunction,
  type FunctionTable,
} from "./call.ts";

/** In a range, texts and empty cells don't count. */
function booleansOf(args: CallArguments): boolean[] {
  // The whole list is built before AND or OR looks at it, so an error in a later cell is raised
  // even if an earlier value would have decided.
  const found = Array.from({ length: args.count }, (_, index) => {
    if (!args.hasCells(index)) return [args.boolean(index)];
    return args.rows(index).flatMap((cells) =>
      cells.flatMap((value) => {
        if (value instanceof FormulaError) raise(value);
        return typeof value === "string" || value === null ? [] : [valueToBoolean(value)];
      }),
    );
  }).flat();
  // Without this, AND over only texts and empty cells would be true, as `every` is for an empty
  // list.
  return found.length > 0 ? found : raise(formulaErrors.value);
}

const isKind = (test: (value: FormulaValue) => boolean): FormulaFunction =>
  define(1, 1, (args) => test(args.result(0)));

const orInstead = (isCaught: (error: FormulaError) => boolean): FormulaFunction =>
  define(2, 2, (args) => {
    // `result` is needed here, since the error itself must arrive as a value to be caught.
    const value = args.result(0);
    return value instanceof FormulaError && isCaught(value) ? args.value(1) : value;
  });

export const logicFunctions: FunctionTable = {
  IF: define(2, 3, (args) => (args.boolean(0) ? args.value(1) : args.value(2, false))),
  IFS: define(2, 254, (args) => {
    for (let index = 0; index < args.count; index += 2)
      if (args.boolean(index)) return args.value(index + 1);
    return raise(formulaErrors.notAvailable);
  }),
  SWITCH: define(3, 254, (args) => {
    const value = args.value(0);
    // Pairs start at 1, and a lone last argument is not taken for a case.
    for (let index = 1; index + 1 < args.count; index += 2)
      if (compareValues("=", value, args.value(index))) return args.value(index + 1);
    // The value and whole pairs make an odd count, so an even one means a default at the end:
    // SWITCH(x, 1, "a", "other") has 4 arguments, and gives the one at index 3.
    return args.count % 2 === 0 ? args.value(args.count - 1) : raise(formulaErrors.notAvailable);
  }),
  IFERROR: orInstead(() => true),
  IFNA: orInstead((error) => error === formulaErrors.notAvailable),
  AND: defineForRanges(1, 255, (args) => booleansOf(args).every(Boolean)),
  OR: defineForRanges(1, 255, (args) => booleansOf(args).some(Boolean)),
  NOT: define(1, 1, (args) => !args.boolean(0)),
  TRUE: define(0, 0, () => true),
  FALSE: define(0, 0, () => false),
  NA: define(0, 0, () => formulaErrors.notAvailable),
  N: define(1, 1, (args) => {
    const value = args.value(0);
    return typeof value === "string" ? 0 : Number(value);
  }),
  ISBLANK: isKind((value) => value === null),
  ISNUMBER: isKind((value) => typeof value === "number"),
  ISTEXT: isKind((value) => typeof value === "string"),
  ISERROR: isKind((value) => value instanceof FormulaError),
  ISNA: isKind((value) => value === formulaErrors.notAvailable),
};
