/*
 * Puts the lists of a schema into one fixed order, so that two schemas can be compared without
 * differences that come only from the order of rows. Objects are ordered by their identifier,
 * dependencies by schema and name, and roles and source columns as plain strings. The input keeps
 * its order, because the sorting works on copies. Table columns, enum labels and index columns
 * stay as they are, since their order carries meaning.
 */
import type { PostgresSchema, SchemaObject, SchemaObjectName, ViewFields } from "../model.ts";
import { objectIdentifier } from "../names.ts";

/** Returns a copy in which every list whose order has no meaning is sorted. */
export function normalizeSchema(schema: PostgresSchema): PostgresSchema {
  return {
    namedSchemas: sorted(schema.namedSchemas),
    extensions: sorted(schema.extensions),
    enums: sorted(schema.enums),
    tables: sorted(schema.tables).map((table) => ({
      ...table,
      checkConstraints: sorted(table.checkConstraints).map(withSortedFunctions),
      policies: sorted(table.policies).map((policy) => ({
        ...withSortedFunctions(policy),
        appliesTo: policy.appliesTo.toSorted(),
      })),
      privileges: sorted(table.privileges),
    })),
    indexes: sorted(schema.indexes),
    foreignKeyConstraints: sorted(schema.foreignKeyConstraints),
    sequences: sorted(schema.sequences),
    functions: sorted(schema.functions).map(withSortedFunctions),
    procedures: sorted(schema.procedures),
    triggers: sorted(schema.triggers),
    views: sorted(schema.views).map(withSortedSources),
    materializedViews: sorted(schema.materializedViews).map(withSortedSources),
  };
}

function withSortedFunctions<T extends { dependsOnFunctions: SchemaObjectName[] }>(object: T): T {
  return { ...object, dependsOnFunctions: sortedBy(object.dependsOnFunctions, nameKey) };
}

function withSortedSources<T extends ViewFields>(view: T): T {
  const tableDependencies = sortedBy(view.tableDependencies, ({ name }) => nameKey(name)).map(
    ({ name, columns }) => ({ name, columns: columns.toSorted() }),
  );
  return { ...view, tableDependencies };
}

function nameKey(name: SchemaObjectName): string {
  // Serves only as a sort key: the schema name is not quoted here, so the text is not meant for
  // SQL.
  return `${name.schemaName}.${name.escapedName}`;
}

function sorted<T extends SchemaObject>(objects: T[]): T[] {
  return sortedBy(objects, objectIdentifier);
}

/** In the order of code units. */
function sortedBy<T>(items: T[], keyOf: (item: T) => string): T[] {
  // Keys are computed once per item. The comparison ignores locale, so "B" comes before "a", and
  // items with equal keys keep their input order because the sort is stable.
  return items
    .map((item) => ({ item, key: keyOf(item) }))
    .toSorted((a, b) => Number(a.key > b.key) - Number(a.key < b.key))
    .map(({ item }) => item);
}
