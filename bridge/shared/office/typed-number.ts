// The one reader of numbers: whatever is typed, pasted, written by a model or held by a table comes through here.
import { escapeRegExp } from "../escaping.ts";
import { withLatinDigits } from "../latin-digits.ts";
import { isSharedSign, plainSign, signCode } from "./currencies.ts";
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
export const articleNumber = /^(?!CHF-)\p{L}+-\d+$/u;
/** Such as "EUR 2025", where amounts mostly have "€". */
const isLabel = (text: string, { currency, currencyCode }: CountryForms) =>
  currency !== currencyCode && /^[A-Z]{3} ?(?:19|20)\d\d$/.test(text);

const signPatterns = new WeakMap<readonly string[], RegExp>();

/** People also write "5 kr", "5 000 FCFA", "Lei" and "Rs.500" where browsers have "kr.", "F CFA", "lei" and "Rs 500". */
export function signPattern({ currencySigns, currency, currencyCode }: CountryForms): RegExp {
  const known = signPatterns.get(currencySigns);
  if (known) return known;
  // In small letters such a code is mostly a word: in Sweden, "30 sek" are seconds.
  const isOnlyCode = (sign: string) => sign === currencyCode && currency !== currencyCode;
  const longestFirst = currencySigns.map(plainSign).toSorted((a, b) => b.length - a.length);
  const parts = longestFirst.map((sign) => {
    const letters = Array.from(sign, (letter) =>
      sign.length > 2 && !isOnlyCode(sign) && /\p{L}/u.test(letter)
        ? `[${letter.toLowerCase()}${letter.toUpperCase()}]`
        : escapeRegExp(letter),
    );
    return letters.join("[. ]?") + (/\p{Sc}$/u.test(sign) ? "" : "\\.?");
  });
  const pattern = new RegExp(parts.join("|"), "u");
  signPatterns.set(currencySigns, pattern);
  return pattern;
}

/** In place of the cents, as in "5,-", "5.–" and "5:-", and in "500/-" and "500/=" in India and Sri Lanka. */
const noCents = /(?<=\d)(?:[.,:][-–]{1,2}|\/[-=])(?!\d)/;
/** Banks write the sign behind an amount, and accountants put brackets around one that was paid. */
const shape = /^(\()? ?([-+])? ?(%)? ?(\d[\d.,' ]*|[.,]\d+)(?:e([-+]\d+))? ?(%)?([-+])? ?(\))?$/i;

const inGroups = /^[1-9]\d{0,2}([., '])(?:\d{3}\1)*\d{3}$/;
/** As in 12,34,567. Many who write so have American or British settings. */
const inPairs = /^[1-9]\d{0,2},(?:\d\d,)+\d{3}$/;

/** Before decimals, a blank can part nothing but thousands. */
function isGrouped(whole: string, decimals: string, { groupSigns }: CountryForms): boolean {
  if (inPairs.test(whole)) return groupSigns.includes(",");
  const [, sign] = inGroups.exec(whole) ?? [];
  return sign !== undefined && (groupSigns.includes(sign) || (sign === " " && decimals !== ""));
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

/**
 * Who writes NT$, A$, SRD or NOK at home has readers for whom "$" or "kr" alone would be another amount. In Suriname,
 * people pay with American dollars as well. Panama has both "B/." and "$".
 */
function clearSign(text: string, { currency, currencyCode }: CountryForms): string | undefined {
  const [dollars] = /\p{L}*\$/u.exec(text) ?? [];
  if (dollars) return dollars.toUpperCase();
  return text.includes(currencyCode) && isSharedSign(currency) ? currencyCode : undefined;
}

/** Reads a text with plain signs. */
export function readNumber(text: string, forms: CountryForms): TypedNumber | undefined {
  // People write the currency on either side, as in "12.50 CHF".
  const sides = text.split(signPattern(forms));
  const isAmount = sides.length === 2 && sides.some((side) => !/\d/.test(side));
  const number = isAmount ? sides.map((side) => side.trim()).join("") : text;
  if (codes.test(number) || articleNumber.test(text) || isLabel(text, forms)) return undefined;
  const parts = shape.exec(number.replace(noCents, ""));
  if (!parts) return readMixedNumber(number);
  const [, open, before, percentBefore, typed = "", exponent, percentBehind, behind, close] = parts;
  const [whole = "", decimals = "", ...others] = typed.trim().split(forms.decimalSign);
  const digits = whole.replaceAll(/\D/g, "");
  const isPlain = /^(?:0|[1-9]\d*)?$/.test(whole);
  const percent = percentBefore ?? percentBehind;
  const isNumber =
    others.length === 0 &&
    /^\d*$/.test(decimals) &&
    (isPlain || isGrouped(whole, decimals, forms)) &&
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
    // Also where no coins are in use, a kilo may cost 249.50.
    const withCents = codeWith("#,##0", Math.max(2, decimals.length));
    const format = decimals
      ? forms.currencyFormat.replace(/#,##0(?!\.)/, withCents)
      : forms.wholeCurrencyFormat;
    const sign = clearSign(text, forms);
    const shown =
      sign &&
      format
        .replace(signCode(forms.currency), () => signCode(sign))
        // As in "SRD 12.50", where the sign alone has no blank.
        .replace(/(?<=\p{L}\])(?=#)/u, " ");
    return { value, format: shown ?? format };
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
