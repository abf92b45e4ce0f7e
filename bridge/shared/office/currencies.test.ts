/*
 * Checks that amounts, number formats and column headings are matched to the right currency in
 * many countries. Each test first sets the country with setUserCountry, which changes the shared
 * userForms, and then reads texts or formats under it. The first test pairs each listed locale
 * with the currencies that the runtime knows; the later ones hold single cases, including some
 * that must stay text or name no currency.
 */
import { afterAll, expect, test } from "vitest";
import { areOthers, currenciesIn, currenciesOf, signsOf } from "./currency-names.ts";
import { plainSign } from "./currencies.ts";
import { formatKind, formatWithCode } from "./formula/number-formats.ts";
import { resultFormat } from "./formula/result-format.ts";
import { setUserCountry, userForms } from "./local-forms.ts";
import { readTypedColumns } from "./typed-columns.ts";
import { readTypedText } from "./typed-text.ts";

const { locale: own } = userForms;
// The country outlives a test, so the one found at load is put back.
afterAll(() => setUserCountry(own));

const stringContaining = (sign: string) => expect.stringContaining(plainSign(sign)) as string;

const currencies = Intl.supportedValuesOf("currency");
const locales = `
  ar-EG ar-SA bg-BG bn-BD bs-BA cs-CZ da-DK de-CH de-DE el-GR en-AU en-CA en-GB en-IN en-KE en-PK en-PL en-US en-ZA
  es-ES es-MX es-PE fa-IR fi-FI fr-CM fr-FR fr-SN he-IL hu-HU id-ID it-IT ja-JP ka-GE kk-KZ ko-KR mk-MK ms-MY
  nb-NO nl-NL pl-PL pt-BR ro-RO ru-RU sv-SE sw-TZ th-TH tr-TR uk-UA uz-UZ vi-VN zh-CN`;

test.each(locales.trim().split(/\s+/))("in %s, each amount keeps its currency", (locale) => {
  setUserCountry(locale);
  const { currencyCode, currencyFormat } = userForms;
  // Two decimals keep 1234.5 from being rounded for currencies without any, such as the yen, and
  // "latn" gives the digits 0 to 9 in Arabic and Persian locales too.
  const write = (currency: string, currencyDisplay: "code" | "symbol") =>
    new Intl.NumberFormat(locale, {
      style: "currency",
      currency,
      currencyDisplay,
      minimumFractionDigits: 2,
      numberingSystem: "latn",
    }).format(1234.5);

  // The user's own is read as it is shown here and by others, and stays an amount in formulas.
  const withCents = currencyFormat.replace(/#,##0(?!\.)/, "#,##0.00");
  const shown = formatWithCode(withCents, 1234.5, userForms);
  expect(readTypedText(shown)).toEqual({ value: 1234.5, format: withCents });
  // Intl may write another sign than currencyFormat has, so the currency is compared here, not the
  // format.
  const typed = readTypedText(write(currencyCode, "symbol"));
  expect([typed.value, areOthers(currenciesOf(typed.format), [currencyCode])]).toEqual([
    1234.5,
    false,
  ]);
  expect([formatKind(currencyFormat), currenciesOf(currencyFormat)]).toEqual([
    "currency",
    [currencyCode],
  ]);
  expect(resultFormat("=A1*2", () => currencyFormat, [])).toBe(currencyFormat);

  for (const currency of currencies) {
    const [read] = readTypedColumns([[write(currency, "code")]])[0]!;
    // The currency stands on both sides so that a failure names it.
    expect([currency, read!.value]).toEqual([currency, 1234.5]);
    const [sign, isOther] = [currenciesOf(read!.format), currency !== currencyCode];
    expect([currency, sign, areOthers(sign, [currencyCode])]).toEqual([
      currency,
      [currency],
      isOther,
    ]);
    expect(areOthers(currenciesIn(`Price (${currency})`), [currencyCode])).toBe(isOther);
    // Some signs are left as texts, since they may be something else. No amount gets another sign.
    const text = write(currency, "symbol");
    const { value, format } = readTypedColumns([[text]])[0]![0]!;
    // An amount left as a string is skipped; one read as a number must have the right value and a
    // sign that occurs in the text.
    if (isOther && typeof value === "number")
      expect([value, plainSign(text)]).toEqual([1234.5, stringContaining(signsOf(format)[0]!)]);
  }
});

// Where the value equals the text, it must stay text. A comma before three digits can go either
// way in fr-SN: "45,000 FCFA" is 45000, but "655,957 F CFA" is 655.957.
test.each([
  ["da-DK", "12,50 kr", 12.5],
  ["en-PK", "Rs.500", 500],
  ["es-PE", "S/.25.50", 25.5],
  ["fr-SN", "5 000 FCFA", 5000],
  ["fr-SN", "-20.000F", -20000],
  ["fr-SN", "5 000 CFA", 5000],
  ["fr-SN", "45,000 FCFA", 45_000],
  ["es-CO", "$12,990", 12_990],
  ["fr-SN", "655,957 F CFA", 655.957],
  ["fr-SN", "F3", "F3"],
  ["fr-SN", "693,88 DH", 693.88],
  ["fr-FR", "30 F", "30 F"],
  ["en-PL", "12,50 zł", 12.5],
  ["ro-RO", "12,50 Lei", 12.5],
  ["en-US", "$.50", 0.5],
  ["tr-TR", "12,50 TL", 12.5],
  ["ru-RU", "500 рублей", 500],
  ["de-CH", "Fr 5", "Fr 5"],
])("in %s, %s is %s", (locale, text, value) => {
  setUserCountry(locale);
  expect(readTypedText(text).value).toBe(value);
});

// An empty list expects no currency: "[$-409]" holds a locale without a sign, and the quoted "KM"
// names none under en-US.
test.each([
  ['#,##0\\ "Ft"', ["HUF"]],
  ["[$u$s] #,##0.00", ["USD"]],
  ["[$$U] #,##0.00", ["UYU"]],
  ['_-* #,##0.00\\ "zł"_-', ["PLN"]],
  ['0.0,,"M"', []],
  ['0 "KM"', []],
  ['0.0 "MT"', []],
  ["[$-409]0.00", []],
])("the format %s names %j", (format, codes) => {
  setUserCountry("en-US");
  expect(currenciesOf(format)).toEqual(codes);
});

test("a price in euros that was calculated from forints has cents", () => {
  setUserCountry("hu-HU");
  // The heading names euros, so neither the forint sign nor its lack of decimals carries over from
  // C2.
  expect(resultFormat("=C2/391.2", () => "#,##0 [$Ft]", ["Furmint", "Ár (EUR)"])).toBe("#,##0.00");
});

test("a Canadian's total of American dollars keeps their sign, and is none of his own", () => {
  setUserCountry("en-CA");
  expect(resultFormat("=A1*2", () => "$#,##0.00", ["Total USD"])).toBe("$#,##0.00");
  expect(areOthers(currenciesOf("[$US$] #,##0.00"), currenciesOf("$#,##0.00"))).toBe(true);
});

// Here undefined expects no currency. The same word can count in one country and not in another:
// "lek" does in sq-AL but not in nl-NL, "KM" in bs-BA but not in de-DE.
test.each([
  ["en-US", "Price in euros", "EUR"],
  ["es-ES", "Precio en dólares", "USD"],
  ["ru-RU", "Цена в долларах", "USD"],
  ["zh-CN", "价格（美元）", "USD"],
  ["bs-BA", "Cijena (KM)", "BAM"],
  ["sq-AL", "Vlera lek", "ALL"],
  ["tr-TR", "TOPLAM TRY", "TRY"],
  ["en-ZA", "Price, R", "ZAR"],
  ["fr-FR", "Prix F CFA", "XOF"],
  ["fr-FR", "Stage CFA", undefined],
  ["es-ES", "Costo real", undefined],
  ["en-US", "PRICE PER CUP", undefined],
  ["de-DE", "CAD-Lizenz", undefined],
  ["nl-NL", "Kosten lek", undefined],
  ["de-DE", "Reisekosten (KM)", undefined],
  ["ko-KR", "미국 출장", undefined],
  ["en-US", "Cable, 6 Ft", undefined],
  ["en-US", "US sales", undefined],
])("in %s, the heading %s names %s", (locale, heading, currency) => {
  setUserCountry(locale);
  const found = currenciesIn(heading);
  // A word can fit several currencies, as CFA does XOF and XAF, so the expected one need just be
  // among those found.
  expect(currency ? found.includes(currency) : found.length === 0).toBe(true);
});
