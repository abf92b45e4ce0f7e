import { sql, type SQL, type SQLWrapper } from "drizzle-orm";
import { anyCase } from "#bridge/shared/any-case.ts";

/** The text as it stands, in upper or lower case. */
export function contains(column: SQLWrapper, text: string): SQL {
  const escaped = text.replace(/[\\%_]/g, "\\$&");
  const isLike = (pattern: string) => sql`${column} LIKE ${`%${pattern}%`} ESCAPE '\\'`;
  // LIKE knows the two cases of English letters only. The slow function is asked last.
  const isNearly = isLike(escaped.replaceAll(/[iIıİ]|[^\p{ASCII}]/gu, "_"));
  return sql`(${isNearly} AND (${isLike(escaped)} OR any_case(${column}, ${anyCase(text)})))`;
}

/** What `contains` calls. */
export const anyCaseFunction = (text: unknown, wanted: string): number =>
  Number(typeof text === "string" && anyCase(text).includes(wanted));
