import { sql, type SQL, type SQLWrapper } from "drizzle-orm";
import { anyCase } from "#bridge/shared/any-case.ts";

/** The text as it stands, in upper or lower case. */
export function contains(column: SQLWrapper, text: string): SQL {
  // LIKE knows the two cases of English letters only: another one first counts as any character.
  const other = /[iIıİ]|[^\p{ASCII}]/gu;
  const pattern = `%${text.replace(/[\\%_]/g, "\\$&").replaceAll(other, "_")}%`;
  const isLike = sql`${column} LIKE ${pattern} ESCAPE '\\'`;
  return text.search(other) < 0
    ? isLike
    : sql`(${isLike} AND any_case(${column}, ${anyCase(text)}))`;
}

/** What `contains` calls. */
export const anyCaseFunction = (text: unknown, wanted: string): number =>
  Number(typeof text === "string" && anyCase(text).includes(wanted));
