/*
 * Checks how formulas and number formats turn from the way a country types them into the way files
 * hold them, and back. The cases of a table switch the shared user forms with setUserCountry and
 * then convert, since the functions read the country's signs from there at the time of the call.
 * The country stays until the next switch.
 */
import { afterAll, expect, test } from "vitest";
import { setUserCountry, userForms } from "../local-forms.ts";
import { formatAsTyped } from "./typed-format.ts";
import { fromLocalFormula, toFileFormula, toLocalFormula } from "./typed-formula.ts";

/**
 * Taken before any test runs, as setUserCountry writes into this same object and replaces its
 * locale.
 */
const { locale: own } = userForms;
afterAll(() => setUserCountry(own));

// The signs of files are tried first, then a decimal comma, then the Swiss way. So "=SUM(A1*1,2)"
// stays as it is even in Germany, but in "=ROUND(A1*1,5;2)" the semicolon rules out the first way,
// and 1,5 becomes 1.5. A comma between thousands is dropped only outside a function: (1,500.5+A1)
// has 1500.5, while SUM(1,500) keeps two arguments.
test.each([
  ["it-IT", "=COLONNE(A1:C1)+RIF.COLONNA(A1)", "=COLUMNS(A1:C1)+COLUMN(A1)"],
  ["fr-FR", "=COLONNES(A1:C1)+COLONNE(A1)", "=COLUMNS(A1:C1)+COLUMN(A1)"],
  ["nl-BE", '=ALS(WAAR;SOMMEN.ALS(D:D;B:B;"Gent");NB())', '=IF(TRUE,SUMIFS(D:D,B:B,"Gent"),NA())'],
  ["fr-BE", "=NB(A1:A9)", "=COUNT(A1:A9)"],
  [
    "pt-PT",
    '=SE.ERRO(SOMA.SE(A:A;"x";B:B);PROCURAR("a";C1))+SUBSTITUIR(C1;1;2;"")',
    '=IFERROR(SUMIF(A:A,"x",B:B),SEARCH("a",C1))+REPLACE(C1,1,2,"")',
  ],
  [
    "pt-BR",
    '=SOMASE(A:A;"x";B:B)+PROCURAR("a";C1)+SUBSTITUIR(C1;"b";"")',
    '=SUMIF(A:A,"x",B:B)+FIND("a",C1)+SUBSTITUTE(C1,"b","")',
  ],
  ["nb-NO", "=NÅ()-NA()", "=NOW()-NA()"],
  ["nb-NO", "=PERIODER(0,1;-9;50)", "=NPER(0.1,-9,50)"],
  ["fr-FR", "=ALEA.ENTRE.BORNES(1;6)+LIGNES(TRIER(A:A))", "=RANDBETWEEN(1,6)+ROWS(SORT(A:A))"],
  ["da-DK", "=SUM.HVISER(A:A;B:B;1)+NV(0,05;12;100)", "=SUMIFS(A:A,B:B,1)+PV(0.05,12,100)"],
  ["kk-KZ", "=Сумм(A1:A9)+НАЙТИ(B1;C1)+СЧЁТ(D:D)", "=SUM(A1:A9)+FIND(B1,C1)+COUNT(D:D)"],
  [
    "hu-HU",
    "=HA(ÉS(E2>0;NEM(HAMIS));KEREK.FEL(E2*1,27;0);szumhatöbb(E:E;C:C;1))",
    "=IF(AND(E2>0,NOT(FALSE)),ROUNDUP(E2*1.27,0),SUMIFS(E:E,C:C,1))",
  ],
  ["tr-TR", "=eğer(MİN(A1:A9)>0;İNDİS(B:B;2);0)", "=IF(MIN(A1:A9)>0,INDEX(B:B,2),0)"],
  ["tr-TR", '=A1*%1,5+SUM(%20;B1%)&" %5"', '=A1*1.5%+SUM(20%,B1%)&" %5"'],
  ["fa-IR", '=A1*۱٫۵&"۲"', '=A1*1.5&"۲"'],
  ["da-DK", "=TIME(8;30;0)+LOPSLAG(A1;B:C;2)", "=TIME(8,30,0)+VLOOKUP(A1,B:C,2)"],
  ["en-US", "=(1,500.5+A1)*2+SUM(1,500)", "=(1500.5+A1)*2+SUM(1,500)"],
  ["en-IN", "=1,50,000*2", "=150000*2"],
  ["en-US", "=SUM (Costs[Amount (USD)])", "=SUM(Costs[Amount (USD)])"],
  ["en-US", "=Costs[@Price]", "=Costs[[#This Row],[Price]]"],
  ["en-US", "=SUM(Costs[@[Net (USD)]:[Tax]])", "=SUM(Costs[[#This Row],[Net (USD)]:[Tax]])"],
  [
    "de-DE",
    "=SUMME(Kosten[[Summe (EUR)]:[Wert 1,5 (€)]];2,5)",
    "=SUM(Kosten[[Summe (EUR)]:[Wert 1,5 (€)]],2.5)",
  ],
  ["en-US", "=ROUND(A1*1,5;2)", "=ROUND(A1*1.5,2)"],
  // A model writes formulas as files hold them, in all countries.
  ["de-DE", "=SUM(A1*1,2)", "=SUM(A1*1,2)"],
  ["de-DE", "=WENN(A1>1.000;A1*1,19;0)", "=IF(A1>1000,A1*1.19,0)"],
])("%s: %s means %s", (locale, typed, stored) => {
  setUserCountry(locale);
  expect(toFileFormula(typed)).toBe(stored);
});

test.each([
  ["de-CH", "=ROUND(A1*1.5;2)"],
  ["fr-FR", "=ROUND(A1*1,5;2)"],
  ["es-MX", "=ROUND(A1*1.5,2)"],
])("%s: a formula is shown and typed as %s", (locale, typed) => {
  setUserCountry(locale);
  // Only signs change on the way out, so ROUND keeps its English name in France.
  expect(toLocalFormula("=ROUND(A1*1.5,2)")).toBe(typed);
  expect(fromLocalFormula(typed)).toBe("=ROUND(A1*1.5,2)");
});

// The text is read as typed, then with narrow letters, then with closed brackets. In the last case
// the bracket in quotes isn't counted, so two are added.
test.each([
  ['=ＩＦ（Ｄ５＞１００，Ｄ５＊１．１，"５％"）', '=IF(D5>100,D5*1.1,"５％")'],
  ["=SUM（D5:D47）－売上Ａ!B2", "=SUM(D5:D47)-売上Ａ!B2"],
  ["=２名様", undefined],
  // As on an Armenian keyboard.
  ['=SUM(A1։A5)֊B2&"֊"', '=SUM(A1:A5)-B2&"֊"'],
  // Who has picked the cells with the mouse presses Enter.
  ['=IF(D5="(",SUM(D5:D9', '=IF(D5="(",SUM(D5:D9))'],
])("a formula typed with other signs, as %s, is read", (typed, formula) => {
  setUserCountry("ja-JP");
  expect(fromLocalFormula(typed)).toBe(formula);
});

// The number is 15 March 2026, and .75 of a day is 18:00. In Hungary "hh" is the month and "óó"
// the hour, but "h:mm AM/PM" counts as a file's format, because quoted text and AM/PM are left out
// when its letters are checked.
test.each([
  ["nl-BE", "dd/mm/jjjj uu:mm", "15/03/2026 18:00"],
  ["it-IT", "gg/mm/aaaa h:mm AM/PM", "15/03/2026 6:00 PM"],
  ["ru-KZ", "ДД.ММ.ГГГГ чч:мм", "15.03.2026 18:00"],
  ["hu-HU", "éééé.hh.nn. óó:pp", "2026.03.15. 18:00"],
  ["hu-HU", 'éééé. hhhh "hó" hh', "2026. március hó 03"],
  ["hu-HU", 'h:mm AM/PM "óra"', "6:00 du. óra"],
  ["tr-TR", "gg.aa.yyyy ss:dd", "15.03.2026 18:00"],
  ["is-IS", "#.##0,00 kr.", "46.096,75 kr."],
])("in %s, people type the format %s", (locale, typed, shown) => {
  setUserCountry(locale);
  expect(formatAsTyped(typed, 46_096.75)).toBe(shown);
});
