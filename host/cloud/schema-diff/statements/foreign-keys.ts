/*
 * Builds the ALTER TABLE statements that add, validate or drop a foreign key, all through one
 * private helper that puts the action before the constraint name. A new key starts as NOT VALID,
 * and a VALIDATE statement follows only if the key is meant to be valid.
 */
import type { Pair } from "../diff/list-diff.ts";
import { withoutNotValid } from "../diff/schema-diff.ts";
import type { ForeignKeyConstraint } from "../model.ts";
import { qualifiedName } from "../names.ts";
import { inOrder, type MigrationStatement, statement } from "./statement.ts";

/** Existing rows are validated in a second step, which takes a weaker lock. */
export function addForeignKey(key: ForeignKeyConstraint): MigrationStatement[] {
  return inOrder(
    constraintStatement("ADD", key, ` ${withoutNotValid(key.constraintDef)} NOT VALID`),
    key.isValid && constraintStatement("VALIDATE", key),
  );
}

export function dropForeignKey(key: ForeignKeyConstraint): MigrationStatement {
  return constraintStatement("DROP", key);
}

export function alterForeignKey({ old, next }: Pair<ForeignKeyConstraint>): MigrationStatement[] {
  // Only the step from not validated to validated yields SQL. For other differences between the
  // two keys the list stays empty.
  return inOrder(!old.isValid && next.isValid && constraintStatement("VALIDATE", next));
}

function constraintStatement(action: string, key: ForeignKeyConstraint, definition = "") {
  const table = qualifiedName(key.owningTable);
  return statement(`ALTER TABLE ${table} ${action} CONSTRAINT ${key.escapedName}${definition}`);
}
