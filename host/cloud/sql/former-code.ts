import type { Node } from "libpg-query";
import { parseSql } from "./parse-sql.ts";

/**
 * Whether code that was written for the schema before the statements may fail after them, or get wrong
 * results: what it names is gone or has another type, or the rows that it adds lack a value. A new rule for
 * values, such as a check, does not count.
 */
export async function breaksFormerCode(statements: string[]): Promise<boolean> {
  const change = new SchemaChange();
  for (const sql of statements)
    // What the parser does not know yet, such as a virtual column, only adds something.
    for (const { tree } of await parseSql(sql).catch(() => [])) change.add(tree);
  return change.isBreaking;
}

const usedByCode = new Set(
  ["TABLE", "VIEW", "MATVIEW", "FUNCTION", "COLUMN"].map((kind) => `OBJECT_${kind}`),
);

type AlterTableCmd = Extract<Node, { AlterTableCmd: unknown }>["AlterTableCmd"];
type ColumnDef = Extract<Node, { ColumnDef: unknown }>["ColumnDef"];

class SchemaChange {
  #breaks = false;
  /** Tables, views and functions, of which former code knows nothing, or which are there again. */
  readonly #created = new Set<string>();
  readonly #dropped = new Set<string>();
  readonly #newColumns = new Map<string, { isRequired: boolean; isFilled: boolean }>();
  /** Older columns that a new row gets no value for any more. */
  readonly #withoutDefault = new Set<string>();

  get isBreaking(): boolean {
    return (
      this.#breaks ||
      this.#withoutDefault.size > 0 ||
      [...this.#dropped].some((name) => !this.#created.has(name)) ||
      [...this.#newColumns.values()].some(({ isRequired, isFilled }) => isRequired && !isFilled)
    );
  }

  add(tree: Node): void {
    const created = nameOfCreated(tree);
    if (created) this.#created.add(created);
    // A value of an enum has another name.
    if ("AlterEnumStmt" in tree && tree.AlterEnumStmt.oldVal) this.#breaks = true;
    if ("DropStmt" in tree && usedByCode.has(tree.DropStmt.removeType ?? ""))
      for (const object of tree.DropStmt.objects ?? []) this.#dropped.add(nameOfDropped(object));
    if ("RenameStmt" in tree) {
      const { renameType = "", relation, subname } = tree.RenameStmt;
      const table = relation?.relname ?? "";
      const isNew = this.#created.has(table) || this.#newColumns.has(`${table}.${subname}`);
      if (usedByCode.has(renameType) && !isNew) this.#breaks = true;
    }
    if (!("AlterTableStmt" in tree)) return;
    const { relation, cmds = [] } = tree.AlterTableStmt;
    const table = relation?.relname ?? "";
    if (this.#created.has(table)) return;
    for (const command of cmds)
      if ("AlterTableCmd" in command) this.#alterColumn(table, command.AlterTableCmd);
  }

  #alterColumn(table: string, { subtype, name, def }: AlterTableCmd): void {
    if (subtype === "AT_AddColumn" && def && "ColumnDef" in def) {
      this.#newColumns.set(`${table}.${def.ColumnDef.colname}`, readColumn(def.ColumnDef));
      return;
    }
    const column = `${table}.${name}`;
    const isFilled = subtype === "AT_AddIdentity" || (subtype === "AT_ColumnDefault" && !!def);
    const isEmptied = subtype === "AT_DropIdentity" || (subtype === "AT_ColumnDefault" && !def);
    const added = this.#newColumns.get(column);
    if (added) {
      if (isFilled || isEmptied) added.isFilled = isFilled;
      if (subtype === "AT_SetNotNull") added.isRequired = true;
      return;
    }
    if (isFilled) this.#withoutDefault.delete(column);
    if (isEmptied) this.#withoutDefault.add(column);
    if (/^AT_(DropColumn|AlterColumnType|SetNotNull)$/.test(subtype ?? "")) this.#breaks = true;
  }
}

function readColumn({ constraints = [], typeName }: ColumnDef) {
  const kinds = constraints.map((one) => ("Constraint" in one && one.Constraint.contype) || "");
  return {
    isRequired: kinds.some((kind) => /^CONSTR_(NOTNULL|PRIMARY)$/.test(kind)),
    isFilled:
      kinds.some((kind) => /^CONSTR_(DEFAULT|IDENTITY|GENERATED)$/.test(kind)) ||
      lastName(typeName?.names).includes("serial"),
  };
}

function nameOfCreated(tree: Node): string | undefined {
  if ("CreateStmt" in tree) return tree.CreateStmt.relation?.relname;
  if ("ViewStmt" in tree) return tree.ViewStmt.view?.relname;
  if ("CreateTableAsStmt" in tree) return tree.CreateTableAsStmt.into?.rel?.relname;
  return "CreateFunctionStmt" in tree ? lastName(tree.CreateFunctionStmt.funcname) : undefined;
}

function nameOfDropped(object: Node): string {
  if ("List" in object) return lastName(object.List.items);
  return "ObjectWithArgs" in object ? lastName(object.ObjectWithArgs.objname) : "";
}

function lastName(names: Node[] = []): string {
  const last = names.at(-1);
  return (last && "String" in last && last.String.sval) || "";
}
