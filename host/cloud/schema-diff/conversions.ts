import { quoteLiteral } from "./names.ts";

// How the values of a column get another type. PostgreSQL rounds, cuts and pads silently where a
// cast asks for it, so every conversion says how to find a value that it would change.

interface Conversion {
  /** An SQL expression over the column. */
  value: string;
  /** True for a value that would not be the same afterwards; null if there is none. */
  isChanged: string | null;
}

const numbers = ["smallint", "integer", "bigint", "numeric", "real", "double precision"];
const texts = ["character", "character varying", "text", "citext"];
const times = ["date", "timestamp without time zone", "timestamp with time zone"];

const bareType = (type: string) => type.replace(/\([\d,]+\)/, "").replace(/\[\]$/, "");
const isList = (type: string) => type.endsWith("[]");
/** Lists only with lists: no cast leads from one to a single value. */
const isIn = (family: string[], ...types: string[]) =>
  types.every((type) => family.includes(bareType(type)) && isList(type) === isList(types[0]!));

/** `labels` are those of a new type that is an enum. */
export function convert(
  column: string,
  from: string,
  to: string,
  labels: string[] | undefined,
): Conversion {
  if (from === "bigint" && to.startsWith("timestamp") && !isList(to))
    return { value: `to_timestamp(${column} / 1000.0)`, isChanged: null };
  if (labels && !isList(from)) {
    const list = labels.map(quoteLiteral).join(", ");
    return {
      value: `${column}::text::${to}`,
      isChanged: `${column}::text <> ALL (ARRAY[${list}]::text[])`,
    };
  }

  const hasMoney =
    (from === "money" && isIn(numbers, to)) || (to === "money" && isIn(numbers, from));
  if (hasMoney && !isList(from) && !isList(to)) {
    // As a text, money has signs of its server's country.
    const value = `${column}::numeric::${to}`;
    return { value, isChanged: `${value}::numeric <> ${column}::numeric` };
  }
  const isDirect =
    isIn(numbers, from, to) ||
    isIn(texts, from, to) ||
    isIn(times, from, to) ||
    (from === "boolean" && to === "integer");
  const value = isDirect ? `${column}::${to}` : `${column}::text::${to}`;
  if (holdsAll(from, to)) return { value, isChanged: null };
  if (isDirect && !isIn(texts, from))
    return { value, isChanged: `${value}::${from} IS DISTINCT FROM ${column}` };
  if (isIn(texts, from) && isIn(numbers, to) && !isList(from)) {
    // A price may be written as 3 or 3.00, but 007 is a code.
    const isNumber = `${column}::text ~ '^-?(0|[1-9][0-9]*)([.][0-9]+)?$'`;
    const isOther = `${value}::numeric <> ${column}::text::numeric`;
    return {
      value,
      isChanged: `CASE WHEN ${isNumber} THEN ${isOther} ELSE ${column} IS NOT NULL END`,
    };
  }
  if (isIn(texts, to) || (isIn(texts, from) && isIn(numbers, to)))
    return { value, isChanged: `${value}::text IS DISTINCT FROM ${column}::text` };
  if (isIn(texts, from) && isIn(times, to) && !isList(from) && !isList(to)) {
    const moment = "timestamp with time zone";
    return { value, isChanged: `${value}::${moment} IS DISTINCT FROM ${column}::${moment}` };
  }
  // A value is only written differently, if it can be read at all.
  return { value, isChanged: `${value} IS NULL AND ${column} IS NOT NULL` };
}

/** Whether a column may have changed from one to the other and still hold the same things. */
export function areRelated(from: string, to: string): boolean {
  const isFamily = [numbers, texts, times].some((family) => isIn(family, from, to));
  return from === to || isFamily || isIn(texts, to);
}

/** Whether nobody changes one into the other to give the values another meaning, as of cents. */
export function keepsMeaning(from: string, to: string): boolean {
  const isFamily = [numbers, texts, times].some((family) => isIn(family, from, to));
  return isFamily && holdsAll(from, to) && to !== "numeric";
}

/** Whether no value of one type can ever be one of the other, such as a number and a UUID. */
export function neverFits(from: string, to: string): boolean {
  const others = [...numbers, ...times, "boolean"];
  return (from === "uuid" && others.includes(to)) || (to === "uuid" && others.includes(from));
}

function holdsAll(from: string, to: string): boolean {
  if (to === "text" || to === "character varying") return true;
  const [fromSize, toSize] = [from, to].map((type) => Number(/\((\d+)\)/.exec(type)?.[1]));
  if (isIn(["character varying"], from, to)) return fromSize! <= toSize!;
  const integers = ["smallint", "integer", "bigint", "numeric"];
  return integers.includes(from) && integers.indexOf(from) <= integers.indexOf(to);
}
