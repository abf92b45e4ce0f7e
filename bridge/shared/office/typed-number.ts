// The one reader of numbers: whatever is typed, pasted, written by a model or held by a table comes through here.
import { withLatinDigits } from "../latin-digits.ts";
import {
  centsOf,
  currencyFormat,
  currencySigns,
  hasCoins,
  isOwnSign,
  type OwnMoney,
  plainSign,
  signIn,
} from "./currencies.ts";
import type { CountryForms } from "./local-forms.ts";

/** Around amounts in Hebrew, Arabic and Persian, where nobody sees them. */
const directions = /\p{Bidi_Control}/gu;
/** As input methods write them in Chinese, Japanese and Korean, and riyals. But （１） and １． count points. */
const wideSigns = /[％＋－／￥￦﷼]/g;

const plainMarks: Partial<Record<string, string>> = { "−": "-", "֊": "-", "․": ".", "։": ":" };
/** Armenian keyboards have a hyphen, a point and a colon of their own, which look like those of others. */
export const withPlainMarks = (text: string): string =>
  text.replaceAll(/[−֊․։]/g, (mark) => plainMarks[mark] ?? mark);

type Signs = Pick<CountryForms, "decimalSign" | "groupSign"> & { hasDecimalComma?: boolean };

/** The text with the digits and signs that all keyboards have, in place of those of its script. */
export function withPlainSigns(written: string, signs: Signs): string {
  const { decimalSign, groupSign, hasDecimalComma } = signs;
  // Three digits behind it may be thousands.
  const text = hasDecimalComma
    ? written.replace(/,(?!\d{3}\D*$)(?=\d+\D*$)/, decimalSign)
    : written;
  if (/^[ -~]*$/.test(text)) return text;
  return withPlainMarks(withLatinDigits(text.replaceAll(directions, "")))
    .replaceAll(/٫|．(?=\d)/g, decimalSign)
    .replaceAll(/[٬，]/g, groupSign)
    .replaceAll("،", ",")
    .replaceAll(wideSigns, (sign) => sign.normalize("NFKC"))
    .replaceAll("٪", "%")
    .replaceAll("’", "'")
    .replaceAll(/\p{Zs}/gu, " ");
}

/** Phone numbers, and computers such as 192.168.178.120. */
const codes = /^\+(?:\d ?){7,}$|^\d{1,3}(?:\.(?:1\d\d|2[0-4]\d|25[0-5])){3}$/;
/** Such as KR-12 and CUP-101, though its letters may be a currency's. The Swiss write CHF-20 for an amount. */
const articleNumber = /^(?!CHF-)\p{L}+-\d+$/u;
/** Years, items of an agenda, versions and climate conferences, as "EUR 2025", "TOP 2", "PHP 8.4" and "COP 26". */
const codeWithCount =
  /^([A-Z]{3}) ?(?:19|20)\d\d$|^(ALL|AMD|CAD|COP|CUP|GEL|PEN|PHP|TOP) ?\d\d?(?:\.\d)?$/;

/** In Switzerland, "Fr 5" is a Friday as well, and where people pay in francs, an F3 is a flat with three rooms. */
function isLabel(text: string, { currency, currencyCode }: OwnMoney): boolean {
  const [, ofYear, ofThing] = codeWithCount.exec(text) ?? [];
  const isOther = (ofYear && currency !== currencyCode) || (ofThing && ofThing !== currencyCode);
  return Boolean(isOther) || articleNumber.test(text) || /^(?:Fr |F)\d\d?$/.test(text);
}

/** Words and signs without a digit between them, as in "F CFA", "B/." and "ر.ق." */
const words =
  /[\p{L}\p{M}\p{Sc}](?:[\p{L}\p{M}\p{Sc}.ʻ ]*[\p{L}\p{M}\p{Sc}])?(?:(?<!\p{Sc})(?:\/\.?|\.))?/u;

/** In place of the cents, as in "5,-", "5.–" and "5:-", and in "500/-" and "500/=" in India and Sri Lanka. */
const noCents = /(?<=\d)(?:[.,:][-–]{1,2}|\/[-=])(?!\d)/;
/** Banks write the sign behind an amount, and accountants put brackets around one that was paid. */
const shape = /^(\()? ?([-+])? ?(%)? ?(\d[\d.,' ]*|[.,]\d+)(?:e([-+]\d+))? ?(%)?([-+])? ?(\))?$/i;

const inGroups = /^[1-9]\d{0,2}([., '])(?:\d{3}\1)*\d{3}$/;
/** As in 12,34,567. Many who write so have American or British settings. */
const inPairs = /^[1-9]\d{0,2},(?:\d\d,)+\d{3}$/;

/** Before decimals and in an amount, what stands before each three digits can part nothing but thousands. */
function isGrouped(whole: string, isClear: boolean, { groupSigns }: CountryForms): boolean {
  if (inPairs.test(whole)) return groupSigns.includes(",");
  const [, sign] = inGroups.exec(whole) ?? [];
  return sign !== undefined && (isClear || groupSigns.includes(sign));
}

/** A cell could not hold more. They belong to a card or an account. */
const mostDigits = 15;

interface TypedNumber {
  value: number;
  /** The number format that shows the value as it was typed. */
  format?: string;
}

/** With so many decimals, as in "0.00%". */
const codeWith = (whole: string, decimals: number) =>
  decimals > 0 ? `${whole}.${"0".repeat(decimals)}` : whole;

/** As in 1 1/2. */
function readMixedNumber(text: string): TypedNumber | undefined {
  const [, sign, whole, part, parts = ""] = /^([-+]?)(\d+) (\d+)\/([1-9]\d*)$/.exec(text) ?? [];
  if (!whole) return undefined;
  const size = Number(whole) + Number(part) / Number(parts);
  return { value: sign === "-" ? -size : size, format: parts.length > 1 ? "# ??/??" : "# ?/?" };
}

function codeOf(sign: string, own: CountryForms): string {
  if (isOwnSign(sign, own)) return own.currencyCode;
  return [...(currencySigns().get(plainSign(sign)) ?? [])][0] ?? sign;
}

/**
 * Where no coins are in use for less than one, "45,000 FCFA" and "45.000 FCFA" are thousands to everybody. Only a euro
 * is worth 655,957 by law.
 */
const isInThousands = (number: string, sign: string, own: CountryForms): boolean =>
  /^[1-9]\d{0,2}([.,])\d{3}(?:\1\d{3})*$/.test(number) &&
  !/^655.957$/.test(number) &&
  !hasCoins(codeOf(sign, own));

/**
 * With the sign that was written: "$" for "SRD" may be another amount to a reader. Undefined for three decimals where
 * the currency has fewer: "€1,200" may be thousands, also where people write "1,20 €".
 */
function amountFormat(
  sign: string,
  { whole, decimals, sides }: { whole: string; decimals: string; sides: string[] },
  forms: CountryForms,
  own: CountryForms,
): string | undefined {
  const [before = "", behind = ""] = sides;
  const isBehind = /\d/.test(before);
  const isOwn = isOwnSign(sign, own);
  const code = codeOf(sign, own);
  const isUsual =
    isOwn && forms.locale === own.locale && (isBehind || !own.facts.currency.isBehind);
  const mayBeThousands = decimals.length === 3 && /^[1-9]\d{0,2}$/.test(whole);
  if (mayBeThousands && !isUsual && centsOf(code) < 3) return undefined;
  // Also where no coins are in use, a kilo may cost 249.50. As ₺1,20, who meant ₺1200 by ₺1,200 sees how it was read.
  const { length } = mayBeThousands ? decimals.replace(/0+$/, "") : decimals;
  const least = decimals ? Math.max(2, length) : 0;
  const cents = Math.max(least, hasCoins(code) ? centsOf(code) : 0);
  if (plainSign(sign) === plainSign(own.currency))
    return currencyFormat(own.currency, cents, own.facts.currency.isBehind);
  const hasBlank = isBehind ? before.endsWith(" ") : behind.startsWith(" ");
  return currencyFormat(sign, cents, isBehind, hasBlank);
}

/** People type "rs 500" and "50 kč" as well. But "5 km" is a way in Bosnia, and "Mt 5" in a Bible in Mozambique. */
function withOwnSign(text: string, { currencySigns: own }: OwnMoney): string {
  const [word] = /(?<!\p{L})(?!km|mt)\p{L}{2}(?!\p{L})/iu.exec(text) ?? [];
  const sign = word && own.find((each) => each.toLowerCase() === word.toLowerCase());
  return sign ? text.replace(word, sign) : text;
}

/** Reads a text with plain signs. People write any currency on either side, as in "12.50 CHF". */
export function readNumber(
  written: string,
  forms: CountryForms,
  own: CountryForms,
): TypedNumber | undefined {
  const text = withOwnSign(written, own);
  const [word] = words.exec(text) ?? [];
  const sign = (word && signIn(word, own)) ?? "";
  const sides = sign ? text.split(sign) : [];
  const isAmount = sides.length === 2 && sides.some((side) => !/\d/.test(side));
  const number = isAmount ? sides.map((side) => side.trim()).join("") : text;
  if (codes.test(number) || isLabel(text, own)) return undefined;
  const parts = shape.exec(number.replace(noCents, ""));
  if (!parts) return readMixedNumber(number);
  const [, open, before, percentBefore, typed = "", exponent, percentBehind, behind, close] = parts;
  const isWhole = isAmount && isInThousands(typed.trim(), sign, own);
  const figure = isWhole ? typed.replaceAll(/\D/g, "") : typed.trim();
  const [whole = "", decimals = "", ...others] = figure.split(forms.decimalSign);
  const digits = whole.replaceAll(/\D/g, "");
  const isPlain = /^(?:0|[1-9]\d*)?$/.test(whole);
  const percent = percentBefore ?? percentBehind;
  const isNumber =
    others.length === 0 &&
    /^\d*$/.test(decimals) &&
    (isPlain || isGrouped(whole, isAmount || decimals !== "", forms)) &&
    digits.length <= mostDigits &&
    Boolean(open) === Boolean(close) &&
    [open, before, behind].filter(Boolean).length < 2 &&
    (!behind || /[.,]\d/.test(typed)) &&
    (!percentBefore || forms.percentIsFirst) &&
    [isAmount, percentBefore, percentBehind].filter(Boolean).length < 2;
  if (!isNumber) return undefined;
  const size = Number(`${digits}.${decimals}e${exponent ?? 0}`);
  const share = percent ? Number((size / 100).toPrecision(15)) : size;
  const value = open || before === "-" || behind === "-" ? 0 - share : share;
  if (isAmount) {
    const format = amountFormat(sign, { whole, decimals, sides }, forms, own);
    return format === undefined ? undefined : { value, format };
  }
  if (percent) {
    const code = codeWith("0", decimals.length);
    return { value, format: percentBefore ? `%${code}` : `${code}%` };
  }
  if (exponent) return { value, format: "0.00E+00" };
  if (!isPlain)
    return { value, format: codeWith("#,##0", decimals ? Math.max(2, decimals.length) : 0) };
  // Else spreadsheets shorten it, as in 1.23E+12.
  return { value, format: digits.length > 11 ? codeWith("0", decimals.length) : undefined };
}
