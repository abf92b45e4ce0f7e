import { isDeepStrictEqual } from "node:util";
import type { ClientBase } from "pg";
import { z } from "zod";
import {
  type CatalogRows,
  type ColumnRow,
  columnsByTable,
  type RelationRow,
  sequencesOf,
  type TableColumns,
  tablesOf,
} from "./catalog/rows.ts";
import { createDataChanges, dataChanges } from "./data-changes.ts";
import { qualifiedName } from "./names.ts";

// A schema does not tell what was renamed. So after each migration, when both databases call
// everything alike, each gets a list of those names, with what a rename leaves as it is: the
// identity of the table or sequence, and the position of the column. Being in the database itself,
// the list stays true: an older version of the development branch comes back with the list of its
// time, and a new one that is made from production has production's.

const tableNamesSchema = z.object({
  identity: z.string(),
  name: z.string(),
  columns: z.array(z.tuple([z.number(), z.string()])),
});
export type TableNames = z.infer<typeof tableNamesSchema>;

/** A noted change of rows of which production has had the migration. */
const migratedChangeSchema = z.object({ at: z.string(), change: z.string() });
export type MigratedChange = z.infer<typeof migratedChangeSchema>;

const lastMigrationSchema = z.object({
  /** The names of the tables in production after the last migration. */
  current: z.array(tableNamesSchema),
  /** The names of the same tables in the database that holds the list. */
  desired: z.array(tableNamesSchema),
  /** By those that only production lists, one knows what an undo in development goes back to. */
  migrated: z.array(migratedChangeSchema).default([]),
});
type LastMigration = z.infer<typeof lastMigrationSchema>;

/** In a database that was loaded from a dump, tables have other identities, and rows transactions. */
const storedNamesSchema = lastMigrationSchema.extend({ transaction: z.string() });

export interface KnownNames extends LastMigration {
  /** The tables of production's latest migration, which development may not know of. */
  latest: TableNames[];
}

const list = "morvint_studio.last_migration";
const purpose =
  "The names that tables and columns had after the last migration to production. By them Morvint Studio knows what was renamed since.";

export async function readLastMigration(client: ClientBase): Promise<LastMigration> {
  const { DatabaseError } = await import("pg");
  const { rows } = await client
    .query<{ names: unknown; transaction: string }>(
      `SELECT names, xmin::text AS transaction FROM ${list}`,
    )
    .catch((error: unknown) => {
      // There is no list, or none that this role may read. The plan can do without.
      if (error instanceof DatabaseError) return { rows: [] };
      throw error;
    });
  const names = storedNamesSchema.safeParse(rows[0]?.names).data;
  return names && names.transaction === rows[0]?.transaction
    ? names
    : { current: [], desired: [], migrated: [] };
}

/** Also forgets the noted changes of rows that are settled by it. */
export async function writeLastMigration(
  client: ClientBase,
  names: LastMigration,
  settled: string[],
): Promise<void> {
  await client.query(`BEGIN; ${createDataChanges}
    CREATE TABLE IF NOT EXISTS ${list} (names json NOT NULL);
    COMMENT ON TABLE ${list} IS '${purpose}';
    TRUNCATE ${list}`);
  const transaction = "jsonb_build_object('transaction', pg_current_xact_id()::xid::text)";
  await client.query(`INSERT INTO ${list} SELECT $1::jsonb || ${transaction}`, [
    JSON.stringify(names),
  ]);
  await client.query(`DELETE FROM ${dataChanges} WHERE at = ANY ($1::timestamptz[])`, [settled]);
  await client.query("COMMIT");
}

export function readTableNames(rows: CatalogRows): TableNames[] {
  const columns = columnsByTable(rows);
  return [...tablesOf(rows), ...sequencesOf(rows)].map(({ oid, identity, schema, name }) => ({
    identity,
    name: qualifiedName(schema, name),
    columns: (columns.get(oid) ?? []).map((column) => [column.position, column.name]),
  }));
}

/**
 * Returns the names for development's list. It may have changed a table since it was read for the migration, or
 * gone back to before that. Such a table keeps the names of the former list, which has gone back with it.
 */
export function namesForDevelopment(
  former: LastMigration,
  [current, migrated]: [production: TableNames[], development: TableNames[]],
  now: TableNames[],
): Pick<LastMigration, "current" | "desired"> {
  const tables = new Map(now.map((table) => [table.identity, table]));
  const { same = [], changed = [] } = Object.groupBy(migrated, (table) =>
    isDeepStrictEqual(tables.get(table.identity), table) ? "same" : "changed",
  );
  const [names, identities] = [new Set(same.map(nameOf)), new Set(changed.map(identityOf))];
  const older = former.desired.filter(
    (one) => identities.has(one.identity) && !names.has(one.name),
  );
  const olderNames = new Set(older.map(nameOf));
  const olderCurrent = former.current.filter(({ name }) => olderNames.has(name));
  const replaced = new Set(olderCurrent.map(identityOf));
  const others = current.filter((one) => !replaced.has(one.identity) && !olderNames.has(one.name));
  return { current: [...others, ...olderCurrent], desired: [...same, ...older] };
}

const nameOf = ({ name }: TableNames) => name;
const identityOf = ({ identity }: TableNames) => identity;

/** A table or column. */
interface Remembered<Row> {
  row: Row;
  name: string;
  /** After the last migration that development knows of. */
  lastName: string | undefined;
  /** The table has neither this name nor one from a migration. */
  isRenamedByHand: boolean;
}

interface Matches<Row> {
  matches: Map<Row, Row>;
  /** False if production has got other names by hand, and its present ones say something else. */
  isCertain: boolean;
}

export function matchKnownTables(
  before: CatalogRows,
  after: CatalogRows,
  { current, desired, latest }: KnownNames,
): Matches<RelationRow> {
  const namesOf = (tables: TableNames[]) =>
    new Map(tables.map(({ identity, name }) => [identity, name]));
  const remember = (rows: CatalogRows, last: TableNames[]) => {
    const [lastNames, latestNames] = [namesOf(last), namesOf(latest)];
    return tablesOf(rows).map((row) => {
      const name = qualifiedName(row.schema, row.name);
      return toRemembered(row, name, lastNames.get(row.identity), latestNames.get(row.identity));
    });
  };
  return matchKnown(remember(before, current), remember(after, desired));
}

/** A renamed sequence counts on. A new one in its place would give its first numbers once more. */
export function matchKnownSequences(
  before: CatalogRows,
  after: CatalogRows,
  { current, desired }: KnownNames,
): [RelationRow, RelationRow][] {
  const byLastName = (rows: CatalogRows, last: TableNames[]) => {
    const names = new Map(last.map(({ identity, name }) => [identity, name]));
    return new Map(
      sequencesOf(rows).flatMap((row): [string, RelationRow][] => {
        // A branch begins as a copy of its parent, with the same identities. Later, both may give one again.
        const name = names.get(row.identity) ?? (last.length === 0 ? row.identity : undefined);
        return name === undefined ? [] : [[name, row]];
      }),
    );
  };
  const successors = byLastName(after, desired);
  return [...byLastName(before, current)].flatMap(([name, row]) => {
    const next = successors.get(name);
    return next ? [[row, next]] : [];
  });
}

/** For two tables that `matchKnownTables` has matched. */
export function matchKnownColumns(
  before: TableColumns,
  after: TableColumns,
  { current, desired, latest }: KnownNames,
): Matches<ColumnRow> {
  const namesOf = (tables: TableNames[], { table }: TableColumns) =>
    new Map(tables.find(({ identity }) => identity === table.identity)?.columns);
  const remember = (table: TableColumns, last: TableNames[]) => {
    const [lastNames, latestNames] = [namesOf(last, table), namesOf(latest, table)];
    return table.columns.map((row) =>
      toRemembered(row, row.name, lastNames.get(row.position), latestNames.get(row.position)),
    );
  };
  return matchKnown(remember(before, current), remember(after, desired));
}

/**
 * Returns how to find the position in production that a column of development had after the last
 * migration, or nothing for a table that has seen none. A branch begins as a copy of its parent.
 */
export function knownPositions(
  before: string | undefined,
  after: string,
  { current, desired }: KnownNames,
): ((position: number) => number | undefined) | undefined {
  const find = (tables: TableNames[], identity: string | undefined) =>
    tables.find((table) => table.identity === identity);
  const [old, next] = [find(current, before), find(desired, after)];
  if (!old || !next) return before === after ? (position) => position : undefined;
  const positions = new Map(old.columns.map(([position, name]) => [name, position]));
  const names = new Map(next.columns);
  return (position) => positions.get(names.get(position) ?? "");
}

function toRemembered<Row>(
  row: Row,
  name: string,
  lastName: string | undefined,
  latestName: string | undefined,
): Remembered<Row> {
  return { row, name, lastName, isRenamedByHand: name !== lastName && name !== latestName };
}

/** Matches what had the same name. */
function matchKnown<Row>(before: Remembered<Row>[], after: Remembered<Row>[]): Matches<Row> {
  const holders = new Map(before.map((one) => [one.name, one]));
  const namesNow = new Set(after.map(({ name }) => name));
  const successors = new Map(after.map((one) => [one.lastName, one]));

  const matches = new Map<Row, Row>();
  let isCertain = true;
  for (const one of before) {
    const next = one.lastName === undefined ? undefined : successors.get(one.lastName);
    if (!next) continue;
    matches.set(one.row, next.row);
    if (next.name === one.name) continue;
    const holder = holders.get(next.name);
    const isContradicted = one.isRenamedByHand && (holder || namesNow.has(one.name));
    if (holder?.isRenamedByHand || isContradicted) isCertain = false;
  }
  return { matches, isCertain };
}
