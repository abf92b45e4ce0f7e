import type { RowEffect } from "#bridge/contracts/migration.ts";
import { quoteLiteral } from "./names.ts";

export interface MigrationStatement {
  sql: string;
  isRisky: boolean;
  /** The statement has to be committed before those that use what it adds. */
  isCommittedFirst?: boolean;
  /** Finds the rows in production that the statement would fail for, or harm. */
  check?: RowCheck;
  /** Finds what the statement does to the rows of production. */
  effect?: EffectQuery;
}

export interface EffectQuery {
  /** Returns one row. */
  sql: string;
  read(row: Record<string, unknown>, isKnown: boolean): RowEffect | undefined;
  /** Finds a row that may get another value than development has given such a one. */
  doubt?: string;
  /** Without it, a failure is of no interest. */
  explainFailure?: (reason: string) => string;
  /** Fails if production has changed since, so that the effect would be another one. To be run first. */
  guard?: string;
}

export interface RowCheck {
  /** Returns one row: their number as `count`, and one of them as `example`. */
  sql: string;
  /** Does the same for rows at which the first one fails. */
  sqlAfterFailure?: string;
  explain(count: number, example: string): string;
}

export interface ClassifiedMigrationStatement {
  sql: string;
  type: "additive" | "destructive";
}

const destructiveText = /^\s*(DROP|REVOKE|ALTER\s+(TABLE|TYPE).*\bDROP\b)/i;

export function safe(sql: string): MigrationStatement {
  return { sql, isRisky: false };
}

/** Rows may be written between the preview and the migration. */
export function refuseRows(table: string, condition: string, message: string): string {
  return `DO ${quoteLiteral(`BEGIN
  LOCK TABLE ${table};
  IF EXISTS (SELECT FROM ${table} WHERE ${condition}) THEN
    RAISE EXCEPTION USING MESSAGE = ${quoteLiteral(message)};
  END IF;
END`)}`;
}

/** Somebody may convert a column between the preview and the migration, which would multiply an amount twice. */
export function requireType(table: string, column: string, type: string): string {
  const message = `${column} of ${table.replace('"public".', "")} was ${type}, and is no longer`;
  return `DO ${quoteLiteral(`BEGIN
  IF NOT EXISTS (SELECT FROM pg_attribute WHERE attrelid = to_regclass(${quoteLiteral(table)})
    AND format('"%s"', replace(attname, '"', '""')) = ${quoteLiteral(column)}
    AND format_type(atttypid, atttypmod) = ${quoteLiteral(type)}) THEN
    RAISE EXCEPTION USING MESSAGE = ${quoteLiteral(message)};
  END IF;
END`)}`;
}

/** A statement that locks a table, changes who may do what, or deletes or converts data. */
export function risky(sql: string, check?: RowCheck, effect?: EffectQuery): MigrationStatement {
  return { sql, isRisky: true, check, effect };
}

export function classifyMigrationStatement({
  sql,
  isRisky,
}: MigrationStatement): ClassifiedMigrationStatement {
  return { sql, type: isRisky || destructiveText.test(sql) ? "destructive" : "additive" };
}
