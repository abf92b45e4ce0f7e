/*
 * Compares the tables of two schemas and, for those that can be altered in place, also their
 * columns, check constraints, policies and privileges. Changes the planner does not support throw
 * while the pairs are being examined, so no diff is returned at all. A table that starts or stops
 * being partitioned, or moves to another parent, is recreated instead of altered.
 */
import { NotImplementedMigrationError } from "../errors.ts";
import type { CheckConstraint, Column, Policy, Table, TablePrivilege } from "../model.ts";
import { canonicallyEqual, diffByIdentifier, type ObjectListDiff, type Pair } from "./list-diff.ts";

export interface TableDiff extends Pair<Table> {
  columnsDiff: ObjectListDiff<Column>;
  checkConstraintDiff: ObjectListDiff<CheckConstraint>;
  policiesDiff: ObjectListDiff<Policy>;
  privilegesDiff: ObjectListDiff<TablePrivilege>;
}

export function diffTables(old: Table[], next: Table[]): ObjectListDiff<Table, TableDiff> {
  const diff = diffByIdentifier(old, next, (pair) => {
    // Runs before the test for recreation, so an unsupported change throws even where the table
    // would be recreated anyway.
    refuseUnsupportedChanges(pair);
    return (
      isPartitioned(pair.old) !== isPartitioned(pair.next) ||
      !canonicallyEqual(pair.old.parentTable, pair.next.parentTable)
    );
  });
  return { ...diff, alters: diff.alters.map(diffTable) };
}

function isPartitioned(table: Table): boolean {
  // The catalog query yields an empty text, not null, for a table without a partition key.
  return table.partitionKeyDef !== "";
}

function refuseUnsupportedChanges({ old, next }: Pair<Table>): void {
  if (isPartitioned(old) && isPartitioned(next) && old.partitionKeyDef !== next.partitionKeyDef)
    throw new NotImplementedMigrationError("changing partition key def is not supported");
  // Looks only at columns present on both sides, so adding or dropping a generated column passes.
  // A plain column has an empty expression, so making it generated, or the reverse, is refused.
  const changesGeneration = diffByIdentifier(old.columns, next.columns).alters.some(
    (column) => column.old.generationExpression !== column.next.generationExpression,
  );
  if (changesGeneration)
    throw new NotImplementedMigrationError("changing stored generated columns is not supported");
}

function diffTable({ old, next }: Pair<Table>): TableDiff {
  return {
    old,
    next,
    columnsDiff: diffByIdentifier(old.columns, next.columns),
    checkConstraintDiff: diffByIdentifier(
      old.checkConstraints,
      next.checkConstraints,
      mustRecreateCheck,
    ),
    policiesDiff: diffByIdentifier(old.policies, next.policies, (pair) => !isPolicyAlterable(pair)),
    privilegesDiff: diffByIdentifier(
      old.privileges,
      next.privileges,
      (pair) => pair.old.isGrantable !== pair.next.isGrantable,
    ),
  };
}

function mustRecreateCheck({ old, next }: Pair<CheckConstraint>): boolean {
  // Going from invalid to valid is left to an alter, while the way back needs a new constraint.
  return (
    old.expression !== next.expression ||
    old.isInheritable !== next.isInheritable ||
    (old.isValid && !next.isValid)
  );
}

/** ALTER POLICY replaces the roles and the expressions, but cannot remove an expression. */
function isPolicyAlterable({ old, next }: Pair<Policy>): boolean {
  // Builds the closest policy that an alter can reach. If the old USING expression is "a" and the
  // new one is empty, "a" stays and the comparison fails, so the policy is recreated. Whatever is
  // copied from the old side, such as cmd and isPermissive, must already match.
  const altered: Policy = {
    ...old,
    appliesTo: next.appliesTo,
    usingExpression: next.usingExpression || old.usingExpression,
    checkExpression: next.checkExpression || old.checkExpression,
  };
  return canonicallyEqual(altered, next);
}
