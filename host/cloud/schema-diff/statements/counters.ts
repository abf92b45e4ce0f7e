// Existing columns that gain or lose a counter. A serial column and an identity column give their
// sequences the same name, so the old counter has to be gone before the new one is created.
import type { Pair } from "../diff/list-diff.ts";
import type { SchemaDiff } from "../diff/schema-diff.ts";
import type { Column, SequenceOptions } from "../model.ts";
import { qualifiedName, quoteIdentifier, quoteLiteral } from "../names.ts";
import { addIdentity, dropIdentity } from "./columns.ts";
import { inOrder, type MigrationStatement, statement } from "./statement.ts";

const integerTypes = new Set(["smallint", "integer", "bigint"]);

export function dropIdentities(diff: SchemaDiff): MigrationStatement[] {
  return keptColumns(diff)
    .filter(({ old, next }) => old.identity && !next.identity)
    .map(({ table, old }) => dropIdentity(table, old));
}

/** Comes after the new sequences have their owners. */
export function startCounters(diff: SchemaDiff): MigrationStatement[] {
  const addedByOwner = new Map(
    diff.sequenceDiffs.adds.map((sequence) => [
      sequence.owner && `${qualifiedName(sequence.owner.tableName)}.${sequence.owner.columnName}`,
      sequence,
    ]),
  );
  return keptColumns(diff).flatMap(({ table, old, next }) => {
    const identity = old.identity ? null : next.identity;
    const counter = identity ?? addedByOwner.get(`${table}.${next.name}`);
    if (!counter) return [];
    return inOrder(
      identity !== null && addIdentity(table, next, identity),
      integerTypes.has(next.type) && skipUsedValues(table, next, counter),
    );
  });
}

/** Otherwise the next row would get a number that an existing row has. */
function skipUsedValues(table: string, { name }: Column, counter: SequenceOptions) {
  const [furthest, hasReached] = counter.increment > 0 ? ["max", ">="] : ["min", "<="];
  const last = `${furthest}(${quoteIdentifier(name)})`;
  const sequence = `pg_get_serial_sequence(${quoteLiteral(table)}, ${quoteLiteral(name)})`;
  return statement(
    `SELECT setval(${sequence}, ${last}) FROM ${table} HAVING ${last} ${hasReached} ${counter.startValue}`,
  );
}

function keptColumns({ tableDiffs }: SchemaDiff): (Pair<Column> & { table: string })[] {
  return tableDiffs.alters.flatMap(({ next, columnsDiff }) =>
    columnsDiff.alters.map((pair) => ({ ...pair, table: qualifiedName(next.name) })),
  );
}
