import type { ClientBase } from "pg";
import { z } from "zod";
import { type DataChange, findDataChanges } from "../sql/data-changes.ts";
import type { Catalog } from "./catalog/read-catalog.ts";
import { type CatalogRows, tablesOf } from "./catalog/rows.ts";
import type { Column } from "./model.ts";
import { columnId, idOf, qualifiedName, quoteIdentifier, quoteLiteral } from "./names.ts";

// A schema does not tell what happened to the rows: whether 30.00 became 30 or 3000 when a price got
// another type. So whoever runs SQL keeps those statements in the database itself, in their own
// transaction. There they stay true when the database goes back in time.

export const dataChanges = "morvint_studio.data_changes";
export const createDataChanges = `
  CREATE SCHEMA IF NOT EXISTS morvint_studio;
  CREATE TABLE IF NOT EXISTS ${dataChanges} (
    at timestamptz PRIMARY KEY DEFAULT clock_timestamp(), change jsonb NOT NULL, identity text NOT NULL, columns jsonb NOT NULL
  );
  COMMENT ON TABLE ${dataChanges} IS 'What happened to the rows since the last migration to production. By it Morvint Studio knows how values were converted.';`;

/** With each change goes what its table is at that moment. A role that may not note it goes on. */
function noteChange({ table, ...change }: DataChange): string {
  return `DO ${quoteLiteral(`
DECLARE
  path text := current_setting('search_path');
  changed regclass := to_regclass(${quoteLiteral(table)});
BEGIN
  ${createDataChanges}
  PERFORM set_config('search_path', '', true);
  INSERT INTO ${dataChanges} (change, identity, columns)
  SELECT ${quoteLiteral(JSON.stringify(change))}, concat_ws(' ', changed::oid, (SELECT xmin FROM pg_attribute WHERE attrelid = changed AND attnum = -1)),
    json_agg(json_build_array(attnum, attname, format_type(atttypid, atttypmod)))
  FROM pg_attribute WHERE attrelid = changed AND attnum > 0 AND NOT attisdropped HAVING count(*) > 0;
  PERFORM set_config('search_path', path, true);
EXCEPTION WHEN insufficient_privilege THEN NULL;
END`)}`;
}

/** Adds a note before each statement that changes rows in a way that the schema does not show. */
export async function withNotedChanges(statements: string[]): Promise<string[]> {
  const noted = await Promise.all(
    statements.map(async (sql) => [...(await findDataChanges(sql)).map(noteChange), sql]),
  );
  return noted.flat();
}

const notedChangeSchema = z.object({
  /** It identifies the change, also in a copy of the database. */
  at: z.string(),
  identity: z.string(),
  columns: z.array(z.tuple([z.number(), z.string(), z.string()])),
  change: z.object({
    sql: z.string(),
    conversions: z.array(z.object({ column: z.string(), using: z.array(z.string()).nullable() })),
    filled: z.array(z.string()),
    read: z.array(z.string()),
    isGeneral: z.boolean(),
  }),
});
export type NotedChange = z.infer<typeof notedChangeSchema>;

export async function readNotedChanges(client: ClientBase): Promise<NotedChange[]> {
  const { DatabaseError } = await import("pg");
  const { rows } = await client
    .query(
      `SELECT at::text, identity, columns, change FROM ${dataChanges} ORDER BY ${dataChanges}.at`,
    )
    .catch((error: unknown) => {
      // There is no list, or none that this role may read.
      if (error instanceof DatabaseError) return { rows: [] };
      throw error;
    });
  return z.array(notedChangeSchema).catch([]).parse(rows);
}

export interface KnownConversion {
  /** An SQL expression, or null for what a plain change of the type does. */
  value: string | null;
  /** Values were also changed apart from that. */
  isDoubtful: boolean;
}

/** A change that a migration does not repeat. */
export interface LeftOutChange {
  at: string;
  /** Without rows in it, nobody has to know. */
  table: string;
  text: string;
}

/** What development has done to the rows of the tables that both databases have. */
export class NotedChanges {
  readonly #changes: Map<string, NotedChange[]>;
  readonly #old: Catalog;
  readonly #next: Catalog;

  constructor(changes: NotedChange[], rows: CatalogRows, old: Catalog, next: Catalog) {
    const byIdentity = Map.groupBy(changes, ({ identity }) => identity);
    this.#changes = new Map(
      tablesOf(rows).map(({ identity, schema, name }) => [
        qualifiedName(schema, name),
        byIdentity.get(identity) ?? [],
      ]),
    );
    this.#old = old;
    this.#next = next;
  }

  /** Returns how development has given a column its type, over what production has. */
  conversionOf(
    old: Column,
    next: Column,
    nameOf: (column: Column) => string,
  ): KnownConversion | undefined {
    let value: string | null | undefined;
    let isDoubtful = false;
    for (const { change, columns } of this.#changes.get(next.table) ?? []) {
      const [, name, type] = columns.find(([position]) => position === next.position) ?? [];
      if (change.filled.includes(name ?? "") && change.isGeneral) isDoubtful = true;
      const conversion = change.conversions.find(({ column }) => column === name);
      if (!conversion || (value === undefined && type !== old.type)) continue;
      // By then it may have got another type without an expression of its own.
      const before =
        type === old.type && !value ? nameOf(old) : `(${value ?? nameOf(old)})::${type}`;
      value ??= null;
      if (!conversion.using) continue;
      const parts = conversion.using.map((part, index) => {
        if (index % 2 === 0) return part;
        if (part === name) return before;
        const other = this.#find(next.table, columns, part);
        return other.old && other.old.type === other.next?.type ? nameOf(other.old) : undefined;
      });
      if (parts.includes(undefined)) return undefined;
      value = parts.join("");
    }
    return value === undefined ? undefined : { value, isDoubtful };
  }

  /** Finds a column that had this name at the time of a change. */
  #find(
    table: string,
    columns: NotedChange["columns"],
    name: string,
  ): { old: Column | undefined; next: Column | undefined; type: string | undefined } {
    const [position, , type] = columns.find(([, other]) => other === name) ?? [];
    const columnOf = (catalog: Catalog, id: string) => {
      const object = catalog.get(id);
      return object?.kind === "column" ? object : undefined;
    };
    const parent = this.#next.get(idOf({ kind: "table", target: table }));
    const next = (parent?.kind === "table" ? parent.columns : [])
      .map((id) => columnOf(this.#next, id))
      .find((column) => column?.position === position);
    return { old: columnOf(this.#old, columnId(table, next?.name ?? name)), next, type };
  }

  /** Returns what a migration leaves out, with the table of production whose rows may need it. */
  leftOut(): LeftOutChange[] {
    return [...this.#changes].flatMap(([table, changes]) => {
      if (!this.#old.has(idOf({ kind: "table", target: table }))) return [];
      return changes.flatMap(({ at, change, columns }) => {
        const find = (name: string) => this.#find(table, columns, name);
        const text = describeLeftOut(change, table.replace('"public".', ""), find);
        return text === undefined ? [] : [{ at, table, text }];
      });
    });
  }
}

function describeLeftOut(
  { sql, conversions, filled, read, isGeneral }: NotedChange["change"],
  table: string,
  find: (name: string) => { old?: Column; next?: Column; type?: string },
): string | undefined {
  const isEmpty = (name: string) => find(name).next !== undefined && !find(name).old;
  const isGone = (name: string) => find(name).old !== undefined && !find(name).next;
  // Cents that stay integers, for example: the schema shows nothing of it.
  const keepsType = ({ column, using }: (typeof conversions)[number]) => {
    const { old, next, type } = find(column);
    return using !== null && old?.type === type && next?.type === type;
  };
  const isVisible = conversions.length > 0 && !conversions.some(keepsType);
  const isOver = filled.length > 0 && !filled.some((name) => find(name).next);
  const empty = filled.filter(isEmpty);
  if (isVisible || isOver || (empty.length === 0 && !isGeneral)) return undefined;

  const gone = read.filter(isGone);
  const list = (names: string[]) => [...new Set(names)].map(quoteIdentifier).join(", ");
  return [
    empty.length > 0
      ? `${list(empty)} of ${table} will be empty in production. A migration does not repeat the statement that has filled the rows of development:`
      : "A migration does not repeat this statement, which has changed rows of development:",
    sql.length > 500 ? `${sql.slice(0, 500)} …` : sql,
    gone.length > 0
      ? `It needs ${list(gone)}, which this migration drops with all values. To keep them, add that column to development again, migrate, run the statement in production, and drop the column after that.`
      : "If the rows of production need it too, run it there after the migration.",
  ].join("\n");
}
