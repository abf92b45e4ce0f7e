/*
 * Compares two schemas and sorts the objects of each kind into adds, deletes and alters. Both
 * sides are normalized first, so that order alone never shows up as a change. Tables come next and
 * then views, because their results decide what else must be recreated: a view that loses a
 * source, then the indexes, foreign keys, sequences and triggers attached to a relation that is
 * built anew. The test for dropped tables and columns is exported, since the choice of index
 * changes needs it too.
 */
import type {
  Enum,
  Extension,
  ForeignKeyConstraint,
  Index,
  MaterializedView,
  NamedSchema,
  PostgresSchema,
  Procedure,
  SchemaObjectName,
  Sequence,
  SqlFunction,
  Table,
  Trigger,
  View,
  ViewFields,
} from "../model.ts";
import { identifiersOf, objectIdentifier, qualifiedName } from "../names.ts";
import { diffIndexes } from "./index-diff.ts";
import {
  canonicallyEqual,
  diffByIdentifier,
  type ObjectListDiff,
  type Pair,
  withoutUnchanged,
} from "./list-diff.ts";
import { normalizeSchema } from "./normalize.ts";
import { diffTables, type TableDiff } from "./table-diff.ts";

/**
 * The two schemas are kept in normalized form next to the diffs, because later steps look up
 * objects that have no entry of their own, such as the desired indexes of a dropped relation.
 * Altered tables carry a TableDiff of their parts.
 */
export interface SchemaDiff extends Pair<PostgresSchema> {
  namedSchemaDiffs: ObjectListDiff<NamedSchema>;
  extensionDiffs: ObjectListDiff<Extension>;
  enumDiffs: ObjectListDiff<Enum>;
  tableDiffs: ObjectListDiff<Table, TableDiff>;
  indexDiffs: ObjectListDiff<Index>;
  foreignKeyConstraintDiffs: ObjectListDiff<ForeignKeyConstraint>;
  sequenceDiffs: ObjectListDiff<Sequence>;
  functionDiffs: ObjectListDiff<SqlFunction>;
  procedureDiffs: ObjectListDiff<Procedure>;
  triggerDiffs: ObjectListDiff<Trigger>;
  viewDiffs: ObjectListDiff<View>;
  materializedViewDiffs: ObjectListDiff<MaterializedView>;
}

/** Decides for every object whether it is added, deleted, altered in place or recreated. */
export function buildSchemaDiff(current: PostgresSchema, desired: PostgresSchema): SchemaDiff {
  const old = normalizeSchema(current);
  const next = normalizeSchema(desired);

  const tableDiffs = diffTables(old.tables, next.tables);
  const isDropped = droppedWithTables(tableDiffs);
  // A view cannot outlive a column it reads, so it is recreated even if its own definition is
  // unchanged.
  const losesSource = (view: Pair<ViewFields>) =>
    view.old.tableDependencies.some(({ name, columns }) => isDropped(name, columns));
  const viewDiffs = withoutUnchanged(diffByIdentifier(old.views, next.views, losesSource));

  // What is attached to a recreated relation goes with it, and has to be created again.
  const addedRelations = identifiersOf([...tableDiffs.adds, ...viewDiffs.adds]);
  // The set holds new relations and recreated ones alike. For an object that exists on both sides,
  // a match means that the relation beneath it is built anew.
  const isAdded = (relation: SchemaObjectName) => addedRelations.has(qualifiedName(relation));

  // A foreign key is recreated if the table at either end is. A sequence is recreated only if its
  // owner is the same on both sides and the owner's table is built anew, since an owned sequence
  // is dropped together with its table.
  return {
    old,
    next,
    tableDiffs,
    viewDiffs,
    namedSchemaDiffs: diffByIdentifier(old.namedSchemas, next.namedSchemas),
    extensionDiffs: diffByIdentifier(old.extensions, next.extensions),
    enumDiffs: diffByIdentifier(old.enums, next.enums, (pair) => !onlyGainsLabels(pair)),
    indexDiffs: diffIndexes(old.indexes, next.indexes, addedRelations),
    foreignKeyConstraintDiffs: diffByIdentifier(
      old.foreignKeyConstraints,
      next.foreignKeyConstraints,
      (pair) =>
        isAdded(pair.next.owningTable) ||
        isAdded(pair.next.foreignTable) ||
        !isForeignKeyAlterable(pair),
    ),
    sequenceDiffs: diffByIdentifier(
      old.sequences,
      next.sequences,
      ({ old: { owner: oldOwner }, next: { owner } }) =>
        owner !== null && canonicallyEqual(owner, oldOwner) && isAdded(owner.tableName),
    ),
    functionDiffs: withoutUnchanged(diffByIdentifier(old.functions, next.functions)),
    procedureDiffs: withoutUnchanged(diffByIdentifier(old.procedures, next.procedures)),
    triggerDiffs: withoutUnchanged(
      diffByIdentifier(
        old.triggers,
        next.triggers,
        (pair) => isAdded(pair.next.owningTable) || changesConstraintTrigger(pair),
      ),
    ),
    materializedViewDiffs: withoutUnchanged(
      diffByIdentifier(old.materializedViews, next.materializedViews, losesSource),
    ),
  };
}

/** Returns a test for whether a table, or one of the given columns of it, is dropped. */
export function droppedWithTables({ deletes, alters }: SchemaDiff["tableDiffs"]) {
  const tables = identifiersOf(deletes);
  // Keyed by objectIdentifier but looked up by qualifiedName below, so both must give the same
  // text for a table.
  const columnsByTable = new Map(
    alters.map(({ next, columnsDiff }) => [
      objectIdentifier(next),
      identifiersOf(columnsDiff.deletes),
    ]),
  );
  return (table: SchemaObjectName, columns: string[] = []): boolean => {
    const name = qualifiedName(table);
    // Without columns only a dropped table counts. If an altered table loses column a, then ["a",
    // "b"] gives true and ["b"] gives false; a table that is not altered has no entry and gives
    // false.
    return tables.has(name) || columns.some((column) => columnsByTable.get(name)?.has(column));
  };
}

/**
 * Postgres prints the suffix for a constraint that is not validated, so "FOREIGN KEY (a)
 * REFERENCES t(id) NOT VALID" becomes "FOREIGN KEY (a) REFERENCES t(id)". Only a suffix at the
 * very end is removed.
 */
export function withoutNotValid(constraintDef: string): string {
  return constraintDef.replace(/\s+NOT VALID$/i, "");
}

function onlyGainsLabels({ old, next }: Pair<Enum>): boolean {
  // With old labels [a, b], the new list [a, x, b] keeps [a, b] and passes. Both [b, a] and [a]
  // fail, so reordering or removing a label recreates the enum.
  const kept = next.labels.filter((label) => old.labels.includes(label));
  return canonicallyEqual(kept, old.labels);
}

/** Only the step from invalid to valid is made in place. */
function isForeignKeyAlterable({ old, next }: Pair<ForeignKeyConstraint>): boolean {
  // The old side is changed to what validation could make of it. From invalid to valid both sides
  // become true and match; from valid to invalid the old side stays true against false, so the key
  // is recreated.
  return canonicallyEqual(
    {
      ...old,
      constraintDef: withoutNotValid(old.constraintDef),
      isValid: old.isValid || next.isValid,
    },
    { ...next, constraintDef: withoutNotValid(next.constraintDef) },
  );
}

/** CREATE OR REPLACE does not take constraint triggers. */
function changesConstraintTrigger({ old, next }: Pair<Trigger>): boolean {
  // Either side counts, so turning a plain trigger into a constraint trigger, or back, recreates
  // it as well. An unchanged constraint trigger is left alone.
  return (old.isConstraint || next.isConstraint) && !canonicallyEqual(old, next);
}
