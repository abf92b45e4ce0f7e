import {
  type CatalogRows,
  type ColumnRow,
  columnsByTable,
  type IndexRow,
  type RelationRow,
  sequencesOf,
  type TableColumns,
  tablesOf,
} from "./catalog/rows.ts";
import { NotImplementedMigrationError } from "./errors.ts";
import {
  type KnownNames,
  matchKnownColumns,
  matchKnownSequences,
  matchKnownTables,
} from "./last-migration.ts";
import { columnId, qualifiedName, quoteIdentifier, quoteLiteral } from "./names.ts";
import {
  describeReplacedColumns,
  describeSwappedColumns,
  findRenamedColumns,
} from "./renamed-columns.ts";
import { byName, findRenamedTables } from "./renamed-tables.ts";
import { Renaming } from "./renaming.ts";
import { type MigrationStatement, risky, safe } from "./statement.ts";

// What development has renamed since the last migration keeps its rows in production. Which tables
// and columns that are is certain where the names after that migration are known. Otherwise the
// places of the columns tell it. A table that was created anew has renamed nothing: its columns only
// stand where others stood.

export interface Renames {
  /** Old names by new ones, qualified. */
  tables: Map<string, string>;
  /** Old names by the ids of the columns. */
  columns: Map<string, string>;
  statements: MigrationStatement[];
  /** For the user: what may be renamed, and is not. */
  notes: string[];
  /** Tables of development with columns that may not be what production calls alike. */
  unclear: Set<string>;
}

/** Gives the old rows the new names. */
export function applyRenames(old: CatalogRows, next: CatalogRows, names: KnownNames): Renames {
  const renaming = new Renaming(old);
  renaming.renameTables(matchKnownSequences(old, next, names));
  const tables = matchKnownTables(old, next, names);
  const known = tables.isCertain ? tables.matches : new Map<RelationRow, RelationRow>();
  renaming.renameTables(known);
  renaming.renameTables(findRenamedTables(old, next, known));

  const notes: string[] = [];
  const unclear = new Set<string>();
  const nextTables = byName(tablesOf(next));
  const [oldColumns, nextColumns] = [columnsByTable(old), columnsByTable(next)];
  for (const table of parentsFirst(tablesOf(old))) {
    const after = nextTables.get(qualifiedName(table.schema, table.name));
    if (!after) continue;
    const before = { table, columns: oldColumns.get(table.oid) ?? [] };
    const now = { table: after, columns: nextColumns.get(after.oid) ?? [] };
    const { matches, isCertain } = matchKnownColumns(before, now, names);
    if (isCertain && known.get(table) === after) {
      refuseInherited(before, matches);
      notes.push(...describeReplacedColumns(before, now, matches));
      renaming.renameColumns(before, matches);
      continue;
    }
    const { pairs, notes: doubts } = findRenamedColumns(before, now, matches);
    // The partitions of a table follow it.
    const own = pairs.filter(([{ isInherited }]) => !isInherited);
    notes.push(...own.flatMap(([from, to]) => describeGuess(from, to, table)));
    renaming.renameColumns(before, own);
    const swapped = describeSwappedColumns(before, now);
    if (swapped.length > 0) unclear.add(after.identity);
    notes.push(...doubts, ...swapped);
  }
  const replaced = findReplacedSequences(old, next);
  renaming.renameTables(replaced);
  const statements = [
    ...renaming.statements,
    ...replaced.flatMap(([before, after]) => startLater(before, after, [old, next])),
    ...renameIndexes(old, next),
    ...keepGeneratedValues(old, next),
  ];
  return { ...renaming.oldNames(), statements, notes, unclear };
}

/**
 * Where the default of a column takes its numbers from a new sequence, that takes the place of the former one.
 * Else customers would get numbers that others have. With another text around them, as for the invoices of a new
 * year, no number can come again.
 */
function findReplacedSequences(old: CatalogRows, next: CatalogRows): [RelationRow, RelationRow][] {
  const [before, after] = [old, next].map((rows) => ({
    names: new Set(rows.relations.map(({ schema, name }) => qualifiedName(schema, name))),
    counters: countersByColumn(rows),
  }));
  const taken = new Set<RelationRow>();
  return [...before!.counters].flatMap(([column, row]): [RelationRow, RelationRow][] => {
    const successor = after!.counters.get(column);
    if (successor?.schema !== row.schema || taken.has(row) || taken.has(successor)) return [];
    const isGone = !after!.names.has(qualifiedName(row.schema, row.name));
    if (!isGone || before!.names.has(qualifiedName(successor.schema, successor.name))) return [];
    taken.add(row).add(successor);
    return [[row, successor]];
  });
}

/** The keys are the columns, with what their defaults make of the number. */
function countersByColumn(rows: CatalogRows): Map<string, RelationRow> {
  const tables = new Map(tablesOf(rows).map((table) => [table.oid, table]));
  const sequences = sequencesOf(rows).map((row): [string, RelationRow] => [
    `nextval(${quoteLiteral(row.printedName)}::regclass)`,
    row,
  ]);
  return new Map(
    rows.columns.flatMap(({ relation, name, expression }): [string, RelationRow][] => {
      const table = tables.get(relation);
      const used = sequences.find(([call]) => expression?.includes(call));
      if (!table || !expression || !used) return [];
      const id = columnId(qualifiedName(table.schema, table.name), name);
      return [[`${id} ${expression.replace(used[0], "")}`, used[1]]];
    }),
  );
}

/** A new sequence may begin at a number of its own. */
function startLater(
  before: RelationRow,
  after: RelationRow,
  [old, next]: [CatalogRows, CatalogRows],
): MigrationStatement[] {
  const find = (rows: CatalogRows, { oid }: RelationRow) =>
    rows.sequences.find(({ relation }) => relation === oid);
  const [from, to] = [find(old, before), find(next, after)];
  if (!from || !to || BigInt(to.start) <= BigInt(from.start) || to.increment.startsWith("-"))
    return [];
  const name = qualifiedName(after.schema, after.name);
  return [
    safe(
      `SELECT setval(${quoteLiteral(name)}, ${to.start}, false) FROM ${name} WHERE last_value < ${to.start}`,
    ),
  ];
}

/**
 * In the same place, each database may have got a column of its own since they parted. One that is as old as
 * its table in production is none.
 */
function describeGuess(from: ColumnRow, to: ColumnRow, table: RelationRow): string[] {
  if (!from.mayBeRenamed) return [];
  const [was, is] = [from.printedName, to.printedName];
  return [
    `Column ${was} of ${table.printedName} gets the name ${is} in production, and keeps its values. If these are two different things, add ${was} to development and ${is} to production yourself, and migrate again.`,
  ];
}

/**
 * A column that is no longer generated keeps its values. That comes first, since a generated column goes with
 * those that it is made from.
 */
function keepGeneratedValues(old: CatalogRows, next: CatalogRows): MigrationStatement[] {
  const nextTables = byName(tablesOf(next));
  const [oldColumns, nextColumns] = [columnsByTable(old), columnsByTable(next)];
  const { pg_attrdef: expressions } = old.server[0]?.catalogs ?? {};
  const dropped = new Set<string>();
  const statements = tablesOf(old).flatMap((table) => {
    const name = qualifiedName(table.schema, table.name);
    const after = nextColumns.get(nextTables.get(name)?.oid ?? 0) ?? [];
    return (oldColumns.get(table.oid) ?? []).flatMap((column) => {
      const isPlain = after.some((one) => one.name === column.name && one.generation === "");
      if (column.generation !== "s" || !isPlain) return [];
      dropped.add(`${expressions} ${column.defaultOid} 0`);
      Object.assign(column, { generation: "", expression: null });
      // Partitions follow their table.
      if (column.isInherited) return [];
      return risky(
        `ALTER TABLE ${name} ALTER COLUMN ${quoteIdentifier(column.name)} DROP EXPRESSION`,
      );
    });
  });
  // What an expression needs, its column needs no longer.
  for (const dependency of old.dependencies)
    if (dropped.has(dependency.object)) dependency.kind = "n";
  return statements;
}

function refuseInherited({ table }: TableColumns, matches: Map<ColumnRow, ColumnRow>): void {
  const renamed = [...matches].find(([a, b]) => a.isInherited && a.name !== b.name);
  if (!renamed) return;
  const [from, to] = renamed.map(({ printedName }) => printedName);
  throw new NotImplementedMigrationError(
    `Column ${from} of ${table.printedName} has become ${to} in development, after the table was detached from its parent. Detach it in production yourself, and migrate again.`,
  );
}

/** Since a column is renamed there, and in the partitions by that. */
function parentsFirst(tables: RelationRow[]): RelationRow[] {
  const byOid = new Map(tables.map((table) => [table.oid, table]));
  const depthOf = (table: RelationRow | undefined): number =>
    table ? 1 + Math.max(0, ...table.parents.map((oid) => depthOf(byOid.get(oid)))) : 0;
  const depths = new Map(tables.map((table) => [table, depthOf(table)]));
  return tables.toSorted((a, b) => depths.get(a)! - depths.get(b)!);
}

function renameIndexes(old: CatalogRows, next: CatalogRows): MigrationStatement[] {
  const schemas = new Map(old.relations.map(({ oid, schema }) => [oid, schema]));
  return renamedIndexes(old, next).map(([index, { name, definition }]) => {
    const oldName = qualifiedName(schemas.get(index.relation) ?? "", index.name);
    for (const constraint of old.constraints)
      if (constraint.index === index.oid && constraint.kind !== "f") constraint.name = name;
    index.name = name;
    index.definition = definition;
    return safe(`ALTER INDEX ${oldName} RENAME TO ${quoteIdentifier(name)}`);
  });
}

/**
 * Pairs of indexes that differ only in their names. An index of a partition can change its name
 * only so.
 */
function renamedIndexes(old: CatalogRows, next: CatalogRows): [IndexRow, IndexRow][] {
  const names = (rows: CatalogRows) =>
    new Set([...rows.indexes, ...rows.relations].map(({ name }) => name));
  const [oldNames, nextNames] = [names(old), names(next)];
  const contentOf = ({ definition }: IndexRow) => definition.slice(definition.indexOf(" ON "));
  const gone = Map.groupBy(
    old.indexes.filter(({ name }) => !nextNames.has(name)),
    contentOf,
  );
  const added = Map.groupBy(
    next.indexes.filter(({ name }) => !oldNames.has(name)),
    contentOf,
  );
  return [...gone].flatMap(([content, [before, ...others]]) => {
    const [after, ...candidates] = added.get(content) ?? [];
    const isOnly = others.length === 0 && candidates.length === 0;
    return before && after && isOnly ? [[before, after]] : [];
  });
}
