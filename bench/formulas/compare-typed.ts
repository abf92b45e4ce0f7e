import { storedValue } from "#bridge/shared/office/formula/cell-values.ts";
import type { FormulaValue } from "#bridge/shared/office/formula/values.ts";
import { setUserCountry, userForms } from "#bridge/shared/office/local-forms.ts";
import { readTypedColumns } from "#bridge/shared/office/typed-columns.ts";
import { readTypedText } from "#bridge/shared/office/typed-text.ts";
import type { Figure } from "../measure.ts";
import { openInLibreOffice } from "./libre-office.ts";
import { typedTexts } from "./people.ts";

/** With the numbers by which LibreOffice calls their languages. */
const countries = { "de-DE": 1031, "en-GB": 2057, "es-ES": 3082, "fr-FR": 1036, "en-IN": 16_393 };

/** What people type has the value that LibreOffice gives it in their country, or stays a text. */
export async function compareTypedTexts(): Promise<Figure[]> {
  const texts = typedTexts(500);
  const wrong = { typed: 0, passed: 0 };
  for (const [locale, language] of Object.entries(countries)) {
    setUserCountry(locale);
    const theirs = await readInLibreOffice(texts, language);
    for (const [index, text] of texts.entries()) {
      const [[passed] = []] = readTypedColumns([[text]]);
      const ours = { typed: readTypedText(text).value, passed: passed?.value ?? null };
      for (const way of ["typed", "passed"] as const) {
        if (typeof ours[way] !== "number" || isSame(ours[way], theirs[index])) continue;
        // LibreOffice knows fewer short names of months and wants the signs of the country in a date and
        // between thousands. It leaves "12,50 EUR" and "$5" out of a total. A model may write as another country does.
        const isClear =
          way === "passed" ||
          /\p{L}{3} 2026|\d[-./]\d{4}\b|\d[ .]\d{3},\d| EUR$|\p{Sc}/u.test(text);
        if (isClear && typeof theirs[index] === "string") continue;
        // To it, 46,44% is 4644% in a country that parts pairs of digits.
        if (userForms.hasPairs && way === "passed" && /,\d\d%$/.test(text)) continue;
        // Who writes 5,50 € puts the sign in front only as in English, where the comma parts thousands.
        if (way === "passed" && userForms.decimalSign === "," && /^€\d{1,3},\d{3}$/.test(text))
          continue;
        wrong[way]++;
        console.log(`${locale}: ${text} is ${ours[way]} here, and ${theirs[index]} in LibreOffice`);
      }
    }
  }
  return [
    { what: "typed texts in five countries", ours: texts.length, unit: "" },
    { what: "that have another value than in LibreOffice", ours: wrong.typed, unit: "", aim: 1 },
    { what: "that do when a model passes them", ours: wrong.passed, unit: "", aim: 1 },
  ];
}

const isSame = (ours: number, theirs: FormulaValue | undefined) =>
  typeof theirs === "number" && Math.abs(ours - theirs) <= 1e-9 * Math.max(1, Math.abs(ours));

async function readInLibreOffice(texts: string[], language: number): Promise<FormulaValue[]> {
  const csv = texts.map((text) => `"${text.replaceAll('"', '""')}"`).join("\n");
  // UTF-8 with semicolons, from the first row, with dates and amounts of that language.
  const options = `--infilter=Text - txt - csv (StarCalc):59,34,76,1,,${language},false,true`;
  const tree = await openInLibreOffice("typed.csv", csv, [options]);
  const cells = new Map(
    tree.worksheets[0]?.rows.map(({ rowNumber, cells: [cell] }) => [rowNumber, cell]),
  );
  return texts.map((_, index) => storedValue(cells.get(index + 1) ?? {}));
}
