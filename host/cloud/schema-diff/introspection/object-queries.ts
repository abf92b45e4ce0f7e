/*
 * Holds the catalog queries for everything except tables and their parts. Each query returns one
 * row per object, with a constant kind and with aliases that equal the field names of the model,
 * because the reader casts rows without converting them. Names come from shared fragments, so that
 * the same object is spelled alike wherever it is referred to. System schemas are left out
 * throughout, and most queries also skip what belongs to an extension.
 */
import {
  functionDependencies,
  inUserSchema,
  isUserRelation,
  notFromExtension,
  objectName,
  quoted,
  relationName,
  routineName,
  sequenceOptions,
} from "./fragments.ts";

/**
 * The name is raw here, not quoted as in the other names, and is compared directly with the names
 * in the schema selection.
 */
export const namedSchemasQuery = `
  SELECT 'namedSchema' AS kind, n.nspname AS name
  FROM pg_namespace n
  WHERE ${inUserSchema("n.oid")} AND ${notFromExtension("pg_namespace", "n.oid")}`;

/**
 * The filter looks at the schema an extension is installed in, so one that lives in pg_catalog, as
 * plpgsql does by default, is not listed.
 */
export const extensionsQuery = `
  SELECT 'extension' AS kind, ${objectName("e.extnamespace", "e.extname")} AS name, e.extversion AS version
  FROM pg_extension e
  WHERE ${inUserSchema("e.extnamespace")}`;

/**
 * Labels follow enumsortorder, which is the order of their values. The diff depends on it to tell
 * an inserted label from a reordered one.
 */
export const enumsQuery = `
  SELECT 'enum' AS kind, ${objectName("t.typnamespace", "t.typname")} AS name,
    ARRAY(SELECT enumlabel::text FROM pg_enum WHERE enumtypid = t.oid ORDER BY enumsortorder) AS labels
  FROM pg_type t
  WHERE t.typtype = 'e' AND ${inUserSchema("t.typnamespace")} AND ${notFromExtension("pg_type", "t.oid")}`;

/**
 * The columns are only the plain key columns. With a as column 1 and c as column 3, an index on
 * (a, lower(b)) INCLUDE (c) has the keys 1, 0 and 3, of which two are key positions: 0 stands for
 * an expression and matches no attribute, and 3 lies past the limit, so the result is [a]. The
 * constraint is limited to types p and u because foreign keys also record the index they rely on
 * in conindid.
 */
export const indexesQuery = `
  SELECT 'index' AS kind, index.relname AS name,
    ${objectName("t.relnamespace", "t.relname")} AS "owningRelName", t.relkind AS "owningRelKind",
    ARRAY(
      SELECT a.attname::text
      FROM unnest(i.indkey) WITH ORDINALITY key(number, position)
      JOIN pg_attribute a ON a.attrelid = t.oid AND a.attnum = key.number
      WHERE key.position <= i.indnkeyatts
      ORDER BY key.position
    ) AS columns,
    NOT i.indisvalid AS "isInvalid", i.indisunique AS "isUnique", i.indisexclusion AS "isExclusion",
    (
      SELECT json_build_object(
        'type', contype, 'escapedConstraintName', ${quoted("conname")},
        'constraintDef', pg_get_constraintdef(oid), 'isLocal', conislocal
      )
      FROM pg_constraint WHERE conrelid = t.oid AND conindid = index.oid AND contype IN ('p', 'u')
    ) AS constraint,
    pg_get_indexdef(index.oid) AS "getIndexDefStmt",
    ${relationName("parent.inhparent")} AS "parentIdx"
  FROM pg_index i
  JOIN pg_class index ON index.oid = i.indexrelid
  JOIN pg_class t ON t.oid = i.indrelid
  LEFT JOIN pg_inherits parent ON parent.inhrelid = index.oid
  WHERE ${isUserRelation("t")}`;

/**
 * Constraints that a partition merely inherits are not local and are left out, since they come
 * with the parent. For a key that is not validated, the definition ends in NOT VALID as well, so
 * validity shows up in two fields and the comparison has to strip the suffix.
 */
export const foreignKeysQuery = `
  SELECT 'foreignKeyConstraint' AS kind, ${quoted("c.conname")} AS "escapedName",
    ${relationName("c.conrelid")} AS "owningTable", ${relationName("c.confrelid")} AS "foreignTable",
    pg_get_constraintdef(c.oid) AS "constraintDef", c.convalidated AS "isValid"
  FROM pg_constraint c
  WHERE c.contype = 'f' AND c.conislocal AND ${inUserSchema("c.connamespace")}`;

/** The sequences of identity columns ('i') belong to their columns. */
export const sequencesQuery = `
  SELECT 'sequence' AS kind, ${objectName("c.relnamespace", "c.relname")} AS name,
    (
      SELECT json_build_object('tableName', ${relationName("attrelid")}, 'columnName', attname)
      FROM pg_attribute WHERE attrelid = owned.refobjid AND attnum = owned.refobjsubid
    ) AS owner,
    format_type(s.seqtypid, NULL) AS type, ${sequenceOptions("s")} AS options
  FROM pg_sequence s
  JOIN pg_class c ON c.oid = s.seqrelid
  LEFT JOIN pg_depend owned ON owned.classid = 'pg_class'::regclass AND owned.objid = c.oid
    AND owned.refclassid = 'pg_class'::regclass AND owned.deptype IN ('a', 'i')
  WHERE owned.deptype IS DISTINCT FROM 'i' AND ${isUserRelation("c")}`;

/**
 * Expects pg_proc under the alias p in the query that uses it.
 */
const isUserRoutine = `${inUserSchema("p.pronamespace")} AND ${notFromExtension("pg_proc", "p.oid")}`;

/**
 * The kind f leaves out aggregates, for which pg_get_functiondef raises an error. The name
 * includes the argument types, so overloads such as f(integer) and f(text) stay separate objects.
 * Dependencies come from pg_depend, where Postgres does not record the functions called inside a
 * body given as a string.
 */
export const functionsQuery = `
  SELECT 'function' AS kind, ${routineName("p.oid")} AS name, pg_get_functiondef(p.oid) AS "functionDef",
    pg_get_function_result(p.oid) AS "returnType", l.lanname AS language,
    ${functionDependencies("pg_proc", "p.oid")} AS "dependsOnFunctions"
  FROM pg_proc p
  JOIN pg_language l ON l.oid = p.prolang
  WHERE p.prokind = 'f' AND ${isUserRoutine}`;

export const proceduresQuery = `
  SELECT 'procedure' AS kind, ${routineName("p.oid")} AS name, pg_get_functiondef(p.oid) AS def
  FROM pg_proc p
  WHERE p.prokind = 'p' AND ${isUserRoutine}`;

/**
 * Internal triggers, such as those that enforce foreign keys, are left out. So are the copies
 * Postgres makes on partitions, which have a parent trigger and come into being with it.
 */
export const triggersQuery = `
  SELECT 'trigger' AS kind, ${quoted("g.tgname")} AS "escapedName",
    ${relationName("g.tgrelid")} AS "owningTable", ${routineName("g.tgfoid")} AS "functionName",
    pg_get_triggerdef(g.oid) AS "getTriggerDefStmt", g.tgconstraint <> 0 AS "isConstraint"
  FROM pg_trigger g
  JOIN pg_class t ON t.oid = g.tgrelid
  WHERE NOT g.tgisinternal AND g.tgparentid = 0 AND ${inUserSchema("t.relnamespace")}`;

/**
 * Shared by both kinds of view and expects pg_class under the alias v. Sources are found through
 * the rewrite rule of the view, which also depends on the view itself, hence the exclusion of v. A
 * dependency on a relation as a whole has the column number 0 and joins no attribute; the
 * resulting null is removed, so a view that only counts the rows of t lists t with no columns.
 */
const viewFields = `
  ${objectName("v.relnamespace", "v.relname")} AS name, pg_get_viewdef(v.oid, true) AS "viewDefinition",
  to_json(ARRAY(
    SELECT json_build_object('name', attname, 'type', format_type(atttypid, atttypmod))
    FROM pg_attribute WHERE attrelid = v.oid AND attnum > 0 AND NOT attisdropped
    ORDER BY attnum
  )) AS "outputColumns",
  (
    SELECT coalesce(json_object_agg(option_name, option_value), '{}')
    FROM pg_options_to_table(v.reloptions)
  ) AS options,
  to_json(ARRAY(
    SELECT json_build_object(
      'name', ${relationName("source.oid")},
      'columns', array_remove(array_agg(DISTINCT a.attname), NULL)
    )
    FROM pg_rewrite rule
    JOIN pg_depend d ON d.classid = 'pg_rewrite'::regclass AND d.objid = rule.oid
      AND d.refclassid = 'pg_class'::regclass
    JOIN pg_class source ON source.oid = d.refobjid
    LEFT JOIN pg_attribute a ON a.attrelid = source.oid AND a.attnum = d.refobjsubid
    WHERE rule.ev_class = v.oid AND source.oid <> v.oid AND source.relkind IN ('r', 'p', 'v', 'm')
    GROUP BY source.oid
  )) AS "tableDependencies"`;

export const viewsQuery = `
  SELECT 'view' AS kind, ${viewFields}
  FROM pg_class v
  WHERE v.relkind = 'v' AND ${isUserRelation("v")}`;

/**
 * A view in the default tablespace has reltablespace 0, joins nothing and gets an empty text.
 */
export const materializedViewsQuery = `
  SELECT 'materializedView' AS kind, ${viewFields}, coalesce(s.spcname, '') AS tablespace
  FROM pg_class v
  LEFT JOIN pg_tablespace s ON s.oid = v.reltablespace
  WHERE v.relkind = 'm' AND ${isUserRelation("v")}`;
