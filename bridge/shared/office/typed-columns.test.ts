/*
 * Checks how readTypedColumns decides what the numbers and dates of a column mean: by the forms of
 * the whole table, then the expected ones, then the column's own. The country is shared state that
 * setUserCountry changes, so it is set before anything is read and before formsOfCsv is called.
 * Dates are expected as serial days, such as 46_331 for 5 November 2026, and what stays a text
 * must come back as it was written.
 */
import { afterAll, expect, test } from "vitest";
import { formsOfLocale, setUserCountry, userForms } from "./local-forms.ts";
import { formsOfCsv, readTypedColumns } from "./typed-columns.ts";

/**
 * Read while the file loads, before a test changes the country, so that it can be restored at the
 * end.
 */
const { locale: own } = userForms;
afterAll(() => setUserCountry(own));

/**
 * The country comes first because readTypedColumns takes userForms as its default at the moment of
 * the call.
 */
function read(columns: string[][], locale = "en-US") {
  setUserCountry(locale);
  return readTypedColumns(columns).map((column) => column.map(({ value }) => value));
}

// The first entry names what decides. 28/01/2027 has no month 28, so 07/01/2027 beside it is 7
// January (46_394); alone, to an American, it is 1 July (46_569). Likewise 0,800 is no thousand,
// which makes 1,250 beside it 1.25. A single kind of mark, as in ▲37,700, is a minus in Japan, but
// ▲ together with ▼ leaves the texts alone.
test.each([
  ["its other dates", ["07/01/2027", "28/01/2027"], "en-US", [46_394, 46_415]],
  ["its other dates", ["07-01-2027", "28-01-2027"], "en-US", [46_394, 46_415]],
  ["its other dates", ["2026. 11. 05.", "2026. 11. 30."], "en-US", [46_331, 46_356]],
  ["its other dates", ["2026/11/05"], "de-DE", [46_331]],
  ["its other dates", ["2026年11月5日"], "en-US", [46_331]],
  ["its other dates", ["2026년 11월 5일"], "de-DE", [46_331]],
  ["its other decimals", ["29.5", "29.140", "28.07"], "en-US", [29.5, 29.14, 28.07]],
  ["the user's country", ["07/01/2027"], "en-US", [46_569]],
  ["the user's country", ["07/01/2027"], "de-DE", [46_394]],
  ["the user's country", ["1.500", "800"], "de-DE", [1500, 800]],
  ["its amounts", ["$1,250", "$3.50"], "de-DE", [1250, 3.5]],
  ["its amounts", ["1.500 €"], "en-US", [1500]],
  ["its amounts", ["3,56,290.15", "7,183.01"], "en-US", [356_290.15, 7183.01]],
  ["its amounts", ["1.250,50 kr", "kr. 5", "12,-"], "da-DK", [1250.5, 5, 12]],
  ["its amounts", ["රු. 3,500.00", "රු. 1,250/=", "Rs 900"], "si-LK", [3500, 1250, 900]],
  ["its amounts", ["Tk. 1,250", "900 টাকা"], "bn-BD", [1250, 900]],
  ["amounts of elsewhere", ["ரூ. 3,500.00", "ரூ. 1,250/-"], "en-US", [3500, 1250]],
  ["its amounts", ["1,250円", "300円"], "ja-JP", [1250, 300]],
  [
    "its minus",
    ["145,000", "▲37,700", "▲ ￥500", "▲8.4％"],
    "ja-JP",
    [145_000, -37_700, -500, -0.084],
  ],
  ["its minus", ["△１２０", "80"], "ja-JP", [-120, 80]],
  ["its rising prices", ["▲120", "▼80"], "ja-JP", ["▲120", "▼80"]],
  ["its cents", ["-45,60", "+2300,00"], "en-US", [-45.6, 2300]],
  ["what is no thousand", ["1,250", "0,800"], "de-CH", [1.25, 0.8]],
  ["its thousands", ["1,234,567", "1,234"], "fr-CH", [1_234_567, 1234]],
  ["what is no text", ["5", "n/a", "2026-03-01"], "en-US", [5, "n/a", 46_082]],
])("%s decides how a column is read: %j in %s", (_, texts, locale, values) => {
  expect(read([texts], locale)).toEqual([values]);
});

test.each([
  ["tr-TR", ["1.250,50 TL", "3 TL"], [1250.5, 3]],
  ["ar-SA", ["45,000 ريال", "٦٠٠ ﷼"], [45_000, 600]],
  ["ar-IQ", ["45,000 دينار", "٦٠٠ دينار"], [45_000, 600]],
  ["de-CH", ["Fr. 5.50", "CHF 1'250.–"], [5.5, 1250]],
  ["sw-TZ", ["TSh 9,500", "Tshs. 12,500/=", "800"], [9500, 12_500, 800]],
  // As a model writes in English, and as a petrol station does.
  ["de-DE", ["€1,200", "€950"], [1200, 950]],
  ["hy-AM", ["1,200 EUR"], [1200]],
  ["de-AT", ["1,459 €", "€ 1,519"], [1.459, 1.519]],
])("in %s, %j are amounts", (locale, texts, values) => {
  expect(read([texts], locale)).toEqual([values]);
});

test("in doubt, a column is read like the others of its table", () => {
  // 1.500 is unclear and has no vote of its own. -1.450,00 shows a decimal comma, so the forms
  // that win for the table make it 1500.
  const german = [["01.03.2026"], ["-1.450,00"], ["1.500"]];
  expect(read(german, "en-GB")).toEqual([[46_082], [-1450], [1500]]);
  const british = [["31/12/2026"], ["05/01/2027"], ["1,500"], ["2,500"]];
  expect(read(british)).toEqual([[46_387], [46_392], [1500], [2500]]);
  // A date with points does not tell the decimal sign, so the American point stays and 1.500 is
  // 1.5.
  const [dates, weights] = [["31.12.2026"], ["1.500"]];
  expect(read([dates, weights])).toEqual([[46_387], [1.5]]);
});

// Semicolons make formsOfCsv expect a decimal comma where the user's own fields are parted by
// commas. Both ways of writing the amount must still give -1200.
test.each([
  ["de-CH", "-1200.00"],
  ["de-CH", "-1200,00"],
  ["en-US", "-1200.00"],
  ["en-US", "-1200,00"],
  ["ar-SA", "-1,200"],
])("in %s, a file with semicolons may hold %s", (locale, amount) => {
  setUserCountry(locale);
  const typed = readTypedColumns([["31.05.2026"], [amount]], formsOfCsv(";"));
  expect(typed.map(([cell]) => cell?.value)).toEqual([46_173, -1200]);
});

test.each([
  [["1,5 m deep"], 34.902],
  [["34.800", "34.900", "34,7"], 34.902],
  [["01.02.2026", "12.02.2026"], 34_902],
  [["5,25", "7,5"], 34_902],
  [["10.0.10.1", "10.0.10.2"], 34.902],
])("between semicolons, 34.902 beside %j is %d to a British user", (others, value) => {
  setUserCountry("en-GB");
  // The figures of the first three columns have three digits after the point and may be thousands,
  // so the last column decides.
  const columns = [["34.902", "35.110"], ["1.450", "2.300"], ["12.500", "9.800"], others];
  expect(readTypedColumns(columns, formsOfCsv(";"))[0]?.[0]?.value).toBe(value);
});

test("between semicolons, 1,250 is a thousand to a British user, unless others tell of decimals", () => {
  setUserCountry("en-GB");
  const readFirst = (columns: string[][]) =>
    readTypedColumns(columns, formsOfCsv(";"))[0]?.map(({ value }) => value);
  expect(readFirst([["1,250", "2,500"]])).toEqual([1250, 2500]);
  // 0,125 begins with a zero and can't be a thousand. It counts as a decimal comma, and 1,250
  // becomes 1.25.
  expect(readFirst([["1,250", "2,500"], ["0,125"]])).toEqual([1.25, 2.5]);
});

test("amounts or pairs with a comma say nothing of the other columns", () => {
  // The pairs get a decimal comma for their own column only. The dates stay month first, 4 and 5
  // March, and 1,234 stays a thousand.
  const columns = [
    ["03/04/2026", "03/05/2026"],
    ["12,14", "7,15"],
    ["1,234", "$5"],
  ];
  expect(read(columns)).toEqual([
    [46_085, 46_086],
    [12.14, 7.15],
    [1234, 5],
  ]);
});

// A pair needs company to be an amount: areQuotedAmounts wants at least two figures, each with two
// decimals, which 12,14 alone and 12,14 beside 7,8 fail. 1.1, 1.2 and 1.10 differ in their
// decimals and one ends in a zero, so isNumbering leaves no way of reading to try.
test.each([
  [["12,14"]],
  [["12,14", "7,8"]],
  [["1.1", "1.2", "1.10"]],
  [["+15550109999"]],
  [["612 345 678", "634 567 890"]],
  [["5 or 6", "1,234"]],
  [["12:30", "5"]],
  [["01067", "80333"]],
  [["０１０６７", "８０３３３"]],
  [["3 TL", "1 kg"]],
  [["Rp-101", "Rp-102"]],
  [["CUP-101", "CUP-102"]],
  [["TOP 1", "TOP 2"]],
  [["1.12.10", "7.8.15"]],
  [["12.345.678", "12.345.679"]],
])("%j stay texts", (texts) => expect(read([texts])).toEqual([texts]));

test("a point parts thousands only beside amounts that show it, where the user writes a blank", () => {
  const volumes = ["2.141", "12.875"];
  expect(read([volumes], "lt-LT")).toEqual([volumes]);
  // 1.769,85 € has a point before thousands and a comma before decimals, which the Lithuanian
  // forms don't allow. Other forms win the vote, and 2.141 is 2141.
  expect(read([volumes, ["1.769,85 €"]], "lt-LT")).toEqual([[2141, 12_875], [1769.85]]);
});

test("amounts with a point are known by their length, and with them the others of their table", () => {
  const [numbers, taxes] = [
    ["10045.1", "10045.2"],
    ["5.5", "27"],
  ];
  // Both numbers have five digits before the point, as article numbers do, so they don't prove a
  // decimal point for the table.
  expect(read([numbers, taxes], "hu-HU")).toEqual([numbers, taxes]);
  // 980 and 63500.5 differ in length before the point, so they are amounts. The point then holds
  // for the whole table, and 1.250 is 1.25.
  expect(read([["980", "63500.5"], taxes, ["1.250", "2.500"]], "de-DE")).toEqual([
    [980, 63_500.5],
    [5.5, 27],
    [1.25, 2.5],
  ]);
});

test.each([
  ["measurements", (index: number) => `${index}.5`, ["28,5", "<0.1", "5*"], 1.5],
  ["dates", (index: number) => `${index + 1990}-01-05`, ["Mean 2026"], 33_243],
  ["postcodes", (index: number) => `${index + 10_114}`, ["01067"], "10115"],
])("single other texts in a column of %s leave it as it is", (_, textOf, others, first) => {
  // readMost wants ten clear texts for each other one, so thirty are just enough for the three
  // beside the measurements. Postcodes are whole numbers and don't count as clear, so a single
  // 01067 keeps them all texts.
  const texts = Array.from({ length: 30 }, (__, index) => textOf(index + 1));
  const [column] = read([[...texts, ...others]]);
  expect([column?.[0], ...(column ?? []).slice(30)]).toEqual([first, ...others]);
});

test("beside amounts with a comma, article numbers with a point stay texts", () => {
  // The lengths before the point differ, so alone these would pass as amounts with a point. The
  // comma in 12,50 rules that out.
  const numbers = ["4711.1", "12345.1"];
  expect(read([numbers, ["12,50", "0,99"]], "de-DE")).toEqual([numbers, [12.5, 0.99]]);
});

test.each([
  ["de-DE", ["7.5", "8", "0.10"], [7.5, 8, 0.1]],
  ["fr-FR", ["12.05", "1.450"], [12.05, 1.45]],
  ["fr-FR", ["1.450", "980"], [1450, 980]],
])(
  "in %s, a column of figures such as %j is one in whatever way they are written",
  (locale, texts, values) => {
    // This call also sets the country, on which the next reading relies.
    expect(read([texts], locale)).toEqual([texts]);
    // As a known figure, the column gets more tries. German forms make 1.450 beside 980 into 1450,
    // but can't read 12.05, whose point then makes 1.450 into 1.45.
    const [figures] = readTypedColumns([texts], formsOfLocale(locale), new Set([0]));
    expect(figures?.map(({ value }) => value)).toEqual(values);
  },
);
