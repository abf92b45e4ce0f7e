/*
 * Pairs tables gone from the old catalog with tables added in the next one. Names of indexes and
 * owned sequences are the stronger evidence, and column names the weaker. Both catalogs are first
 * grouped by table oid and by qualified name, then gone and added tables are compared, and
 * ambiguous matches are dropped. The rows are only read here; the caller does the renaming.
 */
import {
  type CatalogRows,
  type ColumnRow,
  columnsByTable,
  type RelationRow,
  tablesOf,
} from "./catalog/rows.ts";
import { qualifiedName } from "./names.ts";

/**
 * A renamed table keeps the names of its indexes and sequences. One without any is known by its
 * columns, unless something of it bears its new name: then it was created as it is.
 */
export function findRenamedTables(
  old: CatalogRows,
  next: CatalogRows,
  known: Map<RelationRow, RelationRow>,
): [RelationRow, RelationRow][] {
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
    // With a shared index or sequence name, one column name in common is enough.
    if (haveParts(before, after)) return kept > 0;
    const isNew = [...(nextParts.get(after.oid) ?? [])].some((name) =>
      name.startsWith(`${after.name}_`),
    );
    // More than half of the wider table must be kept: with 4 columns before and 5 now, 3 suffice
    // and 2 do not.
    return !isNew && kept > Math.max(columns.length, columnsNow.size) / 2;
  };
  // The old name of a renamed table may belong to a new one by now.
  const gone = [...oldTables].flatMap(([name, before]) => {
    if (known.has(before)) return [];
    const after = nextTables.get(name);
    // A table of the same name is the old one if they share a part, or if the old one has no parts
    // to compare.
    const isThere = after && (haveParts(before, after) || !oldParts.has(before.oid));
    return isThere ? [] : before;
  });
  const added = [...nextTables].flatMap(([name, after]) => (oldTables.has(name) ? [] : after));
  return gone.flatMap((before) => {
    const [after, ...others] = added.filter((row) => isRenamed(before, row));
    // The match must be unique both ways: if two gone tables fit one added table, neither is
    // paired.
    const isOnly =
      after && others.length === 0 && gone.every((row) => row === before || !isRenamed(row, after));
    return isOnly ? [[before, after]] : [];
  });
}

export const byName = (rows: RelationRow[]) =>
  new Map(rows.map((row) => [qualifiedName(row.schema, row.name), row]));

/**
 * A table without parts gets no entry, which the test for gone tables relies on.
 */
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
