/*
 * Holds the catalog queries for tables and their parts: columns, check constraints, policies and
 * privileges. They share one condition on ordinary and partitioned tables outside system schemas
 * and extensions, so the parts belong to the same set of tables that the main query lists. Absent
 * expressions are returned as empty texts, which the comparison of tables relies on.
 */
import {
  functionDependencies,
  isUserRelation,
  objectName,
  quoted,
  relationName,
  sequenceOptions,
} from "./fragments.ts";

// The parts of all tables are read at once and matched by "tableOid": a query for each table would
// cost a round trip to a remote server each.

const isUserTable = `t.relkind IN ('r', 'p') AND ${isUserRelation("t")}`;

/**
 * The partition key is empty for a table that is not partitioned, and forValues is empty for one
 * that is not a partition. A table without a parent survives the left join and gets a null
 * parentTable.
 */
export const tablesQuery = `
  SELECT t.oid AS "tableOid", 'table' AS kind, ${objectName("t.relnamespace", "t.relname")} AS name,
    t.relreplident AS "replicaIdentity",
    t.relrowsecurity AS "rlsEnabled", t.relforcerowsecurity AS "rlsForced",
    coalesce(pg_get_partkeydef(t.oid), '') AS "partitionKeyDef",
    ${relationName("parent.inhparent")} AS "parentTable",
    coalesce(pg_get_expr(t.relpartbound, t.oid), '') AS "forValues"
  FROM pg_class t
  LEFT JOIN pg_inherits parent ON parent.inhrelid = t.oid
  WHERE ${isUserTable}`;

/**
 * Postgres keeps defaults and generation expressions in the same catalog, so attgenerated decides
 * which field receives the text: DEFAULT 0 fills default and leaves generationExpression empty,
 * while a stored expression does the reverse. Identity is null for tables that inherit, partitions
 * included. The order by attnum is the order in which the columns reach the model.
 */
export const columnsQuery = `
  SELECT t.oid AS "tableOid", 'column' AS kind, a.attname AS name,
    format_type(a.atttypid, a.atttypmod) AS type,
    (SELECT ${objectName("collnamespace", "collname")} FROM pg_collation WHERE oid = a.attcollation) AS collation,
    CASE WHEN a.attgenerated = '' THEN coalesce(pg_get_expr(d.adbin, d.adrelid), '') ELSE '' END AS default,
    a.attgenerated = 's' AS "isGenerated",
    CASE WHEN a.attgenerated = 's' THEN pg_get_expr(d.adbin, d.adrelid) ELSE '' END AS "generationExpression",
    NOT a.attnotnull AS "isNullable",
    CASE WHEN a.attidentity <> '' AND NOT EXISTS (SELECT FROM pg_inherits WHERE inhrelid = t.oid) THEN (
      SELECT json_build_object('type', a.attidentity, 'options', ${sequenceOptions("s")})
      FROM pg_depend owned
      JOIN pg_sequence s ON s.seqrelid = owned.objid
      WHERE owned.classid = 'pg_class'::regclass AND owned.deptype = 'i'
        AND owned.refclassid = 'pg_class'::regclass AND owned.refobjid = t.oid AND owned.refobjsubid = a.attnum
    ) END AS identity
  FROM pg_class t
  JOIN pg_attribute a ON a.attrelid = t.oid AND a.attnum > 0 AND NOT a.attisdropped
  LEFT JOIN pg_attrdef d ON d.adrelid = t.oid AND d.adnum = a.attnum
  WHERE ${isUserTable}
  ORDER BY t.oid, a.attnum`;

/**
 * Only constraints declared on the table itself are read; those purely inherited come with the
 * parent. The flag connoinherit is reversed to give isInheritable.
 */
export const checkConstraintsQuery = `
  SELECT t.oid AS "tableOid", 'checkConstraint' AS kind, c.conname AS name,
    pg_get_expr(c.conbin, c.conrelid) AS expression,
    c.convalidated AS "isValid", NOT c.connoinherit AS "isInheritable",
    ${functionDependencies("pg_constraint", "c.oid")} AS "dependsOnFunctions"
  FROM pg_constraint c
  JOIN pg_class t ON t.oid = c.conrelid
  WHERE c.contype = 'c' AND c.conislocal AND ${isUserTable}`;

/**
 * Role 0 in polroles means everyone and has no row among the roles, so it is written as PUBLIC. A
 * missing USING or WITH CHECK expression becomes an empty text, which the policy comparison treats
 * as absent.
 */
export const policiesQuery = `
  SELECT t.oid AS "tableOid", 'policy' AS kind, ${quoted("p.polname")} AS "escapedName",
    p.polpermissive AS "isPermissive", p.polcmd AS cmd,
    ARRAY(
      SELECT CASE WHEN role = 0 THEN 'PUBLIC' ELSE pg_get_userbyid(role)::text END
      FROM unnest(p.polroles) role
    ) AS "appliesTo",
    coalesce(pg_get_expr(p.polwithcheck, p.polrelid), '') AS "checkExpression",
    coalesce(pg_get_expr(p.polqual, p.polrelid), '') AS "usingExpression",
    ${functionDependencies("pg_policy", "p.oid")} AS "dependsOnFunctions"
  FROM pg_policy p
  JOIN pg_class t ON t.oid = p.polrelid
  WHERE ${isUserTable}`;

/**
 * A table whose privileges were never changed has a null relacl, which expands to no rows. What
 * the owner holds is left out. Grants to PUBLIC have the grantee 0, match no role and get an empty
 * grantee.
 */
export const privilegesQuery = `
  SELECT t.oid AS "tableOid", 'tablePrivilege' AS kind, coalesce(role.rolname, '') AS grantee,
    acl.privilege_type AS privilege, acl.is_grantable AS "isGrantable"
  FROM pg_class t
  CROSS JOIN aclexplode(t.relacl) acl
  LEFT JOIN pg_roles role ON role.oid = acl.grantee
  WHERE acl.grantee <> t.relowner AND ${isUserTable}`;
