import { escapeRegExp } from "#bridge/shared/escaping.ts";
import type { CatalogRows, ColumnRow, IndexRow, RelationRow } from "./catalog/rows.ts";
import { columnId, qualifiedName } from "./names.ts";
import { describeSwappedColumns, findRenamedColumns } from "./renamed-columns.ts";

// Production has the schema that development had when it was last migrated. So what development
// has renamed since can be told from what it has dropped and added, and keeps its rows. A table that
// was created anew has renamed nothing: its columns only stand where others stood.

/** Old names by new ones. */
export interface Renames {
  /** Qualified. */
  tables: Map<string, string>;
  /** By the id of the column. */
  columns: Map<string, { oldName: string; isInherited: boolean }>;
  /** Qualified. */
  indexes: Map<string, string>;
  /** For the user: what may be renamed, and is not. */
  notes: string[];
}

/** Gives the old rows the new names. */
export function applyRenames(old: CatalogRows, next: CatalogRows): Renames {
  const renames: Renames = {
    tables: new Map(),
    columns: new Map(),
    indexes: new Map(),
    notes: [],
  };
  for (const [before, after] of renamedTables(old, next)) {
    const oldName = qualifiedName(before.schema, before.name);
    renameType(old, before.printedName, after.printedName);
    before.name = after.name;
    renames.tables.set(qualifiedName(before.schema, before.name), oldName);
  }

  const nextTables = byName(tablesOf(next));
  const [oldColumns, nextColumns] = [columnsByTable(old), columnsByTable(next)];
  for (const table of tablesOf(old)) {
    const name = qualifiedName(table.schema, table.name);
    const after = nextTables.get(name);
    if (!after) continue;
    const before = { table, columns: oldColumns.get(table.oid) ?? [] };
    const now = { table: after, columns: nextColumns.get(after.oid) ?? [] };
    const { pairs, notes } = findRenamedColumns(before, now);
    for (const [column, { name: newName, printedName }] of pairs) {
      const { name: oldName, isInherited } = column;
      renames.columns.set(columnId(name, newName), { oldName, isInherited });
      column.name = newName;
      renameInTexts(old, table.oid, column.printedName, printedName);
    }
    renames.notes.push(...notes, ...describeSwappedColumns(before, now));
  }
  for (const [index, { name, definition }] of renamedIndexes(old, next)) {
    const schema = old.relations.find(({ oid }) => oid === index.relation)?.schema ?? "";
    renames.indexes.set(qualifiedName(schema, name), qualifiedName(schema, index.name));
    for (const constraint of old.constraints)
      if (constraint.index === index.oid && constraint.kind !== "f") constraint.name = name;
    index.name = name;
    index.definition = definition;
  }
  return renames;
}

/** Those that differ in their names only. Only so can the index of a partition change its name. */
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

/** The type of a table's rows has the name of the table. */
function renameType(rows: CatalogRows, from: string, to: string): void {
  const rename = (type: string) =>
    type.replace(/(\[\])+$/, "") === from ? type.replace(from, to) : type;
  for (const routine of rows.routines) routine.argumentTypes = routine.argumentTypes.map(rename);
  for (const column of rows.columns) column.type = rename(column.type);
  for (const index of rows.indexes)
    index.definition = index.definition.replace(` ${from} USING `, () => ` ${to} USING `);
}

/** What belongs to the table alone names the column only there. */
function renameInTexts(rows: CatalogRows, table: number, from: string, to: string): void {
  const name = new RegExp(`(?<![\\w$"'])${escapeRegExp(from)}(?![\\w$"'(])`, "gu");
  const rename = (text: string) => text.replace(name, () => to);
  const isOwn = ({ relation }: { relation: number }) => relation === table;
  for (const row of rows.relations)
    if (row.oid === table) row.partitionKey = row.partitionKey && rename(row.partitionKey);
  for (const column of rows.columns.filter(isOwn))
    if (column.isGenerated && column.expression) column.expression = rename(column.expression);
  for (const index of rows.indexes.filter(isOwn)) {
    const [head, ...rest] = index.definition.split(" USING ");
    index.definition = [head, rename(rest.join(" USING "))].join(" USING ");
    index.keys = index.keys?.map(rename) ?? null;
    index.condition = index.condition && rename(index.condition);
  }
  for (const constraint of rows.constraints.filter(isOwn)) {
    constraint.definition = rename(constraint.definition);
    constraint.expression = constraint.expression && rename(constraint.expression);
  }
}

const tablesOf = ({ relations }: CatalogRows) =>
  relations.filter(({ kind }) => kind === "r" || kind === "p");

function columnsByTable({ columns }: CatalogRows): Map<number, ColumnRow[]> {
  return Map.groupBy(columns, ({ relation }) => relation);
}

/**
 * A renamed table keeps the names of its indexes and sequences. One without any is known by its
 * columns, unless something of it bears its new name: then it was created as it is.
 */
function renamedTables(old: CatalogRows, next: CatalogRows): [RelationRow, RelationRow][] {
  const [oldParts, nextParts] = [namesOfParts(old), namesOfParts(next)];
  const [oldColumns, nextColumns] = [columnsByTable(old), columnsByTable(next)];
  const oldTables = byName(tablesOf(old));
  const nextTables = byName(tablesOf(next));
  const haveParts = (before: RelationRow, after: RelationRow) => {
    const parts = oldParts.get(before.oid);
    return [...(nextParts.get(after.oid) ?? [])].some((name) => parts?.has(name));
  };
  const isRenamed = (before: RelationRow, after: RelationRow): boolean => {
    if (!after.mayBeRenamed) return false;
    if (before.schema !== after.schema || before.kind !== after.kind) return false;
    const columns = oldColumns.get(before.oid) ?? [];
    const columnsNow = new Set(nextColumns.get(after.oid)?.map(nameOf));
    const kept = columns.filter(({ name }) => columnsNow.has(name)).length;
    if (haveParts(before, after)) return kept > 0;
    const isNew = [...(nextParts.get(after.oid) ?? [])].some((name) =>
      name.startsWith(`${after.name}_`),
    );
    return !isNew && kept > Math.max(columns.length, columnsNow.size) / 2;
  };
  // Its old name may belong to a new table by now.
  const gone = [...oldTables].flatMap(([name, before]) => {
    const after = nextTables.get(name);
    const isThere = after && (haveParts(before, after) || !oldParts.has(before.oid));
    return isThere ? [] : before;
  });
  const added = [...nextTables].flatMap(([name, after]) => (oldTables.has(name) ? [] : after));
  return gone.flatMap((before) => {
    const [after, ...others] = added.filter((row) => isRenamed(before, row));
    const isOnly =
      after && others.length === 0 && gone.every((row) => row === before || !isRenamed(row, after));
    return isOnly ? [[before, after]] : [];
  });
}

const byName = (rows: RelationRow[]) =>
  new Map(rows.map((row) => [qualifiedName(row.schema, row.name), row]));

function namesOfParts(rows: CatalogRows): Map<number, Set<string>> {
  const names = new Map<number, Set<string>>();
  const add = (table: number, name: string) =>
    names.set(table, (names.get(table) ?? new Set()).add(name));
  for (const { relation, name } of rows.indexes) add(relation, name);
  const relations = new Map(rows.relations.map(({ oid, name }) => [oid, name]));
  for (const { relation, ownerTable } of rows.sequences) {
    const name = relations.get(relation);
    if (ownerTable && name) add(ownerTable, name);
  }
  return names;
}

const nameOf = ({ name }: ColumnRow) => name;
