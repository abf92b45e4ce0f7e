import type { ClientBase } from "pg";
import { z } from "zod";
import { type DataChange, type FindFunctions, findDataChanges } from "../sql/data-changes.ts";
import { timeSettings } from "./catalog/queries.ts";
import type { CatalogRows } from "./catalog/rows.ts";
import { quoteLiteral } from "./names.ts";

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

const noChange = {
  sql: "",
  conversions: [],
  filled: [],
  read: [],
  keys: [],
  compared: [],
  named: [],
  isGeneral: false,
  counter: null,
  isCounterUsed: false,
  countedColumn: null,
  added: [],
};

/**
 * With each change goes what its table is at that moment, and by which settings it reads times. A role that may
 * not note it goes on.
 */
function noteChange(change: DataChange): string {
  const { table, countedColumn, added } = change;
  const name = quoteLiteral(table);
  // That function fails for a missing table, which ALTER TABLE IF EXISTS does not.
  const changed = countedColumn
    ? `CASE WHEN to_regclass(${name}) IS NOT NULL THEN pg_get_serial_sequence(${name}, ${quoteLiteral(countedColumn)}) END`
    : name;
  return `DO ${quoteLiteral(`
DECLARE
  path text := current_setting('search_path');
  changed regclass := to_regclass(${changed});
BEGIN
  ${createDataChanges}
  PERFORM set_config('search_path', '', true);
  INSERT INTO ${dataChanges} (change, identity, columns)
  SELECT ${quoteLiteral(JSON.stringify(change))}::jsonb || jsonb_build_object('timeSettings', ${timeSettings}, 'firstDefaults', (
    SELECT coalesce(jsonb_object_agg(attnum, jsonb_build_object('default', pg_get_expr(adbin, adrelid), 'value', (attmissingval::text::text[])[1])), '{}')
    FROM pg_attribute LEFT JOIN pg_attrdef ON adrelid = attrelid AND adnum = attnum
    WHERE attrelid = changed AND attidentity = '' AND attgenerated = '' AND attname = ANY (ARRAY[${added.map(quoteLiteral).join(", ")}]::name[])
  )), concat_ws(' ', changed::oid, (SELECT xmin FROM pg_attribute WHERE attrelid = changed AND attnum = -1)),
    json_agg(json_build_array(attnum, attname, format_type(atttypid, atttypmod)))
  FROM pg_attribute WHERE attrelid = changed AND attnum > 0 AND NOT attisdropped HAVING count(*) > 0;
  PERFORM set_config('search_path', path, true);
EXCEPTION WHEN insufficient_privilege THEN NULL;
END`)}`;
}

/** Finds those that may change rows. */
export const functionsQuery = (names: string[]) => `
  SELECT pg_get_functiondef(p.oid) AS definition FROM pg_proc p JOIN pg_language l ON l.oid = prolang
  WHERE lanname IN ('sql', 'plpgsql') AND prokind IN ('f', 'p') AND provolatile = 'v'
    AND proname = ANY (ARRAY[${names.map(quoteLiteral).join(", ")}]::name[])`;

/**
 * Adds a note before each statement that changes rows in a way that the schema does not show. One
 * after a conversion tells which type it has left: what has another by now was converted otherwise. And
 * one after new columns tells what the rows have in them.
 */
export async function withNotedChanges(
  statements: string[],
  findFunctions: FindFunctions = () => Promise.resolve([]),
): Promise<string[]> {
  const created = statements.filter((sql) => /\b(function|procedure)\b/i.test(sql));
  const findAll: FindFunctions = async (names) => [...created, ...(await findFunctions(names))];
  const noted = await Promise.all(
    statements.map(async (sql) => {
      const changes = await findDataChanges(sql, findAll);
      const altered = changes.filter(
        ({ conversions, added }) => conversions.length + added.length > 0,
      );
      const results = altered.map(({ table, added }) => noteChange({ ...noChange, table, added }));
      const notes = changes
        .filter(({ conversions, added }) => conversions.length > 0 || added.length === 0)
        .map((change) => noteChange({ ...change, added: [] }));
      // Where an INSERT stands for it, it creates the table, which is there only afterwards.
      return changes.some((one) => one.sql !== sql) ? [sql, ...notes] : [...notes, sql, ...results];
    }),
  );
  return noted.flat();
}

const valueSchema = z.object({ column: z.string(), using: z.array(z.string()).nullable() });
const firstDefaultSchema = z.object({
  default: z.string().nullable(),
  value: z.string().nullable(),
});
const notedChangeSchema = z.object({
  /** Identifies the change, also in a copy of the database. */
  at: z.string(),
  identity: z.string(),
  columns: z.array(z.tuple([z.number(), z.string(), z.string()])),
  change: z.object({
    sql: z.string(),
    table: z.string().default(""),
    conversions: z.array(valueSchema),
    filled: z.array(valueSchema),
    read: z.array(z.string()),
    keys: z.array(z.string()).default([]),
    compared: z.array(z.string()).default([]),
    named: z.array(z.string()).default([]),
    isGeneral: z.boolean(),
    counter: z.string().nullable().default(null),
    isCounterUsed: z.boolean().default(true),
    /** By the positions of new columns, their first default, and its value unless it differs from row to row. */
    firstDefaults: z.record(z.string(), firstDefaultSchema).default({}),
    timeSettings: z.string().optional(),
  }),
});
export type NotedChange = z.infer<typeof notedChangeSchema>;

/** The same text in every session, whatever its time zone: by it a change is known again. */
const timeOfChange = `rtrim(rtrim(to_char(at AT TIME ZONE 'UTC', 'YYYY-MM-DD HH24:MI:SS.US'), '0'), '.') || '+00'`;

export async function readNotedChanges(client: ClientBase): Promise<NotedChange[]> {
  const { DatabaseError } = await import("pg");
  const { rows } = await client
    .query(
      `SELECT ${timeOfChange} AS at, identity, columns, change FROM ${dataChanges} ORDER BY ${dataChanges}.at`,
    )
    .catch((error: unknown) => {
      // There is no list, or none that this role may read.
      if (error instanceof DatabaseError) return { rows: [] };
      throw error;
    });
  return z.array(notedChangeSchema).catch([]).parse(rows);
}

/** Marks new columns that updates have filled: they are no former ones under new names. */
export function markFilled(rows: CatalogRows, notes: NotedChange[]): CatalogRows {
  const identities = new Map(rows.relations.map(({ oid, identity }) => [oid, identity]));
  const tables = Map.groupBy(notes, ({ identity }) => identity);
  const columns = rows.columns.map((column) => {
    const own = tables.get(identities.get(column.relation) ?? "") ?? [];
    const isNew = own.some(({ change }) => column.position in change.firstDefaults);
    const isFilled = own.some(({ change, columns: places }) => {
      const place = places.find(([position]) => position === column.position);
      return change.filled.some((one) => one.column === place?.[1]);
    });
    return { ...column, isFilled: isNew && isFilled };
  });
  return { ...rows, columns };
}
