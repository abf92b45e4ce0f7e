import { splitSqlStatements, type SqlToken, tokenizeSql } from "./scanner.ts";

/** Why a statement is flagged, or null when it is not, and the command that decided it. */
export interface StatementFinding<Reason extends string> {
  reason: Reason | "unparseable_or_incomplete" | null;
  command: string | null;
}

/** Text that cannot be scanned to its end is always flagged. */
export function classifyStatements<Reason extends string>(
  text: string,
  classify: (tokens: SqlToken[]) => StatementFinding<Reason>,
): (StatementFinding<Reason> & { sql: string })[] {
  return splitSqlStatements(text).map(({ sql, incomplete }) => ({
    sql: sql.trim(),
    ...(incomplete
      ? { reason: "unparseable_or_incomplete", command: null }
      : classify(tokenizeSql(sql))),
  }));
}
