// One query for each catalog, all sent at once: a remote server costs a round trip for each call.
// Every part of a relation names it by its oid. The names in the texts are complete, because the
// search path is empty while they run.

const isUserObject = (catalog: string, oid: string) => `${oid} >= 16384 AND NOT EXISTS (
  SELECT FROM pg_depend WHERE classid = '${catalog}'::regclass AND objid = ${oid} AND deptype = 'e'
)`;

/**
 * Builds a subquery for use inside a larger text. The parameter is the SQL for a column, not a
 * value, and the caller adds the alias, so it also fits inside an expression, as in the `format`
 * call for collations. It is evaluated within a query on pg_namespace, so pass a qualified column
 * or one that pg_namespace lacks: a bare `oid` would mean the schema's own oid and match every
 * row. Without a matching schema the result is null, as for default privileges that are not
 * limited to one schema, whose defaclnamespace is 0.
 */
const schemaOf = (namespace: string) =>
  `(SELECT nspname FROM pg_namespace WHERE oid = ${namespace})`;

/** Null while an object has the privileges with which it was created. */
const grants = (acl: string, owner: string) => `CASE WHEN ${acl} IS NOT NULL THEN (
  SELECT coalesce(json_agg(json_build_object(
    'privilege', privilege_type, 'isGrantable', is_grantable,
    'grantee', (SELECT rolname FROM pg_roles WHERE oid = grantee)
  )), '[]')
  FROM aclexplode(${acl}) WHERE grantee <> ${owner}
) END AS grants`;

/** What is still known of the type of a dropped column. */
const shape = "attlen || attalign::text";

/** The transaction in which a table was created. Its first system column keeps that. */
const creation = "(SELECT xmin FROM pg_attribute WHERE attrelid = c.oid AND attnum = -1)";
/** Whether an entry was written after its table. */
const isYoungerThanTable = (entry: string) => `${entry}.xmin <> ${creation} AS "mayBeRenamed"`;

/** The options that a user can set. Newer servers also keep something of their own among them. */
const columnOptions =
  "ARRAY(SELECT option FROM unnest(a.attoptions) option WHERE option LIKE 'n\\_distinct%')";

/** By what a session reads and writes times: its settings, and how far its zone is from UTC. */
export const timeSettings = `concat_ws(' ', current_setting('DateStyle'),
  to_char('2000-01-01'::timestamptz, 'OF'), to_char('2000-07-01'::timestamptz, 'OF'))`;

/**
 * Unlike `schemaOf`, this brings its own alias, so it fits only in a select list, and once in
 * each. A query that needs another name for the role, as `defaultPrivileges` does, calls the
 * function itself. `pg_get_userbyid` gives a text even for a role that is gone, so the column is
 * not null.
 */
const owner = (role: string) => `pg_get_userbyid(${role}) AS owner`;

/**
 * Each key becomes a property of CatalogRows. readCatalogRows joins the texts with semicolons and
 * gives the first result to the first key, and so on, so an entry must be exactly one statement: a
 * second one would shift all later results. Aliases in double quotes keep their capitals, which
 * the server would otherwise fold to lower case. An oid inside JSON is cast to int8 because it
 * would arrive there as a string. Sequence limits travel as text, since a bigint can exceed what a
 * JavaScript number holds exactly. The line breaks matter too, because a `--` comment runs to the
 * end of its line.
 */
export const catalogQueries = {
  server: `
    SELECT current_user AS "user", ARRAY(SELECT rolname::text FROM pg_roles) AS roles,
      (SELECT json_object_agg(relname, oid::int8) FROM pg_class
        WHERE relnamespace = 'pg_catalog'::regnamespace AND relkind = 'r') AS catalogs,
      current_database() AS database`,

  schemas: `
    SELECT n.oid, n.nspname AS name, ${owner("n.nspowner")}, ${grants("n.nspacl", "n.nspowner")}
    FROM pg_namespace n
    WHERE n.nspname = 'public' OR ${isUserObject("pg_namespace", "n.oid")} AND n.nspname !~ '^pg_'`,

  extensions: `
    SELECT e.oid, e.extname AS name, ${schemaOf("e.extnamespace")} AS schema, e.extversion AS version
    FROM pg_extension e WHERE e.oid >= 16384`,

  types: `
    SELECT t.oid, ${schemaOf("t.typnamespace")} AS schema, t.typname AS name, t.typtype AS kind,
      ${owner("t.typowner")}, ${grants("t.typacl", "t.typowner")},
      ARRAY(SELECT enumlabel::text FROM pg_enum WHERE enumtypid = t.oid ORDER BY enumsortorder) AS labels,
      ARRAY(
        SELECT (rank() OVER (ORDER BY oid))::int FROM pg_enum WHERE enumtypid = t.oid ORDER BY enumsortorder
      ) AS "labelAges",
      -- The array type was made with the type, and what says that it belongs to it never changes.
      ARRAY(
        SELECT enumlabel::text FROM pg_enum WHERE enumtypid = t.oid AND xmin <> (
          SELECT xmin FROM pg_depend
          WHERE refclassid = 'pg_type'::regclass AND refobjid = t.oid AND classid = 'pg_type'::regclass AND deptype = 'i'
        )
      ) AS "changedLabels",
      to_json(ARRAY(
        SELECT json_build_object('name', attname, 'type', format_type(atttypid, atttypmod))
        FROM pg_attribute WHERE attrelid = t.typrelid AND attnum > 0 AND NOT attisdropped ORDER BY attnum
      )) AS attributes,
      format_type(t.typbasetype, t.typtypmod) AS "baseType", t.typnotnull AS "isRequired",
      pg_get_expr(t.typdefaultbin, 'pg_type'::regclass) AS default,
      (SELECT to_json(ARRAY(
        SELECT json_build_object('oid', oid::int8, 'name', conname, 'definition', pg_get_constraintdef(oid))
        FROM pg_constraint WHERE contypid = t.oid AND contype = 'c' ORDER BY conname
      ))) AS checks
    FROM pg_type t
    WHERE (t.typtype IN ('e', 'd') OR t.typrelid IN (SELECT oid FROM pg_class WHERE relkind = 'c'))
      AND ${isUserObject("pg_type", "t.oid")}`,

  routines: `
    SELECT p.oid, ${schemaOf("p.pronamespace")} AS schema, p.proname AS name, p.prokind AS kind,
      ${owner("p.proowner")}, ${grants("p.proacl", "p.proowner")},
      ARRAY(
        SELECT format_type(type, NULL) FROM unnest(p.proargtypes) WITH ORDINALITY argument(type, position)
        ORDER BY position
      ) AS "argumentTypes",
      pg_get_function_arguments(p.oid) AS arguments, pg_get_function_result(p.oid) AS result,
      pg_get_functiondef(p.oid) AS definition, l.lanname AS language
    FROM pg_proc p JOIN pg_language l ON l.oid = p.prolang
    WHERE p.prokind IN ('f', 'p') AND ${isUserObject("pg_proc", "p.oid")}`,

  relations: `
    SELECT c.oid, ${schemaOf("c.relnamespace")} AS schema, c.relname AS name, c.relkind AS kind,
      c.oid::regclass::text AS "printedName", concat_ws(' ', c.oid, ${creation}) AS identity,
      ${owner("c.relowner")}, ${grants("c.relacl", "c.relowner")},
      c.relpersistence = 'u' AS "isUnlogged", coalesce(c.reloptions, '{}') AS options,
      c.relrowsecurity AS "hasRowSecurity", c.relforcerowsecurity AS "forcesRowSecurity",
      c.relreplident AS "replicaIdentity", c.relispopulated AS "isPopulated",
      CASE WHEN c.relkind IN ('v', 'm') THEN pg_get_viewdef(c.oid) END AS query,
      CASE WHEN c.relkind = 'p' THEN pg_get_partkeydef(c.oid) END AS "partitionKey",
      pg_get_expr(c.relpartbound, c.oid) AS bound, pg_get_partition_constraintdef(c.oid) AS "partitionRule",
      ARRAY(SELECT inhparent FROM pg_inherits WHERE inhrelid = c.oid ORDER BY inhseqno) AS parents,
      to_json(ARRAY(
        SELECT json_build_object('position', attnum, 'shape', ${shape})
        FROM pg_attribute WHERE attrelid = c.oid AND attisdropped
      )) AS "droppedColumns", ${isYoungerThanTable("t")}
    FROM pg_class c LEFT JOIN pg_type t ON t.oid = c.reltype
    WHERE c.relkind IN ('r', 'p', 'v', 'm', 'S') AND ${isUserObject("pg_class", "c.oid")}`,

  columns: `
    SELECT a.attrelid AS relation, a.attnum AS position, a.attname AS name, quote_ident(a.attname) AS "printedName",
      format_type(a.atttypid, a.atttypmod) AS type, ${shape} AS shape,
      CASE WHEN a.attcollation <> t.typcollation THEN (
        SELECT format('%I.%I', ${schemaOf("collnamespace")}, collname) FROM pg_collation WHERE oid = a.attcollation
      ) END AS collation,
      a.attnotnull AS "isRequired", a.attidentity AS identity, a.attgenerated AS generation,
      d.oid AS "defaultOid", pg_get_expr(d.adbin, d.adrelid) AS expression,
      (a.attmissingval::text::text[])[1] AS "valueBefore", a.attinhcount > 0 AS "isInherited",
      a.attstorage AS storage, t.typstorage AS "usualStorage", a.attcompression AS compression,
      coalesce(a.attstattarget, -1) AS statistics, ${columnOptions} AS options,
      ${grants("a.attacl", "c.relowner")}, ${isYoungerThanTable("a")}
    FROM pg_class c
    JOIN pg_attribute a ON a.attrelid = c.oid AND a.attnum > 0 AND NOT a.attisdropped
    JOIN pg_type t ON t.oid = a.atttypid
    LEFT JOIN pg_attrdef d ON d.adrelid = c.oid AND d.adnum = a.attnum
    WHERE c.relkind IN ('r', 'p', 'v', 'm') AND c.oid >= 16384
    ORDER BY a.attrelid, a.attnum`,

  sequences: `
    SELECT s.seqrelid AS relation, format_type(s.seqtypid, NULL) AS type, s.seqstart::text AS start,
      s.seqincrement::text AS increment, s.seqmin::text AS min, s.seqmax::text AS max,
      s.seqcache::text AS cache, s.seqcycle AS "isCycle",
      d.refobjid AS "ownerTable", d.refobjsubid AS "ownerColumn", d.deptype = 'i' AS "isIdentity"
    FROM pg_sequence s
    LEFT JOIN pg_depend d ON d.classid = 'pg_class'::regclass AND d.objid = s.seqrelid
      AND d.refclassid = 'pg_class'::regclass AND d.deptype IN ('a', 'i')
    WHERE s.seqrelid >= 16384`,

  constraints: `
    SELECT c.oid, c.conrelid AS relation, c.conname AS name, c.contype AS kind, c.convalidated AS "isValid",
      pg_get_constraintdef(c.oid) AS definition, c.conindid AS index, c.confrelid AS "foreignRelation",
      c.coninhcount > 0 AND (c.conparentid <> 0 OR NOT c.conislocal) AS "isInherited",
      CASE WHEN c.contype = 'c' THEN pg_get_expr(c.conbin, c.conrelid) END AS expression,
      c.conkey AS columns, c.confkey AS "foreignColumns"
    FROM pg_constraint c
    WHERE c.contype IN ('c', 'f', 'p', 'u', 'x') AND c.conrelid >= 16384`,

  indexes: `
    SELECT i.indexrelid AS oid, i.indrelid AS relation, c.relname AS name, pg_get_indexdef(i.indexrelid) AS definition,
      coalesce(c.reloptions, '{}') AS options, i.indisunique AS "isUnique", i.indisvalid AS "isValid",
      i.indisclustered AS "isClustered", i.indisreplident AS "isReplicaIdentity",
      i.indexprs IS NULL AND i.indpred IS NULL AS "isPlain", pg_get_expr(i.indpred, i.indrelid) AS condition,
      CASE WHEN i.indisunique THEN ARRAY(
        SELECT pg_get_indexdef(i.indexrelid, n, false) FROM generate_series(1, i.indnkeyatts) n
      ) END AS keys,
      (SELECT inhparent FROM pg_inherits WHERE inhrelid = i.indexrelid) AS parent
    FROM pg_index i JOIN pg_class c ON c.oid = i.indexrelid
    WHERE i.indrelid >= 16384 AND c.relnamespace <> 'pg_toast'::regnamespace
    ORDER BY i.indexrelid`,

  triggers: `
    SELECT oid, tgrelid AS relation, tgname AS name, pg_get_triggerdef(oid) AS definition, tgenabled AS state
    FROM pg_trigger WHERE NOT tgisinternal AND tgparentid = 0`,

  rules: `
    SELECT oid, ev_class AS relation, rulename AS name, pg_get_ruledef(oid) AS definition, ev_enabled AS state
    FROM pg_rewrite WHERE rulename <> '_RETURN' AND ev_class >= 16384`,

  policies: `
    SELECT p.oid, p.polrelid AS relation, p.polname AS name, p.polpermissive AS "isPermissive", p.polcmd AS command,
      ARRAY(SELECT rolname::text FROM pg_roles WHERE oid = ANY (p.polroles) ORDER BY 1) AS roles,
      pg_get_expr(p.polqual, p.polrelid) AS using, pg_get_expr(p.polwithcheck, p.polrelid) AS check
    FROM pg_policy p`,

  statistics: `
    SELECT s.oid, ${schemaOf("s.stxnamespace")} AS schema, s.stxname AS name, s.stxrelid AS relation,
      ${owner("s.stxowner")}, pg_get_statisticsobjdef(s.oid) AS definition, coalesce(s.stxstattarget, -1) AS target
    FROM pg_statistic_ext s`,

  defaultPrivileges: `
    SELECT pg_get_userbyid(d.defaclrole) AS role, ${schemaOf("d.defaclnamespace")} AS schema,
      d.defaclobjtype AS kind, ${grants("d.defaclacl", "d.defaclrole")}
    FROM pg_default_acl d`,

  /** What the planner knows only by name. */
  others: `
    SELECT identity.type, identity.schema, identity.identity AS name
    FROM (
      SELECT 'pg_proc'::regclass AS catalog, oid FROM pg_proc WHERE prokind IN ('a', 'w')
      UNION ALL SELECT 'pg_class'::regclass, oid FROM pg_class WHERE relkind = 'f'
      UNION ALL SELECT 'pg_type'::regclass, oid FROM pg_type WHERE typtype = 'r'
      UNION ALL SELECT 'pg_operator'::regclass, oid FROM pg_operator
      UNION ALL SELECT 'pg_collation'::regclass, oid FROM pg_collation
      UNION ALL SELECT 'pg_ts_config'::regclass, oid FROM pg_ts_config
    ) object
    CROSS JOIN LATERAL pg_identify_object(object.catalog, object.oid, 0) identity
    WHERE object.oid >= 16384 AND NOT EXISTS (
      SELECT FROM pg_depend WHERE classid = object.catalog AND objid = object.oid AND deptype = 'e'
    )`,

  comments: `
    SELECT classoid || ' ' || objoid || ' ' || objsubid AS address, description AS text
    FROM pg_description WHERE objoid >= 16384`,

  dependencies: `
    SELECT classid || ' ' || objid || ' ' || objsubid AS object, deptype AS kind,
      refclassid || ' ' || refobjid || ' ' || refobjsubid AS uses
    FROM pg_depend WHERE objid >= 16384 AND refobjid >= 16384`,
};
