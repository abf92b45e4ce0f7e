/*
 * Turns a schema diff into one ordered list of migration statements. The planner first runs the
 * refusals, whose results it ignores, so they can stop a plan only by throwing. It then narrows
 * the diff to what needs a statement of its own and passes the lists to `inOrder` in the order in
 * which they have to run. Within a kind, functions and views are sorted by what they depend on, in
 * one direction for creating and in the other for dropping.
 */
import { sortByDependencies } from "./dependency-order.ts";
import { droppedWithTables, type SchemaDiff } from "./diff/schema-diff.ts";
import { selectIndexChanges } from "./index-changes.ts";
import type { Enum, MaterializedView, SqlFunction, View } from "./model.ts";
import { identifiersOf, inLocaleOrder, objectIdentifier, qualifiedName } from "./names.ts";
import * as counters from "./statements/counters.ts";
import * as enums from "./statements/enums.ts";
import * as foreignKeys from "./statements/foreign-keys.ts";
import * as indexes from "./statements/indexes.ts";
import * as routines from "./statements/routines.ts";
import * as schemas from "./statements/schemas.ts";
import * as sequences from "./statements/sequences.ts";
import { inOrder, type MigrationStatement } from "./statements/statement.ts";
import * as tables from "./statements/tables.ts";
import * as views from "./statements/views.ts";

/**
 * Returns the statements in a fixed order of kinds: what tables need, the removal of what depends
 * on tables, the tables, what depends on them, and last what only the old schema needed.
 */
export function planMigrationStatements(
  diff: SchemaDiff,
  options: indexes.PlannerOptions,
): MigrationStatement[] {
  const { namedSchemaDiffs, extensionDiffs, enumDiffs, tableDiffs, sequenceDiffs } = diff;
  const { functionDiffs, procedureDiffs, triggerDiffs, viewDiffs, materializedViewDiffs } = diff;
  const { foreignKeyConstraintDiffs: foreignKeyDiffs } = diff;

  const addedEnums = identifiersOf(enumDiffs.adds);
  // An enum that is both deleted and added under one identifier is recreated. With deletes a and b
  // and adds b and c, only b is: it is dropped and created before the tables, while a is dropped
  // near the end, when nothing of the old schema needs it any more.
  const recreatedEnums = identifiersOf(
    enumDiffs.deletes.filter((type) => addedEnums.has(objectIdentifier(type))),
  );
  const isRecreated = (type: Enum) => recreatedEnums.has(objectIdentifier(type));
  // The old type is dropped before any table changes, so the tables of the old schema are the ones
  // that could still use it.
  for (const type of enumDiffs.deletes.filter(isRecreated))
    enums.refuseRecreatingUsedEnum(type, diff.old.tables);
  // An altered function is written again without a drop, and PostgreSQL cannot replace a function
  // with one of another return type.
  for (const pair of functionDiffs.alters) routines.refuseReturnTypeChange(pair);
  // Altered materialized views are dropped and created again, which PostgreSQL refuses while
  // another object depends on them.
  for (const { next } of materializedViewDiffs.alters)
    views.refuseRecreatingReadView(next, diff.next);

  // A replaced index is renamed first and dropped only after the builds, so the new one can take
  // its name while the old one still exists.
  const indexChanges = selectIndexChanges(diff);
  // Partitions come after tables without a parent, and the stable sort keeps the locale order
  // within both groups: orders_1 (of orders), orders, users becomes orders, users, orders_1.
  const addedTables = inLocaleOrder(tableDiffs.adds).toSorted(
    (a, b) => Number(a.parentTable !== null) - Number(b.parentTable !== null),
  );
  // Triggers go with their view, and sequences with the column that owns them.
  const droppedViews = identifiersOf(viewDiffs.deletes);
  // Views are dropped before triggers, so dropping a trigger of such a view would fail: its
  // relation is gone by then.
  const droppedTriggers = triggerDiffs.deletes.filter(
    ({ owningTable }) => !droppedViews.has(qualifiedName(owningTable)),
  );
  const isDropped = droppedWithTables(tableDiffs);
  // A sequence needs its own drop if it has no owner or its owner stays. The others have vanished
  // by then, since tables and columns are dropped earlier.
  const droppedSequences = sequenceDiffs.deletes.filter(
    ({ owner }) => !owner || !isDropped(owner.tableName, [owner.columnName]),
  );
  // New and altered functions share one list, because either may call the other.
  const writtenFunctions = [...functionDiffs.adds, ...functionDiffs.alters.map(({ next }) => next)];

  // Sequences precede the tables whose defaults may read them, but get their owner only once its
  // column exists. Foreign keys follow the indexes, since they need a unique one on the columns
  // they refer to, and triggers follow their functions.
  return inOrder(
    namedSchemaDiffs.adds.map(schemas.createSchema),
    extensionDiffs.adds.map(schemas.createExtension),
    extensionDiffs.alters.flatMap(schemas.updateExtension),
    enumDiffs.deletes.filter(isRecreated).map(enums.dropEnum),
    enumDiffs.adds.filter(isRecreated).map(enums.createEnum),
    enumDiffs.adds.filter((type) => !isRecreated(type)).map(enums.createEnum),
    enumDiffs.alters.flatMap(enums.addEnumLabels),

    sortViews([...viewDiffs.deletes, ...materializedViewDiffs.deletes], "dependents").map(
      views.dropView,
    ),
    droppedTriggers.map(routines.dropTrigger),
    foreignKeyDiffs.deletes.map(foreignKeys.dropForeignKey),
    indexChanges.replaced.map(indexes.renameIndex),
    indexChanges.drops.flatMap((index) => indexes.dropIndex(index, options)),

    tableDiffs.deletes.flatMap((table) => tables.dropTable(table, diff)),
    counters.dropIdentities(diff),
    sequenceDiffs.adds.map(sequences.createSequence),
    addedTables.flatMap(tables.createTable),
    addedTables.flatMap(tables.attachPartition),
    tableDiffs.alters.flatMap((table) => tables.alterTable(table, diff)),
    droppedSequences.map(sequences.dropSequence),
    sequenceDiffs.adds.filter(({ owner }) => owner).map(sequences.setSequenceOwner),
    sequenceDiffs.alters.flatMap(sequences.alterSequence),
    counters.startCounters(diff),

    sortFunctions(writtenFunctions, "dependencies").map(routines.createFunction),
    procedureDiffs.adds.map(routines.createProcedure),
    procedureDiffs.alters.map(({ next }) => routines.createProcedure(next)),
    sortViews([...viewDiffs.adds, ...materializedViewDiffs.adds], "dependencies").map(
      views.createView,
    ),
    viewDiffs.alters.map(views.replaceView),
    materializedViewDiffs.alters.flatMap(({ old, next }) => [
      views.dropView(old),
      views.createView(next),
    ]),
    indexChanges.builds.flatMap((index) => indexes.createIndex(index, options)),
    indexChanges.alters.flatMap(indexes.alterIndex),
    indexChanges.replaced.flatMap(({ next }) => indexes.dropIndex(next, options)),
    foreignKeyDiffs.alters.flatMap(foreignKeys.alterForeignKey),
    foreignKeyDiffs.adds.flatMap(foreignKeys.addForeignKey),
    triggerDiffs.alters.map(routines.replaceTrigger),
    triggerDiffs.adds.map(routines.createTrigger),

    sortFunctions(functionDiffs.deletes, "dependents").map(routines.dropFunction),
    procedureDiffs.deletes.map(routines.dropProcedure),
    enumDiffs.deletes.filter((type) => !isRecreated(type)).map(enums.dropEnum),
    extensionDiffs.deletes.map(schemas.dropExtension),
    namedSchemaDiffs.deletes.map(schemas.dropSchema),
  );
}

/**
 * If a calls b, "dependencies" puts b first for creating, and "dependents" puts a first for
 * dropping.
 */
function sortFunctions(functions: SqlFunction[], first: "dependencies" | "dependents") {
  return sortByDependencies(functions, {
    first,
    dependenciesOf: ({ dependsOnFunctions }) => dependsOnFunctions,
  });
}

function sortViews(list: (View | MaterializedView)[], first: "dependencies" | "dependents") {
  return sortByDependencies(list, {
    first,
    dependenciesOf: ({ tableDependencies }) => tableDependencies.map(({ name }) => name),
    // Plain and materialized views are sorted together, since each may read the other.
    isPreferred: ({ kind }) => kind === "view",
  });
}
