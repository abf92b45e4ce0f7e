// Pieces of SQL from which the catalog queries build the records of the model. Their arguments are
// SQL expressions written in this folder, never values from outside.

export const quoted = (name: string) => `('"' || replace(${name}, '"', '""') || '"')`;

const schemaName = (namespace: string) =>
  `(SELECT nspname FROM pg_namespace WHERE oid = ${namespace})`;

/** A `SchemaObjectName`. */
export const objectName = (namespace: string, name: string, suffix = "''") =>
  `json_build_object('schemaName', ${schemaName(namespace)}, 'escapedName', ${quoted(name)} || ${suffix})`;

/** The `SchemaObjectName` of a table, view, index or sequence; null for an oid that is null. */
export const relationName = (oid: string) =>
  `(SELECT ${objectName("named.relnamespace", "named.relname")} FROM pg_class named WHERE named.oid = ${oid})`;

export const routineName = (oid: string) => {
  const argumentList = "'(' || pg_get_function_identity_arguments(named.oid) || ')'";
  return `(SELECT ${objectName("named.pronamespace", "named.proname", argumentList)} FROM pg_proc named WHERE named.oid = ${oid})`;
};

/** The names of the functions that an object of the given catalog depends on. */
export const functionDependencies = (catalog: string, oid: string) => `to_json(ARRAY(
  SELECT ${routineName("used.refobjid")}
  FROM (
    SELECT DISTINCT refobjid FROM pg_depend
    WHERE classid = '${catalog}'::regclass AND objid = ${oid}
      AND refclassid = 'pg_proc'::regclass AND deptype = 'n'
  ) used
))`;

export const inUserSchema = (namespace: string) => `${namespace} IN (
  SELECT oid FROM pg_namespace
  WHERE nspname NOT IN ('pg_catalog', 'information_schema') AND nspname !~ '^pg_(toast|temp)'
)`;

export const notFromExtension = (catalog: string, oid: string) => `NOT EXISTS (
  SELECT FROM pg_depend WHERE classid = '${catalog}'::regclass AND objid = ${oid} AND deptype = 'e'
)`;

/** For a row of pg_class. */
export const isUserRelation = (alias: string) =>
  `${inUserSchema(`${alias}.relnamespace`)} AND ${notFromExtension("pg_class", `${alias}.oid`)}`;

/** For a row of pg_sequence. The numbers are texts, since JSON would round them. */
export const sequenceOptions = (alias: string) => `json_build_object(
  'startValue', ${alias}.seqstart::text, 'increment', ${alias}.seqincrement::text,
  'maxValue', ${alias}.seqmax::text, 'minValue', ${alias}.seqmin::text,
  'cacheSize', ${alias}.seqcache::text, 'cycle', ${alias}.seqcycle
)`;
