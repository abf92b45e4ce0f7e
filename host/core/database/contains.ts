import { sql, type SQL, type SQLWrapper } from "drizzle-orm";
import { anyCase } from "#bridge/shared/any-case.ts";

/** The text in upper or lower case, with or without accents. */
export function contains(column: SQLWrapper, text: string): SQL {
  const wanted = anyCase(text.trim());
  const pattern = `%${wanted.replace(/[\\%_]/g, "\\$&")}%`;
  // LIKE knows the two cases of English letters only. The slow function is asked where there are others.
  const hasOthers = sql`octet_length(${column}) > length(${column})`;
  return sql`(${column} LIKE ${pattern} ESCAPE '\\' OR (${hasOthers} AND any_case(${column}, ${wanted})))`;
}

/** The same of a stored message, without what a prompt holds for the model alone (`splitPrompt`). */
export function messageContains(content: SQLWrapper, text: string): SQL {
  const additions = sql`instr(${content}, ${"\n\n<system-reminder>\n"})`;
  const written = sql`substr(${content}, 1, ${additions} - 1)`;
  return sql`(${contains(content, text)} AND (${additions} = 0 OR ${contains(written, text)}))`;
}

/** What `contains` calls. */
export const anyCaseFunction = (text: unknown, wanted: string): number =>
  Number(typeof text === "string" && anyCase(text).includes(wanted));
