/*
 * Turns rows about types, routines, schemas, extensions, default privileges and other objects into
 * schema objects and adds them to the `Reading` passed in. That one object supplies the rows,
 * tells which schemas are selected, makes addresses from oids and takes the results. Each object
 * starts with an empty `uses` map of its own, which nothing here fills.
 */
import type { SchemaObject } from "../model.ts";
import { qualifiedName, quoteIdentifier } from "../names.ts";
import type { Reading } from "./reading.ts";
import type { RoutineRow, TypeRow } from "./rows.ts";

export function readTypes(reading: Reading): void {
  for (const row of reading.rows.types) {
    if (!reading.isSelected(row.schema)) continue;
    const address = reading.address("type", row.oid);
    // The checks of a domain are no objects of their own, so the domain is added under their
    // addresses as well as its own.
    const checks = row.checks.map(({ oid }) => reading.address("constraint", oid));
    reading.add(toType(row), address, ...checks);
  }
}

function toType(row: TypeRow): SchemaObject {
  const target = qualifiedName(row.schema, row.name);
  const { owner, grants } = row;
  const common = { target, owner, grants, uses: new Map<string, boolean>(), names: [target] };
  if (row.kind === "e") {
    const { labels, labelAges, changedLabels } = row;
    return { ...common, kind: "enum", labels, labelAges, changedLabels };
  }
  // Whatever is neither `e` nor `c` is read as a domain below.
  if (row.kind === "c") return { ...common, kind: "composite", attributes: row.attributes };
  const checks = row.checks.map(({ name, definition }) => [name, definition]);
  return {
    ...common,
    kind: "domain",
    baseType: row.baseType,
    isRequired: row.isRequired,
    default: row.default,
    checks: Object.fromEntries(checks) as Record<string, string>,
  };
}

export function readRoutines(reading: Reading): void {
  for (const row of reading.rows.routines) {
    if (reading.isSelected(row.schema))
      reading.add(toRoutine(row), reading.address("proc", row.oid));
  }
}

/**
 * The argument types are part of the target, so overloads stay apart: f(integer) and f(integer,
 * text) are two objects. White space at the end of a definition is cut and cannot count as a
 * difference.
 */
function toRoutine(row: RoutineRow): SchemaObject {
  return {
    kind: row.kind === "f" ? "function" : "procedure",
    target: `${qualifiedName(row.schema, row.name)}(${row.argumentTypes.join(", ")})`,
    uses: new Map(),
    owner: row.owner,
    grants: row.grants,
    definition: row.definition.trimEnd(),
    signature: `(${row.arguments}) ${row.result}`,
    language: row.language,
  };
}

const privilegeObjects: Record<string, string> = {
  r: "TABLES",
  S: "SEQUENCES",
  f: "FUNCTIONS",
  T: "TYPES",
  n: "SCHEMAS",
};

export function readOthers(reading: Reading): void {
  const { schemas, extensions, defaultPrivileges, others } = reading.rows;
  for (const { oid, name, owner, grants } of schemas) {
    if (!reading.isSelected(name)) continue;
    const isBuiltIn = name === "public";
    reading.add(
      {
        kind: "schema",
        target: quoteIdentifier(name),
        uses: new Map(),
        owner: isBuiltIn ? undefined : owner,
        grants,
      },
      reading.address("namespace", oid),
    );
  }
  for (const { oid, name, schema, version } of extensions) {
    if (!reading.isSelected(schema)) continue;
    const target = quoteIdentifier(name);
    reading.add(
      { kind: "extension", target, uses: new Map(), schema, version },
      reading.address("extension", oid),
    );
  }
  for (const { role, schema, kind, grants } of defaultPrivileges) {
    // Without a schema, default privileges hold for the whole database, so no selection leaves
    // them out. Apart from quoting, role app, schema sales and kind r give FOR ROLE app IN SCHEMA
    // sales ON TABLES.
    if (schema !== null && !reading.isSelected(schema)) continue;
    const place = schema === null ? "" : ` IN SCHEMA ${quoteIdentifier(schema)}`;
    // A letter that the table above lacks goes into the target as it is.
    const objects = privilegeObjects[kind] ?? kind;
    reading.add({
      kind: "defaultPrivileges",
      target: `FOR ROLE ${quoteIdentifier(role)}${place} ON ${objects}`,
      uses: new Map(),
      role,
      schema,
      objects,
      grants,
    });
  }
  for (const { type, schema, name } of others) {
    if (schema !== null && !reading.isSelected(schema)) continue;
    reading.add({ kind: "other", target: `${type} ${name}`, uses: new Map() });
  }
}
