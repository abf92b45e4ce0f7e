// Which currencies a text or a number format names. What `Intl` knows decides, so no country is forgotten.
import { currencySigns, namesOf, plainSign } from "./currencies.ts";
import { userForms } from "./local-forms.ts";

const words = /[\p{L}\p{M}\p{Sc}.ʻ]+(?:\/(?!\p{L}))?/gu;

/**
 * Beside a number and in a heading these are mostly something else: a kilometre, a foot, a room, knots or a
 * day. The user's own currency counts all the same.
 */
const isUnclear = (sign: string) => /^(?:(?!Rp|Rs)[A-Z][A-Za-z]?|kn|ден)$/.test(sign);
/** In a heading of capitals, as in "PRICE PER CUP". */
const englishWords = new Set(["ALL", "CUP", "GEL", "PEN", "TOP", "TRY"]);

/** The codes of all currencies that a sign may stand for; the sign itself if nobody knows it. */
function codesOf(written: string): string[] {
  const sign = plainSign(written);
  const isOwn = sign === plainSign(userForms.currency);
  return [...(currencySigns().get(sign) ?? [isOwn ? userForms.currencyCode : sign])];
}

/** As `codesOf`, where the sign of the user's own country stands for that alone. */
export const codesOfSign = (written: string): string[] =>
  plainSign(written) === plainSign(userForms.currency)
    ? [userForms.currencyCode]
    : codesOf(written);

/** The sign or code that a word is or has, as in "kr." and "Preis€". */
export function signIn(word: string): string | undefined {
  const sign = plainSign(word);
  const codes = currencySigns().get(sign);
  const isOwn = codes?.has(userForms.currencyCode) || sign === plainSign(userForms.currency);
  if (isOwn || (codes && !isUnclear(sign))) return word;
  return /\p{Sc}/u.exec(word)?.[0];
}

const signsIn = (text: string): string[] =>
  (text.match(words) ?? []).flatMap((word) => signIn(word) ?? []);

/** The words for euros and dollars, with their signs. Those for other money, such as "real", mean more. */
function readNames(locale: string): [name: string, sign: string][] {
  const american = namesOf("USD", locale);
  // American and Canadian dollars have this word in common. Chinese has one for each.
  const canadian = namesOf("CAD", locale).filter((word) => word.length > 3);
  const dollars = american.filter((word) => canadian.includes(word));
  return [
    ...namesOf("EUR", locale).map((word): [string, string] => [word, "€"]),
    ...(dollars.length > 0 ? dollars : american).map((word): [string, string] => [word, "$"]),
  ];
}
const names = new Map<string, [name: string, sign: string][]>();
function namesIn(locale: string) {
  const known = names.get(locale) ?? readNames(locale);
  names.set(locale, known);
  return known;
}

/** The codes of the currencies that a heading such as "Price in euros" or "Price (KM)" names. */
export function currenciesIn(heading: string): string[] {
  const isLoud = heading === heading.toUpperCase();
  const [, ...parts] = heading.split(/[(),:[\]]/);
  const alone = parts.filter(
    (part) => part.trim().length > 1 && currencySigns().has(plainSign(part)),
  );
  const lower = heading.toLowerCase().match(words) ?? [];
  const named = [...namesIn("en"), ...namesIn(userForms.locale)].filter(([name]) =>
    // Longer ones have endings, as "в долларах".
    lower.some((word) => word === name || (name.length > 5 && word.startsWith(name))),
  );
  const written = signsIn(heading).filter((word) => !isLoud || !englishWords.has(word));
  return [...written, ...alone, ...named.map(([, sign]) => sign)].flatMap(codesOf);
}

/** In a format, "Ft" is money, though in a heading it may be feet. A single letter may also be thousands. */
const signsInQuotes = (text: string) =>
  plainSign(text).length > 1 && currencySigns().has(plainSign(text))
    ? [text.trim()]
    : signsIn(text);

/** The signs that a number format shows, as in "#,##0.00 [$€-407]" and '#,##0.00 "zł"'. */
export const signsOf = (format = ""): string[] =>
  [...format.matchAll(/\[\$([^\]-]*)[^\]]*\]|"([^"]*)"|\p{Sc}/gu)].flatMap(
    ([whole, marked, quoted]) =>
      quoted === undefined ? (marked ?? whole) || [] : signsInQuotes(quoted),
  );

export const currenciesOf = (format: string | undefined): string[] =>
  signsOf(format).flatMap(codesOfSign);

/** Whether a format shows another currency than a heading names. "$" is right for all dollars there. */
export const isForeignUnder = (heading: string[], format: string): boolean =>
  areOthers(heading, signsOf(format).flatMap(codesOf));

/** Whether both name a currency, and none in common. */
export const areOthers = (some: string[], others: string[]): boolean =>
  some.length > 0 && others.length > 0 && !some.some((each) => others.includes(each));
