/** How people write them in headings and formats, apart from the signs. */
const names: Record<string, string> = {
  "€": "EUR|[Ee]uros?|[Ее]вро",
  $: "USD|[Dd]ollars?|[Дд]олл?ар\\p{L}*",
  "£": "GBP",
  "₽": "RUB|руб\\p{L}*",
  "₴": "UAH|грн",
  "₺": "TRY|TL",
  CHF: "CHF",
  // Not as in "Price per Sq. Ft" and "Cable, 6 Ft".
  Ft: "HUF|(?<![\\w./] ?)Ft",
  Kč: "CZK|Kč",
  kr: "DKK|NOK|SEK|kr",
  lei: "RON|lei",
  zł: "PLN|zł",
  "лв.": "BGN|лв|[Лл]ева",
};
const patterns = Object.entries(names).map(
  ([sign, words]) => [sign, new RegExp(`(?<!\\p{L})(?:${words})(?!\\p{L})`, "u")] as const,
);

/** The signs of the currencies that a text such as "Price in euros" names. */
export const currenciesIn = (text: string): string[] => [
  ...(text.match(/\p{Sc}/gu) ?? []),
  ...patterns.flatMap(([sign, pattern]) => (pattern.test(text) ? sign : [])),
];

/** Those that a number format such as "#,##0.00 [$€-407]" shows. */
export const currenciesOf = (format = ""): string[] =>
  currenciesIn(format.replaceAll(/\[\$([^\]-]*)[^\]]*\]/g, '"$1"'));

/** Whether both name a currency, and none in common. */
export const areOthers = (some: string[], others: string[]): boolean =>
  some.length > 0 && others.length > 0 && !some.some((each) => others.includes(each));
