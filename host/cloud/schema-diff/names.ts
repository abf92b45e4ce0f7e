/*
 * Builds the quoted SQL names, the ids and the readable descriptions of database objects. Ids and
 * descriptions both take their first word from one table of keywords, and targets are expected to
 * be quoted already.
 */
import type { Kind, SchemaObject } from "./model.ts";

export function quoteIdentifier(name: string): string {
  // A quote within the name is doubled, or it would end the identifier early: a"b becomes "a""b".
  return `"${name.replaceAll('"', '""')}"`;
}

export function quoteLiteral(text: string): string {
  return `'${text.replaceAll("'", "''")}'`;
}

export function qualifiedName(schema: string, name: string): string {
  return `${quoteIdentifier(schema)}.${quoteIdentifier(name)}`;
}

export function roleName(role: string | null): string {
  // PUBLIC stays without quotes, as with them it would name a role.
  return role === null ? "PUBLIC" : quoteIdentifier(role);
}

/** What SQL calls them, where it has a word. */
export const keywords: Record<Kind, string> = {
  schema: "SCHEMA",
  extension: "EXTENSION",
  enum: "TYPE",
  composite: "TYPE",
  domain: "DOMAIN",
  function: "FUNCTION",
  procedure: "PROCEDURE",
  sequence: "SEQUENCE",
  identitySequence: "SEQUENCE",
  sequenceOwner: "SEQUENCE OWNER",
  table: "TABLE",
  column: "COLUMN",
  default: "DEFAULT",
  partition: "PARTITION",
  index: "INDEX",
  indexPartition: "INDEX PARTITION",
  constraint: "CONSTRAINT",
  trigger: "TRIGGER",
  rule: "RULE",
  policy: "POLICY",
  view: "VIEW",
  materializedView: "MATERIALIZED VIEW",
  statistics: "STATISTICS",
  defaultPrivileges: "DEFAULT PRIVILEGES",
  other: "OBJECT",
};

/**
 * Kinds that share a keyword share their ids: an enum and a composite type with the same target
 * both give "TYPE" and that target.
 */
export function idOf({ kind, target }: Pick<SchemaObject, "kind" | "target">): string {
  return `${keywords[kind]} ${target}`;
}

/**
 * The table comes in quoted and qualified, the column's name raw.
 */
export const columnId = (table: string, name: string) =>
  idOf({ kind: "column", target: `${table}.${quoteIdentifier(name)}` });

/** For the beginning of a message. */
export function describeObject(object: SchemaObject): string {
  const name =
    object.kind === "column"
      ? `${quoteIdentifier(object.name)} of ${object.table}`
      : object.target.replace('" ON "', '" of "');
  const keyword = keywords[object.kind];
  // For column "price" of "public"."products" this gives: Column "price" of "products". Other
  // schemas stay visible.
  return `${keyword[0]}${keyword.slice(1).toLowerCase()} ${name.replaceAll('"public".', "")}`;
}
