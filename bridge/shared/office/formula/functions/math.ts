/*
 * Calculates rounding, powers, logarithms, remainders and two financial figures. Most functions
 * are made by small builders that take the whole-number step as a parameter, so one path serves
 * several roundings. Quotients and products pass through `toFifteenDigits` before they are cut to
 * whole numbers, and often again afterwards, because binary noise could otherwise tip a result to
 * its neighbour.
 */
import { formulaErrors, power, raise, toFifteenDigits } from "../values.ts";
import { define, type FormulaFunction, type FunctionTable } from "./call.ts";

/**
 * Works on the size and puts the sign back, so -1.2 becomes -2; Math.ceil alone would give -1.
 */
const away = (number: number) => Math.sign(number) * Math.ceil(Math.abs(number));
/**
 * Math.round takes -2.5 to -2; rounding the size gives -3, so halves go away from zero on both
 * sides.
 */
const nearest = (number: number) => Math.sign(number) * Math.round(Math.abs(number));

function roundTo(toWhole: (number: number) => number, number: number, digits: number): number {
  // Negative digits round left of the point: 1234 with -2 has scale 100, so 12.34 becomes 12 and
  // then 1200.
  const scale = 10 ** Math.abs(Math.trunc(digits));
  // Noise in the last digits must not decide: 19.99 * 100 is 1998.9999999999998.
  if (digits < 0) return toWhole(toFifteenDigits(number / scale)) * scale;
  // 1.005 * 100 is 100.49999999999999; cleaned to 100.5 it rounds to 101, which gives 1.01 instead
  // of 1.
  return toFifteenDigits(toWhole(toFifteenDigits(number * scale)) / scale);
}

const rounding = (toWhole: (number: number) => number, least: number): FormulaFunction =>
  define(least, 2, (args) => roundTo(toWhole, args.number(0), args.number(1, 0)));

/** To a multiple of the second argument. */
const toMultiple = (toWhole: (number: number) => number): FormulaFunction =>
  define(2, 2, (args) => {
    const [number, step] = [args.number(0), args.number(1)];
    if (number > 0 && step < 0) raise(formulaErrors.number);
    // Probes which rounding was passed in: only Math.floor takes 1.5 to 1. So a step of zero is an
    // error for FLOOR, unless the number is zero too, and gives 0 for CEILING.
    if (step === 0)
      return toWhole(1.5) === 1 && number !== 0 ? raise(formulaErrors.divisionByZero) : 0;
    return toFifteenDigits(toWhole(toFifteenDigits(number / step)) * step);
  });

const positive = (calculate: (number: number) => number): FormulaFunction =>
  define(1, 1, (args) => {
    const number = args.number(0);
    return number > 0 ? calculate(number) : raise(formulaErrors.number);
  });

export const mathFunctions: FunctionTable = {
  ROUND: rounding(nearest, 2),
  ROUNDUP: rounding(away, 2),
  ROUNDDOWN: rounding(Math.trunc, 2),
  TRUNC: rounding(Math.trunc, 1),
  CEILING: toMultiple(Math.ceil),
  FLOOR: toMultiple(Math.floor),
  MROUND: define(2, 2, (args) => {
    const [number, step] = [args.number(0), args.number(1)];
    // Number and step must not have opposite signs; a zero in either passes.
    if (number * step < 0) raise(formulaErrors.number);
    return step === 0 ? 0 : toFifteenDigits(nearest(toFifteenDigits(number / step)) * step);
  }),
  INT: define(1, 1, (args) => Math.floor(toFifteenDigits(args.number(0)))),
  ABS: define(1, 1, (args) => Math.abs(args.number(0))),
  SIGN: define(1, 1, (args) => Math.sign(args.number(0))),
  SQRT: define(1, 1, (args) => {
    const number = args.number(0);
    return number < 0 ? raise(formulaErrors.number) : Math.sqrt(number);
  }),
  POWER: define(2, 2, (args) => power(args.number(0), args.number(1))),
  MOD: define(2, 2, (args) => {
    const [number, divisor] = [args.number(0), args.number(1)];
    if (divisor === 0) raise(formulaErrors.divisionByZero);
    // Flooring gives the remainder the sign of the divisor: MOD(-7, 3) is -7 + 9 = 2, where %
    // would give -1.
    return toFifteenDigits(number - divisor * Math.floor(toFifteenDigits(number / divisor)));
  }),
  PI: define(0, 0, () => Math.PI),
  EXP: define(1, 1, (args) => Math.exp(args.number(0))),
  LN: positive(Math.log),
  LOG10: positive(Math.log10),
  LOG: define(1, 2, (args) => {
    const [number, base] = [args.number(0), args.number(1, 10)];
    if (number <= 0 || base <= 0) raise(formulaErrors.number);
    // The logarithm of 1 is 0, and would be the divisor below.
    if (base === 1) raise(formulaErrors.divisionByZero);
    // Math.log(1000) / Math.log(10) is 2.9999999999999996, which the cleaning turns into 3.
    return toFifteenDigits(Math.log(number) / Math.log(base));
  }),
  SLN: define(3, 3, (args) => {
    const [cost, salvage, life] = [args.number(0), args.number(1), args.number(2)];
    return life === 0 ? raise(formulaErrors.divisionByZero) : (cost - salvage) / life;
  }),
  PMT: define(3, 5, (args) => {
    const [rate, count, present] = [args.number(0), args.number(1), args.number(2)];
    const [future, isAtStart] = [args.number(3, 0), args.number(4, 0) !== 0];
    if (count === 0) raise(formulaErrors.number);
    // Without interest, growth is 1, and the formula below would divide by zero.
    if (rate === 0) return -(present + future) / count;
    const growth = (1 + rate) ** count;
    // At a rate of 0.1 over 2 periods, a present value of 100 grows by 1.21, so the payment is
    // -0.1 * 121 / 0.21, about -57.62. Paid at the start of each period, it is divided by 1.1,
    // about -52.38.
    const payment = (-rate * (present * growth + future)) / (growth - 1);
    return isAtStart ? payment / (1 + rate) : payment;
  }),
};
