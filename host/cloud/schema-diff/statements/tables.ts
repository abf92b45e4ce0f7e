/*
 * Plans the statements that create, attach, alter and drop tables, and brings those for columns,
 * checks, policies and privileges into a working order. Partitions take a separate path: they are
 * created like tables, attached by a later statement, dropped with their parent, and altered only
 * in the nullability of their columns. What a partition cannot have here ends in an error instead
 * of being left out. Statements within a list are meant to run in the order given.
 */
import { canonicallyEqual } from "../diff/list-diff.ts";
import type { SchemaDiff } from "../diff/schema-diff.ts";
import type { TableDiff } from "../diff/table-diff.ts";
import { NotImplementedMigrationError } from "../errors.ts";
import type { Table } from "../model.ts";
import { qualifiedName } from "../names.ts";
import {
  alterPolicy,
  createPolicy,
  dropPolicy,
  grant,
  revoke,
  switchRowSecurity,
} from "./access.ts";
import { addCheck, addCheckInSteps, alterCheck, dropCheck } from "./check-constraints.ts";
import {
  addColumn,
  alterColumn,
  dropColumn,
  renderColumnDefinition,
  setNullability,
} from "./columns.ts";
import { inOrder, type MigrationStatement, statement } from "./statement.ts";

/**
 * Has no entry for `i`, which is refused before the lookup.
 */
const replicaIdentityKeywords = { d: "DEFAULT", f: "FULL", n: "NOTHING" };

/** A partition is created as a table of its own, and attached afterwards. */
export function createTable(table: Table): MigrationStatement[] {
  if (table.parentTable) {
    if (table.partitionKeyDef)
      throw new NotImplementedMigrationError("partitioned partitions are not supported");
    refuseOwnRules(table);
  }
  const name = qualifiedName(table.name);
  const columns = table.columns.map((column) => `\t${renderColumnDefinition(column)}`).join(",\n");
  const partitioning = table.partitionKeyDef && ` PARTITION BY ${table.partitionKeyDef}`;
  // The table has to exist before anything else can name it. Row-level security is compared with a
  // state in which both switches are off, as they are on a new table, so only what is wanted gets
  // a statement.
  return inOrder(
    statement(`CREATE TABLE ${name} (\n${columns}\n)${partitioning}`),
    table.checkConstraints.map((check) => addCheck(name, check)),
    table.replicaIdentity !== "d" && setReplicaIdentity(table),
    table.policies.map((policy) => createPolicy(name, policy)),
    switchRowSecurity(name, { rlsEnabled: false, rlsForced: false }, table),
    table.privileges.map((privilege) => grant(name, privilege)),
  );
}

export function attachPartition({ name, parentTable, forValues }: Table): MigrationStatement[] {
  // A table without a parent yields an empty list, so callers need not tell partitions apart.
  if (!parentTable) return [];
  const parent = qualifiedName(parentTable);
  return [statement(`ALTER TABLE ${parent} ATTACH PARTITION ${qualifiedName(name)} ${forValues}`)];
}

export function dropTable({ name, parentTable }: Table, diff: SchemaDiff): MigrationStatement[] {
  if (!parentTable) return [statement(`DROP TABLE ${qualifiedName(name)}`, "DELETES_DATA")];
  // Dropping the parent drops its partitions, so no statement is needed if the parent is among the
  // deleted tables.
  if (diff.tableDiffs.deletes.some((table) => canonicallyEqual(table.name, parentTable))) return [];
  throw new NotImplementedMigrationError(
    "deleting partitions without dropping parent table is not supported",
  );
}

export function alterTable(table: TableDiff, diff: SchemaDiff): MigrationStatement[] {
  // The new side decides which path is taken; the old side's parent is not looked at here.
  if (table.next.parentTable) return alterPartition(table, diff);
  const { old, next, columnsDiff, checkConstraintDiff, policiesDiff, privilegesDiff } = table;
  const name = qualifiedName(next.name);
  // Row-level security goes off first and on last, so that it never applies without its policies.
  const keptSecurity = {
    rlsEnabled: old.rlsEnabled && next.rlsEnabled,
    rlsForced: old.rlsForced && next.rlsForced,
  };
  // Checks and policies go before the columns they may mention, and new columns come before the
  // checks and policies that may use them. Deleting before adding also frees a name for its
  // successor. If security is on before and off after, the kept state is off: the first switch
  // turns it off and the last has nothing to do. In the opposite case only the last one acts.
  return inOrder(
    switchRowSecurity(name, old, keptSecurity),
    checkConstraintDiff.deletes.map((check) => dropCheck(name, check)),
    policiesDiff.deletes.map((policy) => dropPolicy(name, policy)),
    columnsDiff.deletes.map((column) => dropColumn(name, column)),
    columnsDiff.adds.map((column) => addColumn(name, column)),
    columnsDiff.alters.flatMap((pair) => alterColumn(name, pair)),
    checkConstraintDiff.adds.flatMap((check) => addCheckInSteps(name, check)),
    checkConstraintDiff.alters.flatMap((pair) => alterCheck(name, pair)),
    policiesDiff.adds.map((policy) => createPolicy(name, policy)),
    policiesDiff.alters.flatMap((pair) => alterPolicy(name, pair)),
    privilegesDiff.deletes.map((privilege) => revoke(name, privilege)),
    privilegesDiff.adds.map((privilege) => grant(name, privilege)),
    old.replicaIdentity !== next.replicaIdentity && setReplicaIdentity(next),
    switchRowSecurity(name, keptSecurity, next),
  );
}

/** A partition follows its parent's columns; only their nullability can be its own. */
function alterPartition({ old, next, columnsDiff }: TableDiff, diff: SchemaDiff) {
  if (old.forValues !== next.forValues)
    throw new NotImplementedMigrationError("altering partition FOR VALUES is not supported");
  // Both sides are checked, so a partition that has a policy now is refused even if the new schema
  // removes it.
  refuseOwnRules(old);
  refuseOwnRules(next);

  const parent = diff.tableDiffs.alters.find((table) =>
    canonicallyEqual(table.next.name, next.parentTable),
  );
  // A parent that is not being altered passes nothing on, so each nullability change of the
  // partition is then its own.
  const inherited = parent ? changedNullability(parent.columnsDiff) : [];
  // If parent and partition both make column a NOT NULL and only the partition does so for b, just
  // b gets a statement; the parent's statement already reaches a in its partitions. The value is
  // compared too, so an opposite change is kept.
  return changedNullability(columnsDiff)
    .filter(
      ({ name, isNullable }) =>
        !inherited.some((column) => column.name === name && column.isNullable === isNullable),
    )
    .map((column) => setNullability(qualifiedName(next.name), column));
}

function changedNullability({ alters }: TableDiff["columnsDiff"]) {
  return alters
    .filter(({ old, next }) => old.isNullable !== next.isNullable)
    .map(({ next }) => next);
}

function refuseOwnRules({ checkConstraints, policies, privileges }: Table): void {
  // The keys become the wording of the error, which is why one of them contains a space.
  const rules = { "check constraints": checkConstraints, policies, privileges };
  for (const [kind, list] of Object.entries(rules)) {
    if (list.length > 0)
      throw new NotImplementedMigrationError(`${kind} on partitions are not supported`);
  }
}

function setReplicaIdentity({ name, replicaIdentity }: Table): MigrationStatement {
  // This also narrows the type, so that each remaining value has a keyword in the lookup.
  if (replicaIdentity === "i")
    throw new NotImplementedMigrationError("index replica identity is not supported");
  return statement(
    `ALTER TABLE ${qualifiedName(name)} REPLICA IDENTITY ${replicaIdentityKeywords[replicaIdentity]}`,
    "CORRECTNESS",
  );
}
