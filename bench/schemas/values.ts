/*
 * Checks that a migration keeps the values of production's columns. First readValues() records
 * what each column should hold afterwards, with the conversions done in development already
 * applied; after the migration findLostValues() reads the columns again and describes the
 * differences. Columns are followed through development, by a key that survives renaming, because
 * production shows only names. This needs a state of development from before the changes and one
 * from after them.
 */
import type { HandmadeDatabase } from "./database.ts";

/** What identifies a column while it is renamed, and what its values are called. */
interface DevelopmentColumn {
  /**
   * The oid of the table and the number of the column, such as "16390 2". Renaming either changes
   * neither number.
   */
  key: string;
  table: string;
  name: string;
  /**
   * Labels by the oid of the enum value, which stays when a label is renamed.
   */
  labels: Record<string, string>;
}

interface ProductionColumn {
  table: string;
  name: string;
  type: string;
  /**
   * Written as text and sorted, because rows have no order of their own to compare by.
   */
  values: string[];
  /** The last number that the column has got by itself. */
  counter: number;
}

export type DevelopmentState = Map<string, DevelopmentColumn>;

export async function readDevelopment(database: HandmadeDatabase): Promise<DevelopmentState> {
  const columns = await database.rows<DevelopmentColumn>(`
    SELECT c.oid || ' ' || a.attnum AS key, format('%I', c.relname) AS table, format('%I', a.attname) AS name,
      (SELECT coalesce(json_object_agg(e.oid, enumlabel), '{}') FROM pg_enum e WHERE enumtypid = atttypid) AS labels
    FROM pg_class c JOIN pg_attribute a ON a.attrelid = c.oid AND a.attnum > 0 AND NOT a.attisdropped
    WHERE c.relkind IN ('r', 'p') AND c.relnamespace = 'public'::regnamespace AND attgenerated = ''`);
  return new Map(columns.map((column) => [column.key, column]));
}

/** As they have to be after the migration. */
export async function readValues(
  database: HandmadeDatabase,
  development: HandmadeDatabase,
  was: DevelopmentState,
): Promise<ProductionColumn[]> {
  const columns: ProductionColumn[] = [];
  const is = await readDevelopment(development);
  for (const { name: table, columns: list } of await database.tables()) {
    for (const { name, type } of list) {
      // Since the last migration production still has the old names, so the name leads to the
      // column as development had it then.
      const old = findByName(was, { table, name });
      // Differs from the old column only if that was dropped and another made under its name.
      const next = old && successorOf(old, findByName(is, old), was);
      // A conversion may be noted under the old column or under the one that replaced it; the old
      // one's goes first.
      const [conversion] = [old, next].flatMap(
        (column) => development.conversions.get(column?.key ?? "") ?? [],
      );
      const { type: newType, valueOf } = conversion ?? {
        type,
        valueOf: (column: string) => column,
      };
      // The server computes the converted values from production's present rows, without changing
      // them.
      const values = await valuesOf(database, table, `(${valueOf(name)})::text`);
      columns.push({
        table,
        name,
        type: newType,
        values,
        counter: await counterOf(database, table, name),
      });
    }
  }
  return columns;
}

const findByName = (state: DevelopmentState, { table, name }: { table: string; name: string }) =>
  [...state.values()].find((column) => column.table === table && column.name === name);

async function valuesOf(database: HandmadeDatabase, table: string, value: string) {
  // array_agg gives null for an empty table. The "C" collation makes the order independent of the
  // database's locale.
  const [row] = await database.rows<{ values: string[] | null }>(
    `SELECT array_agg(value ORDER BY value COLLATE "C") AS values FROM (SELECT ${value} AS value FROM ${table}) AS row`,
  );
  return row?.values ?? [];
}

/** Zero before the first number, and for a column without a sequence. */
async function counterOf(database: HandmadeDatabase, table: string, name: string): Promise<number> {
  // Finds the sequence through the column's default, as for serial, or through the internal
  // dependency of an identity column. A sequence that hasn't been used has no last value, hence
  // the zero.
  const [row] = await database.rows<{ last: number }>(`
    SELECT coalesce(max(pg_sequence_last_value(s.oid)), 0)::int AS last
    FROM pg_attribute a LEFT JOIN pg_attrdef f ON f.adrelid = attrelid AND f.adnum = attnum
    JOIN pg_depend d ON (d.objid = f.oid AND d.deptype = 'n') OR (d.refobjid = attrelid AND d.refobjsubid = attnum AND d.deptype = 'i')
    JOIN pg_class s ON s.relkind = 'S' AND s.oid IN (d.objid, d.refobjid)
    WHERE attrelid = to_regclass('${table.replaceAll("'", "''")}') AND format('%I', attname) = '${name.replaceAll("'", "''")}'`);
  return row?.last ?? 0;
}

/** What is made anew under the same name has the values, unless its table was another one before. */
function successorOf(
  old: DevelopmentColumn,
  next: DevelopmentColumn | undefined,
  was: DevelopmentState,
): DevelopmentColumn | undefined {
  const tableOf = ({ key }: DevelopmentColumn) => key.split(" ")[0];
  // A column that was there before has values of its own: it was merely renamed to this name.
  if (!next || was.has(next.key)) return undefined;
  const isOther = [...was.values()].some((column) => tableOf(column) === tableOf(next));
  // Say table a was dropped, and b, renamed to a, got a new column with the old name. That table
  // existed before under its own oid, so its column doesn't take over the values.
  return isOther && tableOf(next) !== tableOf(old) ? undefined : next;
}

/** Returns the columns that development still has, and whose values are not what they were. */
export async function findLostValues(
  [production, development]: [HandmadeDatabase, HandmadeDatabase],
  before: ProductionColumn[],
  [was, is]: [DevelopmentState, DevelopmentState],
): Promise<string[]> {
  const lost: string[] = [];
  for (const column of before) {
    const old = findByName(was, column);
    // Development never had this column, for example one that was added in production only.
    if (!old) continue;
    // The key finds a renamed column; the name is tried only when the old column is gone.
    const next = is.get(old.key) ?? successorOf(old, findByName(is, column), was);
    // Dropped in development without a replacement, so its values are meant to go.
    if (!next) continue;
    const [counter, goal] = [
      await counterOf(production, next.table, next.name),
      await counterOf(development, next.table, next.name),
    ];
    // Where development counts no longer, neither does production.
    if (goal > 0 && counter < column.counter)
      lost.push(`${column.table}.${column.name} counts from ${counter}, after ${column.counter}`);
    // If the label "new" was renamed to "open", the oid connects both, and a recorded "new" is
    // expected as "open".
    const labels = new Map(
      Object.entries(old.labels).map(([oid, label]) => [label, next.labels[oid] ?? label]),
    );
    // Numbers are compared by value, so that "7.50" equals "7.5". Other values go through the
    // labels.
    const normalize = (value: string) =>
      /^(numeric|(small|big)?int)/.test(column.type)
        ? String(Number(value))
        : (labels.get(value) ?? value);
    // Sorted after normalizing, since a renamed label or rewritten number may belong elsewhere in
    // the order.
    const wanted = column.values.map(normalize).toSorted();
    // A value may be written differently in another type.
    const asBefore = await valuesOf(
      production,
      next.table,
      `(${next.name}::text)::${column.type}::text`,
    )
      .catch(() => valuesOf(production, next.table, `${next.name}::text`))
      .catch((error: unknown) => [String(error)]);
    // If neither query worked, the list holds the text of the error, which then shows up as a
    // difference.
    const found = asBefore.map(normalize).toSorted();
    if (JSON.stringify(found) !== JSON.stringify(wanted))
      lost.push(
        `${column.table}.${column.name}: ${JSON.stringify(wanted)} became ${JSON.stringify(found)}`,
      );
  }
  return lost;
}
