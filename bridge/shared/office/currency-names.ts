// Which currencies a text or a number format names. What `Intl` knows decides, so no country is forgotten.
import { currencySigns, isOwnSign, namesOf, plainSign, signIn } from "./currencies.ts";
import { userForms } from "./local-forms.ts";

/** "F CFA" is one sign. */
const words = /F\p{Zs}CFA|[\p{L}\p{M}\p{Sc}.ʻ]+(?:\/(?!\p{L}))?/gu;

/** In a heading mostly something else, as in "PRICE PER CUP", "AMD Ryzen" and "PHP course". */
const otherThings = /\b(?:ALL|AMD|CUP|GEL|PEN|TOP)\b|\b(?:CAD|PHP)\b(?=[\s-]*\p{L})/gu;

/** The codes of all currencies that a sign may stand for; the sign itself if nobody knows it. */
function codesOf(written: string): string[] {
  const sign = plainSign(written);
  const isOwn = isOwnSign(sign, userForms);
  return [...(currencySigns().get(sign) ?? [isOwn ? userForms.currencyCode : sign])];
}

/** As `codesOf`, where the sign of the user's own country stands for that alone. */
export const codesOfSign = (written: string): string[] =>
  plainSign(written) === plainSign(userForms.currency)
    ? [userForms.currencyCode]
    : codesOf(written);

/** Those of all currencies that a text names, as in "5 kr." */
const signsIn = (text: string): string[] =>
  (text.match(words) ?? []).flatMap((word) => signIn(word, userForms) ?? []);

/**
 * In a format and in brackets, "Ft" is money, though elsewhere it may be feet. Kilometres and tonnes stay what they
 * are, and a single letter may also be thousands.
 */
function isSignAlone(text: string): boolean {
  const sign = plainSign(text);
  return sign.length > 1 && !/^(?:KM|MT)$/.test(sign) && currencySigns().has(sign);
}

/** Words as short as the Vietnamese "la" stand in many headings. */
const isLong = (word: string) => !/^\p{Script=Latin}{1,3}$/u.test(word);

/**
 * The word for several of the user's own money: one "peso" is also a weight, and a "real" cost no Brazilian one. Of
 * "norske kroner" and "pesos mexicanos", the other word names the country.
 */
function readOwnNames(locale: string): string[] {
  const { region = "US" } = new Intl.Locale(userForms.locale);
  const country = new Intl.DisplayNames(locale, { type: "region" }).of(region) ?? "";
  const startOf = (word: string) => word.normalize("NFD").slice(0, 2).toLowerCase();
  const starts = new Set(country.split(/[\s-]+/).map(startOf));
  const names = namesOf(userForms.currencyCode, locale, [5]);
  return names.filter((word) => isLong(word) && !starts.has(startOf(word)));
}

/** The words for euros and dollars, with their signs, and for the user's own money. */
function readNames(locale: string): [name: string, sign: string][] {
  const [euros, american, canadian] = ["EUR", "USD", "CAD"].map((currency) =>
    namesOf(currency, locale).filter(isLong),
  ) as [string[], string[], string[]];
  // American and Canadian dollars have this word in common. Chinese has one for each.
  const dollars = american.filter((word) => canadian.includes(word));
  return [
    ...euros.map((word): [string, string] => [word, "€"]),
    ...(dollars.length > 0 ? dollars : american).map((word): [string, string] => [word, "$"]),
    ...readOwnNames(locale).map((word): [string, string] => [word, userForms.currencyCode]),
  ];
}
const names = new Map<string, [name: string, sign: string][]>();
function namesIn(locale: string) {
  const key = `${locale} ${userForms.locale}`;
  const known = names.get(key) ?? readNames(locale);
  names.set(key, known);
  return known;
}

/** The codes of the currencies that a heading such as "Price in euros" or "Price (Ft)" names. */
export function currenciesIn(heading: string): string[] {
  const [, ...parts] = heading.split(/[(),:[\]]/);
  const lower = heading.toLowerCase().match(words) ?? [];
  const named = [...namesIn("en"), ...namesIn(userForms.locale)].filter(([name]) =>
    // Longer ones have endings, as "в долларах".
    lower.some((word) => word === name || (name.length > 5 && word.startsWith(name))),
  );
  const money = heading.replaceAll(otherThings, (code) =>
    code === userForms.currencyCode ? code : "",
  );
  return [
    ...signsIn(money),
    ...parts.filter(isSignAlone),
    ...named.map(([, sign]) => sign),
  ].flatMap(codesOf);
}

/** The signs that a number format shows, as in "#,##0.00 [$€-407]" and '#,##0.00 "zł"'. */
export const signsOf = (format = ""): string[] =>
  [...format.matchAll(/\[\$([^\]-]*)[^\]]*\]|"([^"]*)"|\p{Sc}/gu)].flatMap(
    ([whole, marked, quoted]) =>
      quoted === undefined
        ? (marked ?? whole) || []
        : isSignAlone(quoted)
          ? quoted.trim()
          : signsIn(quoted),
  );

export const currenciesOf = (format: string | undefined): string[] =>
  signsOf(format).flatMap(codesOfSign);

/** Whether a format shows another currency than a heading names. "$" is right for all dollars there. */
export const isForeignUnder = (heading: string[], format: string): boolean =>
  areOthers(heading, signsOf(format).flatMap(codesOf));

/** Whether both name a currency, and none in common. */
export const areOthers = (some: string[], others: string[]): boolean =>
  some.length > 0 && others.length > 0 && !some.some((each) => others.includes(each));
