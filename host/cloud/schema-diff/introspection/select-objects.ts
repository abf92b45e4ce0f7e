/*
 * Narrows a schema that has been read in full to the schemas a caller selected. Most objects are
 * judged by their own schema, while indexes, foreign keys and triggers follow the table or view
 * that owns them. A foreign key is kept even if the table it refers to lies outside the selection.
 */
import { PgSchemaDiffError } from "../errors.ts";
import type { PostgresSchema, SchemaObjectName } from "../model.ts";

export interface SchemaSelection {
  /** All schemas when absent or empty. */
  includeSchemas?: string[];
  /**
   * Applies on top of the included schemas.
   */
  excludeSchemas?: string[];
}

/** Keeps the objects of the selected schemas. They may still refer to objects elsewhere. */
export function selectSchemaObjects(
  all: PostgresSchema,
  { includeSchemas = [], excludeSchemas = [] }: SchemaSelection,
): PostgresSchema {
  // Stops at the first name found in both lists, so the error mentions just that one.
  const both = includeSchemas.find((name) => excludeSchemas.includes(name));
  if (both !== undefined)
    throw new PgSchemaDiffError(`schemas [${both}] are both included and excluded`);

  // With nothing included and "audit" excluded, "public" passes and "audit" does not. With only
  // "public" included, "app" fails.
  const isSelected = (name: string) =>
    (includeSchemas.length === 0 || includeSchemas.includes(name)) &&
    !excludeSchemas.includes(name);
  const byName = (object: { name: SchemaObjectName }) => isSelected(object.name.schemaName);
  const byTable = (object: { owningTable: SchemaObjectName }) =>
    isSelected(object.owningTable.schemaName);

  return {
    namedSchemas: all.namedSchemas.filter(({ name }) => isSelected(name)),
    extensions: all.extensions.filter(byName),
    enums: all.enums.filter(byName),
    tables: all.tables.filter(byName),
    indexes: all.indexes.filter((index) => isSelected(index.owningRelName.schemaName)),
    foreignKeyConstraints: all.foreignKeyConstraints.filter(byTable),
    sequences: all.sequences.filter(byName),
    functions: all.functions.filter(byName),
    procedures: all.procedures.filter(byName),
    triggers: all.triggers.filter(byTable),
    views: all.views.filter(byName),
    materializedViews: all.materializedViews.filter(byName),
  };
}
