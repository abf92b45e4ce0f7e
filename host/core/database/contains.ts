import { sql, type SQL, type SQLWrapper } from "drizzle-orm";
import { anyCase, anyCasePattern } from "#bridge/shared/any-case.ts";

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

let search = { wanted: "", pattern: /(?:)/ };

/** What `contains` calls. To look for the pattern takes a third of the time that `anyCase` of a text does. */
export function anyCaseFunction(text: unknown, wanted: string): number {
  if (search.wanted !== wanted)
    search = { wanted, pattern: new RegExp(anyCasePattern(wanted), "i") };
  return Number(typeof text === "string" && search.pattern.test(text.normalize()));
}
