import type { SchemaObject } from "../model.ts";
import { idOf, qualifiedName } from "../names.ts";
import type { CatalogRows, ColumnRow, RelationRow } from "./rows.ts";

export interface SchemaSelection {
  /** All schemas when absent. */
  includeSchemas?: string[];
  excludeSchemas?: string[];
}

export function isSelected(
  { includeSchemas, excludeSchemas }: SchemaSelection,
  schema: string,
): boolean {
  return (includeSchemas?.includes(schema) ?? true) && !excludeSchemas?.includes(schema);
}

type CatalogName = "class" | "constraint" | "extension" | "namespace" | "policy" | "proc" | "type";
type OtherCatalogName = "attrdef" | "rewrite" | "statistic_ext" | "trigger";

export interface Relation {
  row: RelationRow;
  target: string;
  columns: ColumnRow[];
}

/** Collects the objects of one database, and what the catalogs call them. */
export class Reading {
  readonly objects = new Map<string, SchemaObject>();
  readonly idsByAddress = new Map<string, string>();
  /** The relations of the selected schemas. */
  readonly relations = new Map<number, Relation>();
  readonly rows: CatalogRows;
  readonly #selection: SchemaSelection;
  /** The relations of all schemas. */
  readonly #relations = new Map<number, Relation>();
  readonly #comments: Map<string, string>;

  constructor(rows: CatalogRows, selection: SchemaSelection) {
    this.rows = rows;
    this.#selection = selection;
    this.#comments = new Map(rows.comments.map(({ address, text }) => [address, text]));
    for (const row of rows.relations) {
      const relation = { row, target: qualifiedName(row.schema, row.name), columns: [] };
      this.#relations.set(row.oid, relation);
      if (this.isSelected(row.schema)) this.relations.set(row.oid, relation);
    }
    for (const column of rows.columns) this.#relations.get(column.relation)?.columns.push(column);
  }

  isSelected(schema: string): boolean {
    return isSelected(this.#selection, schema);
  }

  address(catalog: CatalogName | OtherCatalogName, oid: number, part = 0): string {
    return `${this.rows.server[0]?.catalogs[`pg_${catalog}`]} ${oid} ${part}`;
  }

  comment(address: string): string | undefined {
    return this.#comments.get(address);
  }

  /** The first address is that of the object itself, the others belong to what it consists of. */
  add(object: SchemaObject, ...addresses: string[]): void {
    const id = idOf(object);
    this.objects.set(id, object);
    for (const address of addresses) this.idsByAddress.set(address, id);
    const comment = addresses[0] && this.comment(addresses[0]);
    if (comment && object.kind !== "extension")
      object.comments = { ...object.comments, [id]: comment };
  }

  /** The name of a relation, which may belong to a schema that is not selected. */
  nameOf(relation: number): string {
    return this.#relations.get(relation)?.target ?? "";
  }

  /** The names of a relation's columns by their numbers. */
  columnNames(relation: number, positions: number[] | null): string[] {
    const names = new Map(
      this.#relations.get(relation)?.columns.map(({ position, name }) => [position, name]),
    );
    return (positions ?? []).map((position) => names.get(position) ?? "");
  }
}
