/*
 * Merges seven tables of spreadsheet functions into one, keyed by the name used in a formula. The
 * spreads run in order, so a name in two tables would keep the later entry.
 */
import { aggregateFunctions } from "./aggregates.ts";
import type { FunctionTable } from "./call.ts";
import { conditionalFunctions } from "./conditional.ts";
import { dateFunctions } from "./dates.ts";
import { logicFunctions } from "./logic.ts";
import { lookupFunctions } from "./lookup.ts";
import { mathFunctions } from "./math.ts";
import { textFunctions } from "./text.ts";

/** Each is compared with another program's in `bench/formulas.ts`. */
export const formulaFunctions: FunctionTable = {
  ...aggregateFunctions,
  ...conditionalFunctions,
  ...lookupFunctions,
  ...logicFunctions,
  ...textFunctions,
  ...mathFunctions,
  ...dateFunctions,
};

/**
 * A name without an entry gives undefined instead of throwing.
 */
export const functionArity = (name: string): [number, number] | undefined =>
  formulaFunctions[name]?.arity;
