import { findCsvDelimiter } from "#bridge/shared/csv.ts";
import { userForms } from "#bridge/shared/office/local-forms.ts";
import "#host/office/documents/user-country.ts";

/** Spreadsheet programs go by the user's country: where it has semicolons, commas make a single column. */
export function describeCommas(text: string): string | undefined {
  if (userForms.fieldSign === "," || findCsvDelimiter(text) !== ",") return undefined;
  const decimals = userForms.decimalSign === "," ? ", and decimals such as 1,5" : "";
  return `The user's Excel shows it as a single column: CSV files of his country have semicolons between the fields${decimals}. Write it so, unless something else reads it.`;
}
