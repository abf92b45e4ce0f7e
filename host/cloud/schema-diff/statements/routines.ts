/*
 * Builds the statements that create, replace and drop functions, procedures and triggers, for the
 * most part from definition texts that the model already holds. A function in a language other
 * than sql carries a hazard, since Postgres does not record what such a body refers to; procedures
 * carry it whatever their language.
 */
import type { Pair } from "../diff/list-diff.ts";
import { NotImplementedMigrationError } from "../errors.ts";
import type { Procedure, SqlFunction, Trigger } from "../model.ts";
import { qualifiedName } from "../names.ts";
import { type MigrationStatement, statement } from "./statement.ts";

/** The server prints a definition as CREATE OR REPLACE, so this also replaces one. */
export function createFunction({ functionDef, language }: SqlFunction): MigrationStatement {
  return statement(functionDef.trimEnd(), language !== "sql" && "HAS_UNTRACKABLE_DEPENDENCIES");
}

export function dropFunction({ name, language }: SqlFunction): MigrationStatement {
  return statement(
    `DROP FUNCTION ${qualifiedName(name)}`,
    language !== "sql" && "HAS_UNTRACKABLE_DEPENDENCIES",
  );
}

export function refuseReturnTypeChange({ old, next }: Pair<SqlFunction>): void {
  // CREATE OR REPLACE FUNCTION cannot change a return type, so planning stops here instead of the
  // migration failing on the server.
  if (old.returnType === next.returnType) return;
  throw new NotImplementedMigrationError(
    `changing return type of function ${qualifiedName(next.name)} is not supported`,
  );
}

export function createProcedure({ def }: Procedure): MigrationStatement {
  return statement(def.trimEnd(), "HAS_UNTRACKABLE_DEPENDENCIES");
}

export function dropProcedure({ name }: Procedure): MigrationStatement {
  return statement(`DROP PROCEDURE ${qualifiedName(name)}`, "HAS_UNTRACKABLE_DEPENDENCIES");
}

export function createTrigger({ getTriggerDefStmt }: Trigger): MigrationStatement {
  return statement(getTriggerDefStmt);
}

export function replaceTrigger({ next }: Pair<Trigger>): MigrationStatement {
  // The pattern is anchored, so only the leading keyword changes: `CREATE TRIGGER t` becomes
  // `CREATE OR REPLACE TRIGGER t`.
  return statement(next.getTriggerDefStmt.replace(/^CREATE /, "CREATE OR REPLACE "));
}

export function dropTrigger({ escapedName, owningTable }: Trigger): MigrationStatement {
  // Trigger names are unique only within their table, so the statement has to name both.
  return statement(`DROP TRIGGER ${escapedName} ON ${qualifiedName(owningTable)}`);
}
