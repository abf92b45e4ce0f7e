/*
 * Builds the statements for sequences around one shared rendering of their options, which serves
 * CREATE, ALTER and the comparison of two versions. The owning column is kept out of that
 * rendering and set by a statement of its own, which has to run once the column exists. Creating
 * or dropping a sequence without an owner is flagged as a hazard.
 */
import { canonicallyEqual, type Pair } from "../diff/list-diff.ts";
import type { Sequence, SequenceOptions } from "../model.ts";
import { qualifiedName, quoteIdentifier } from "../names.ts";
import { inOrder, type MigrationStatement, statement } from "./statement.ts";

/** Without its owner: the table may not exist yet, and its default needs the sequence. */
export function createSequence(sequence: Sequence): MigrationStatement {
  return statement(
    `CREATE ${definition(sequence)}`,
    !sequence.owner && "HAS_UNTRACKABLE_DEPENDENCIES",
  );
}

export function setSequenceOwner({ name, owner }: Sequence): MigrationStatement {
  // NONE releases the sequence from its column, so that dropping the column no longer drops the
  // sequence.
  const column = owner
    ? `${qualifiedName(owner.tableName)}.${quoteIdentifier(owner.columnName)}`
    : "NONE";
  return statement(`ALTER SEQUENCE ${qualifiedName(name)} OWNED BY ${column}`);
}

export function dropSequence({ name, owner }: Sequence): MigrationStatement {
  return statement(
    `DROP SEQUENCE ${qualifiedName(name)}`,
    "DELETES_DATA",
    !owner && "HAS_UNTRACKABLE_DEPENDENCIES",
  );
}

export function alterSequence({ old, next }: Pair<Sequence>): MigrationStatement[] {
  // Comparing the rendered text notices a change in any option, and ALTER then repeats them all.
  // START WITH in an ALTER sets only where a later RESTART begins; the current value stays.
  return inOrder(
    definition(old) !== definition(next) && statement(`ALTER ${definition(next)}`),
    !canonicallyEqual(old.owner, next.owner) && setSequenceOwner(next),
  );
}

export function cycleKeyword({ cycle }: SequenceOptions): string {
  return cycle ? "CYCLE" : "NO CYCLE";
}

function definition(sequence: Sequence): string {
  return [
    `SEQUENCE ${qualifiedName(sequence.name)}`,
    `AS ${sequence.type}`,
    `INCREMENT BY ${sequence.increment}`,
    `MINVALUE ${sequence.minValue} MAXVALUE ${sequence.maxValue}`,
    `START WITH ${sequence.startValue} CACHE ${sequence.cacheSize} ${cycleKeyword(sequence)}`,
  ].join("\n\t");
}
