/*
 * Picks out the statements that can lose data, and says why. The statement's text, freed of quoted
 * parts, is tried first; only when no pattern matches does the class from the schema diff decide.
 */
import type { DestructiveStatement, MigrationWarningReason } from "#bridge/contracts/migration.ts";
import type { ClassifiedMigrationStatement } from "../schema-diff/statement.ts";

/** The first that matches gives the reason. */
const patterns: [MigrationWarningReason, RegExp][] = [
  ["drop_table", /\bDROP\s+TABLE\b/i],
  ["drop_schema", /\bDROP\s+SCHEMA\b/i],
  ["truncate", /\bTRUNCATE\b/i],
  ["drop_column", /\bALTER\s+TABLE\b.*\bDROP\s+COLUMN\b/is],
  ["alter_column_type", /\bALTER\s+TABLE\b.*\bALTER\s+COLUMN\b.*\bTYPE\b/is],
];

/** A column may be named "type", and a default value may hold any word. */
const quoted = /"(?:[^"]|"")*"|'(?:[^']|'')*'/g;

const indexCreation = /^\s*CREATE\s+(UNIQUE\s+)?INDEX\b/i;

export function findDestructiveStatements(
  statements: ClassifiedMigrationStatement[],
): DestructiveStatement[] {
  return statements.flatMap(({ sql, type }, index) => {
    // `ALTER COLUMN "type" SET NOT NULL` becomes `ALTER COLUMN "" SET NOT NULL`, which no longer
    // looks like a change of type.
    const words = sql.replaceAll(quoted, '""');
    const isHazard = type === "destructive" && !indexCreation.test(sql);
    const reason =
      patterns.find(([, pattern]) => pattern.test(words))?.[0] ?? (isHazard && "schema_hazard");
    // The index is the position among all statements, not among the hits.
    return reason ? [{ index, reason }] : [];
  });
}
