/*
 * Plans the SQL that creates, drops, alters and renames indexes, together with the constraints
 * they back and their attachment to the index of a partitioned table. An index is built first,
 * then made into a constraint, then attached, because the later statements refer to it by name. A
 * replacement can be built under a temporary name and renamed afterwards. One helper decides from
 * the table kind and the planner options whether CONCURRENTLY is used.
 */
import type { Pair } from "../diff/list-diff.ts";
import { NotImplementedMigrationError } from "../errors.ts";
import type { Index } from "../model.ts";
import { objectIdentifier, qualifiedName, quoteIdentifier } from "../names.ts";
import { inOrder, type MigrationStatement, randomSuffix, statement } from "./statement.ts";

export interface PlannerOptions {
  /** For plans that run in one transaction, where CONCURRENTLY is not allowed. */
  noConcurrentIndexOperations?: boolean;
}

const constraintKeywords = { p: "PRIMARY KEY", u: "UNIQUE" };
const longestNameInBytes = 63;

export function createIndex(index: Index, options: PlannerOptions): MigrationStatement[] {
  if (index.isInvalid) throw new NotImplementedMigrationError("can't create an invalid index");
  // Its index alone would be created without complaint, and enforce nothing.
  if (index.isExclusion)
    throw new NotImplementedMigrationError("creating exclusion constraints is not supported");

  // Postgres does not support ADD CONSTRAINT USING INDEX on a partitioned table, so here the
  // constraint creates its own index. ONLY keeps the statement from reaching the partitions.
  if (index.owningRelKind === "p" && index.constraint) {
    const { escapedConstraintName, constraintDef } = index.constraint;
    const table = qualifiedName(index.owningRelName);
    return [
      statement(
        `ALTER TABLE ONLY ${table} ADD CONSTRAINT ${escapedConstraintName} ${constraintDef}`,
      ),
    ];
  }
  // The keyword goes right behind the matched prefix, which `$&` repeats: `CREATE UNIQUE INDEX i
  // ON t` becomes `CREATE UNIQUE INDEX CONCURRENTLY i ON t`.
  const sql = index.getIndexDefStmt.replace(
    /^CREATE (UNIQUE )?INDEX/,
    `$&${concurrently(index, options)}`,
  );
  return inOrder(statement(sql, "INDEX_BUILD"), addConstraint(index), attachToParent(index));
}

export function dropIndex(index: Index, options: PlannerOptions): MigrationStatement[] {
  // The partitions of an index are dropped with it.
  if (index.parentIdx) {
    if (!index.constraint?.isLocal) return [];
    throw new NotImplementedMigrationError(
      "dropping an index partition that backs a local constraint is not supported",
    );
  }
  if (index.constraint) {
    // Postgres refuses DROP INDEX for an index that a constraint depends on. Dropping the
    // constraint removes both.
    const sql = `ALTER TABLE ${qualifiedName(index.owningRelName)} DROP CONSTRAINT ${index.constraint.escapedConstraintName}`;
    return [statement(sql, "ACQUIRES_ACCESS_EXCLUSIVE_LOCK", "INDEX_DROPPED")];
  }
  const sql = `DROP INDEX${concurrently(index, options)} ${objectIdentifier(index)}`;
  return [statement(sql, "INDEX_DROPPED")];
}

export function alterIndex({ old, next }: Pair<Index>): MigrationStatement[] {
  // Covers only an index that gains a constraint or a parent. If it already had one, no statement
  // is made for that part, even if the two sides differ.
  return inOrder(!old.constraint && addConstraint(next), !old.parentIdx && attachToParent(next));
}

/** The name that an index has while its replacement is built. */
export function withTemporaryName(index: Index): Index {
  const suffix = `_${randomSuffix()}`;
  // Splitting by code point keeps the loop from cutting a character in half. The suffix takes 17
  // bytes, which leaves 46 for the stem: 20 for the fixed prefix and up to 26 for the index's own
  // name.
  const stem = Array.from(`pgschemadiff_tmpidx_${index.name}`);
  // The server would cut a longer name, and with it the part that makes it unique.
  while (Buffer.byteLength(stem.join("") + suffix) > longestNameInBytes) stem.pop();
  return { ...index, name: stem.join("") + suffix };
}

export function renameIndex({ old, next }: Pair<Index>): MigrationStatement {
  return statement(`ALTER INDEX ${objectIdentifier(old)} RENAME TO ${quoteIdentifier(next.name)}`);
}

function addConstraint({ name, owningRelName, constraint }: Index): MigrationStatement[] {
  if (!constraint) return [];
  const { escapedConstraintName, type, constraintDef } = constraint;
  // Only the constraint knows when it is checked; its index does not.
  const timing = / DEFERRABLE( INITIALLY DEFERRED)?$/.exec(constraintDef)?.[0] ?? "";
  // A definition `UNIQUE (a) DEFERRABLE INITIALLY DEFERRED` gives `UNIQUE USING INDEX "i"
  // DEFERRABLE INITIALLY DEFERRED`; without such an ending, nothing follows the index name.
  const definition = `${constraintKeywords[type]} USING INDEX ${quoteIdentifier(name)}${timing}`;
  const table = qualifiedName(owningRelName);
  return [statement(`ALTER TABLE ${table} ADD CONSTRAINT ${escapedConstraintName} ${definition}`)];
}

function attachToParent(index: Index): MigrationStatement[] {
  if (!index.parentIdx) return [];
  const parent = qualifiedName(index.parentIdx);
  return [statement(`ALTER INDEX ${parent} ATTACH PARTITION ${objectIdentifier(index)}`)];
}

function concurrently(index: Index, options: PlannerOptions): string {
  // Postgres rejects CONCURRENTLY for an index on a partitioned table. The leading space lets
  // callers place the result directly behind a keyword.
  return index.owningRelKind === "p" || options.noConcurrentIndexOperations ? "" : " CONCURRENTLY";
}
