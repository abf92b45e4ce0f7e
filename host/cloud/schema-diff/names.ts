import type { SchemaObject, SchemaObjectName } from "./model.ts";

export function quoteIdentifier(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}

export function quoteLiteral(text: string): string {
  return `'${text.replaceAll("'", "''")}'`;
}

export function qualifiedName({ schemaName, escapedName }: SchemaObjectName): string {
  return `${quoteIdentifier(schemaName)}.${escapedName}`;
}

/** What matches an object with its partner. The parts of a table are unique within it only. */
export function objectIdentifier(object: SchemaObject): string {
  switch (object.kind) {
    case "namedSchema":
    case "column":
    case "checkConstraint":
      return object.name;
    case "policy":
      return object.escapedName;
    case "tablePrivilege":
      return `${object.grantee || "PUBLIC"}:${object.privilege}`;
    case "index":
      return `${quoteIdentifier(object.owningRelName.schemaName)}.${quoteIdentifier(object.name)}`;
    case "foreignKeyConstraint":
    case "trigger":
      return `${qualifiedName(object.owningTable)}-${object.escapedName}`;
    default:
      return qualifiedName(object.name);
  }
}

export function identifiersOf(objects: SchemaObject[]): Set<string> {
  return new Set(objects.map(objectIdentifier));
}

export function byIdentifier<T extends SchemaObject>(objects: T[]): Map<string, T> {
  return new Map(objects.map((object) => [objectIdentifier(object), object]));
}

export const localeOrder = new Intl.Collator("en").compare;

export function inLocaleOrder<T extends SchemaObject>(objects: T[]): T[] {
  return objects.toSorted((a, b) => localeOrder(objectIdentifier(a), objectIdentifier(b)));
}
