// What the user's country prints on. A new file that names no paper asks the printer for US Letter.
import { userForms } from "#bridge/shared/office/local-forms.ts";
import "./user-country.ts";

/** Those with US Letter, by the common locale data. */
const letterCountries = new Set("BZ CA CL CO CR GT MX NI PA PH PR SV US VE".split(" "));
const country = new Intl.Locale(userForms.locale).maximize().region ?? "US";

/** In twentieths of a point, and as workbooks number it. */
export const paper = letterCountries.has(country)
  ? { width: 12_240, height: 15_840, sheetCode: 1 }
  : { width: 11_906, height: 16_838, sheetCode: 9 };

export const pageSize = {
  width: paper.width,
  height: paper.height,
  orientation: "portrait",
} as const;
