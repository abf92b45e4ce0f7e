/*
 * Renders adding, validating and dropping check constraints. Each path first refuses a check that
 * depends on functions, and addCheckInSteps combines the other two builders to add a constraint
 * before validating it.
 */
import type { Pair } from "../diff/list-diff.ts";
import { NotImplementedMigrationError } from "../errors.ts";
import type { CheckConstraint } from "../model.ts";
import { quoteIdentifier } from "../names.ts";
import { inOrder, type MigrationStatement, statement } from "./statement.ts";

export function addCheck(table: string, check: CheckConstraint): MigrationStatement {
  refuseFunctionCalls(check);
  const flags = `${check.isInheritable ? "" : " NO INHERIT"}${check.isValid ? "" : " NOT VALID"}`;
  // With NOT VALID, existing rows are not scanned, so the lock hazard is attached only to a check
  // that is validated at once.
  return statement(
    `ALTER TABLE ${table} ADD CONSTRAINT ${quoteIdentifier(check.name)} CHECK(${check.expression})${flags}`,
    check.isValid && "ACQUIRES_ACCESS_EXCLUSIVE_LOCK",
  );
}

/** For a table that has rows: validating them in a second step takes a weaker lock. */
export function addCheckInSteps(table: string, check: CheckConstraint): MigrationStatement[] {
  // Pairing this copy with the wanted check makes alterCheck add the VALIDATE step. A check that
  // is itself meant to stay unvalidated gets the ADD statement alone.
  const unvalidated = { ...check, isValid: false };
  return [addCheck(table, unvalidated), ...alterCheck(table, { old: unvalidated, next: check })];
}

export function dropCheck(table: string, check: CheckConstraint): MigrationStatement {
  refuseFunctionCalls(check);
  return statement(`ALTER TABLE ${table} DROP CONSTRAINT ${quoteIdentifier(check.name)}`);
}

export function alterCheck(
  table: string,
  { old, next }: Pair<CheckConstraint>,
): MigrationStatement[] {
  refuseFunctionCalls(old);
  refuseFunctionCalls(next);
  // Validation is the only change rendered here, and only from not valid to valid.
  return inOrder(
    !old.isValid &&
      next.isValid &&
      statement(`ALTER TABLE ${table} VALIDATE CONSTRAINT ${quoteIdentifier(next.name)}`),
  );
}

/** Functions are created after the tables, too late for a constraint that calls one. */
function refuseFunctionCalls({ dependsOnFunctions }: CheckConstraint): void {
  if (dependsOnFunctions.length === 0) return;
  throw new NotImplementedMigrationError(
    "check constraints that depend on user-defined functions are not supported",
  );
}
