import { sql, type SQL, type SQLWrapper } from "drizzle-orm";

/** The text as it stands, in upper or lower case. */
export function contains(column: SQLWrapper, text: string): SQL {
  const pattern = `%${text.replace(/[\\%_]/g, "\\$&")}%`;
  return sql`${column} LIKE ${pattern} ESCAPE '\\'`;
}
