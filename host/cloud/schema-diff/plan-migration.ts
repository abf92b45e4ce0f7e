import { createHash } from "node:crypto";
import type { ClientBase } from "pg";
import type { RowEffect } from "#bridge/contracts/migration.ts";
import { askProduction } from "./ask-production.ts";
import { AttachedChanges } from "./attached.ts";
import { isSelected, type SchemaSelection } from "./catalog/reading.ts";
import { type Catalog, toCatalog } from "./catalog/read-catalog.ts";
import { type CatalogRows, readCatalogRows } from "./catalog/rows.ts";
import { decideChanges } from "./changes.ts";
import { markFilled, type NotedChange, readNotedChanges } from "./data-changes.ts";
import { type PostgresConnectionOptions, withPostgresClient } from "./connection.ts";
import { PgSchemaDiffError } from "./errors.ts";
import type { Kind } from "./model.ts";
import {
  type KnownNames,
  type MigratedChange,
  namesForDevelopment,
  readLastMigration,
  readTableNames,
  type TableNames,
  writeLastMigration,
} from "./last-migration.ts";
import { idOf, quoteIdentifier, quoteLiteral } from "./names.ts";
import { type LeftOutChange, NotedChanges } from "./noted-changes.ts";
import { ProductionRows } from "./production-rows.ts";
import { applyRenames, type Renames } from "./renames.ts";
import { type ClassifiedMigrationStatement, classifyMigrationStatement } from "./statement.ts";
import { planSteps } from "./steps/plan-steps.ts";

export interface SchemaMigrationRequest extends SchemaSelection {
  currentDatabaseUrl: string;
  desiredDatabaseUrl: string;
  connection?: PostgresConnectionOptions;
}

export interface SchemaMigrationPlan {
  statements: ClassifiedMigrationStatement[];
  /** So many of them have to be committed before the others run. */
  committedFirst: number;
  /** For the user: what the statements leave as it is, besides `leftOut`. */
  notes: string[];
  /** What happens to the rows of production. */
  effects: RowEffect[];
  /** To be run first, with the statements that are not committed before. */
  guards: string[];
  /** Noted changes of rows that the statements do not repeat. */
  leftOut: LeftOutChange[];
  /** The tables that will be the same afterwards, for `rememberMigration`. */
  tables: TableNames[];
  /** Likewise, the changes of rows that production has had a migration for. */
  migrated: MigratedChange[];
  /** The times of those that an undo has taken back in development. A redo may bring them back. */
  missed: string[];
  /** The times of all noted changes that the plan takes into account. Later ones are for the next plan. */
  noted: string[];
}

/**
 * Returns the statements that turn the current schema into the desired one. It only reads, and
 * throws if they would fail for the current rows or harm them.
 */
export async function planSchemaMigration(
  request: SchemaMigrationRequest,
): Promise<SchemaMigrationPlan> {
  const { connection = {}, currentDatabaseUrl, desiredDatabaseUrl } = request;
  const readAll = async (client: ClientBase) => ({
    // First: what somebody changes meanwhile keeps its note, and so the next plan tells of it.
    noted: await readNotedChanges(client),
    rows: await readCatalogRows(client),
    last: await readLastMigration(client),
  });
  const read = (side: string, url: string) =>
    withPostgresClient(url, connection, readAll).catch((cause: unknown) => {
      throw new PgSchemaDiffError(`Failed to introspect ${side} database schema`, { cause });
    });
  const [current, desired] = await Promise.all([
    read("current", currentDatabaseUrl),
    read("desired", desiredDatabaseUrl),
  ]);
  const names = { ...desired.last, latest: current.last.desired };
  // A copy of production also has what was done there.
  const known = new Set(current.noted.map(({ at }) => at));
  const { noted, missed } = withoutMigrated(
    desired.noted.filter(({ at }) => !known.has(at)),
    [current.last.migrated, desired.last.migrated],
  );
  const copied = new Set(desired.noted.map(({ at }) => at));
  const notedInProduction = current.noted.filter(({ at }) => !copied.has(at));
  const { DatabaseError } = await import("pg");
  const canRun = (url: string) => (sql: string) =>
    withPostgresClient(url, connection, async (client) => {
      await client.query(`BEGIN READ ONLY; SELECT ${sql}`);
      return true;
    }).catch((error: unknown) => {
      if (error instanceof DatabaseError) return false;
      throw error;
    });
  const { statements, notes, unclear, leftOut } = await planStatements(
    current.rows,
    markFilled(desired.rows, noted),
    names,
    [noted, notedInProduction],
    request,
    [canRun(currentDatabaseUrl), canRun(desiredDatabaseUrl)],
  );
  const isHarmless = !statements.some(({ check, effect }) => check ?? effect);
  const rows =
    isHarmless && leftOut.length === 0
      ? { effects: [], guards: [], leftOut: [] }
      : await withPostgresClient(currentDatabaseUrl, connection, (client) =>
          askProduction(client, statements, leftOut),
        );

  const first = statements.filter(({ isCommittedFirst }) => isCommittedFirst);
  const others = statements.filter(({ isCommittedFirst }) => !isCommittedFirst);
  return {
    statements: [...first, ...others].map(classifyMigrationStatement),
    committedFirst: others.length > 0 ? first.length : 0,
    notes: [
      ...notes,
      ...describeMissingTables(current.rows, desired.rows, request),
      ...describeTimeZone(current.rows, desired.rows),
    ],
    effects: rows.effects,
    guards: rows.guards,
    leftOut: rows.leftOut,
    tables: readTableNames(desired.rows).filter(({ identity }) => !unclear.has(identity)),
    migrated: mergeMigrated(current.last.migrated, statements.length > 0 ? desired.noted : []),
    missed,
    noted: [...current.noted, ...desired.noted].map(({ at }) => at),
  };
}

/** So far back hardly any undo goes. */
const maxMigrated = 500;

const toMigrated = ({ at, change: { table, sql } }: NotedChange): MigratedChange => ({
  at,
  change: sql && createHash("sha256").update(`${table}\0${sql}`).digest("base64url"),
});

/** Notes of a former migration may have come back by an undo. */
const mergeMigrated = (migrated: MigratedChange[], noted: NotedChange[]): MigratedChange[] =>
  [...new Map([...migrated, ...noted.map(toMigrated)].map((one) => [one.at, one])).values()].slice(
    -maxMigrated,
  );

/**
 * Once an undo has taken development back to before a migration, its notes are there again, and a redo makes new ones.
 * Production has had those changes: to make them there once more would multiply an amount twice.
 */
function withoutMigrated(
  all: NotedChange[],
  [inProduction, inDevelopment]: [MigratedChange[], MigratedChange[]],
): { noted: NotedChange[]; missed: string[] } {
  const known = new Set(inDevelopment.map(({ at }) => at));
  const later = inProduction.filter(({ at }) => !known.has(at));
  const times = new Set(later.map(({ at }) => at));
  const present = new Set(all.map(({ at }) => at));
  const missed = later.filter(({ at }) => !present.has(at));
  let isRedone = false;
  const noted = all.filter((one) => {
    if (times.has(one.at)) return false;
    const { change } = toMigrated(one);
    // What a statement has left is noted right after it.
    if (change === "") return !isRedone;
    const index = missed.findIndex((other) => other.change === change);
    isRedone = index >= 0;
    if (isRedone) missed.splice(index, 1);
    return !isRedone;
  });
  return { noted, missed: missed.map(({ at }) => at) };
}

/**
 * Lets the next plan know what is renamed from now on. Call it when the databases are the same, with
 * the tables of the plan that says so or has made them so. Production is left alone unless that plan
 * has changed it.
 */
export async function rememberMigration(
  { connection = {}, currentDatabaseUrl, desiredDatabaseUrl }: SchemaMigrationRequest,
  { tables, statements, leftOut, migrated, missed, noted }: SchemaMigrationPlan,
): Promise<void> {
  const readNames = async (client: ClientBase) => readTableNames(await readCatalogRows(client));
  const current = await withPostgresClient(currentDatabaseUrl, connection, readNames);
  await withPostgresClient(desiredDatabaseUrl, connection, async (client) => {
    const former = await readLastMigration(client);
    const names = namesForDevelopment(former, [current, tables], await readNames(client));
    // An undo may have taken back some since.
    const present = new Set((await readNotedChanges(client)).map(({ at }) => at));
    const gone = new Set([...missed, ...noted.filter((at) => !present.has(at))]);
    const known = migrated.filter(({ at }) => !gone.has(at));
    // The user has read it before he applied a plan.
    const kept = new Set(statements.length > 0 ? [] : leftOut.flatMap(({ at }) => at));
    const settled = noted.filter((at) => !kept.has(at));
    await writeLastMigration(client, { ...names, migrated: known }, settled);
  });
  if (statements.length === 0) return;
  // Last, since the role of production may lack the right to create a schema.
  await withPostgresClient(currentDatabaseUrl, connection, (client) =>
    writeLastMigration(client, { current, desired: current, migrated }, noted),
  );
}

const definedByText = new Set<Kind>([
  "function",
  "procedure",
  "index",
  "constraint",
  "trigger",
  "rule",
  "policy",
  "statistics",
  "view",
  "materializedView",
]);

type CanRun = (sql: string) => Promise<boolean>;

async function planStatements(
  current: CatalogRows,
  desired: CatalogRows,
  names: KnownNames,
  noted: [development: NotedChange[], production: NotedChange[]],
  selection: SchemaSelection,
  [runsInProduction, canRun]: [CanRun, CanRun],
) {
  const renames = applyRenames(
    selectedPart(current, selection),
    selectedPart(desired, selection),
    names,
  );
  const [old, wanted] = [toCatalog(current, selection), toCatalog(desired, selection)];
  markOutdated(old, renames);
  const notedChanges = new NotedChanges(noted, names, [current, desired], [old, wanted]);
  const rows = new ProductionRows(old, wanted, renames, notedChanges);
  const next = await notedChanges.withFirstValues(
    canRun,
    async (column) => !(await runsInProduction(rows.sharedBy(column))),
  );
  const production = new ProductionRows(old, next, renames, notedChanges);
  const changes = decideChanges(old, next, production);
  const [server = { user: "", roles: [] }] = current.server;
  const steps = planSteps(changes, new AttachedChanges(server, old));
  const leftOut = [
    ...notedChanges.leftOut(production),
    ...findMissingTriggers(current, desired, selection),
  ];
  const statements = [...renames.statements, ...steps, ...notedChanges.setNewCounters()];
  return { ...renames, statements, leftOut };
}

/** The other schemas may belong to a service, which changes them itself. */
function selectedPart(rows: CatalogRows, selection: SchemaSelection): CatalogRows {
  const relations = rows.relations.filter(({ schema }) => isSelected(selection, schema));
  const ids = new Set(relations.map(({ oid }) => oid));
  return { ...rows, relations, indexes: rows.indexes.filter(({ relation }) => ids.has(relation)) };
}

/** In production, those that use them create their own. */
const schemasOfServices = ["neon_auth", "morvint_studio", "drizzle"];

/** The app may need them, although no statement creates them. */
function describeMissingTables(
  current: CatalogRows,
  desired: CatalogRows,
  selection: SchemaSelection,
): string[] {
  const namesOf = ({ relations }: CatalogRows) =>
    relations
      .filter(({ kind, schema }) => kind !== "S" && !isSelected(selection, schema))
      .filter(({ schema }) => !schemasOfServices.includes(schema))
      .map(({ schema, name }) => `${schema}.${name}`);
  const existing = new Set(namesOf(current));
  const missing = namesOf(desired).filter((name) => !existing.has(name));
  if (missing.length === 0) return [];
  return [
    `Production does not get ${missing.join(", ")}: a migration leaves this schema alone. If the app needs it, ask in the chat to move it to the schema public.`,
  ];
}

/** A trigger of the app may belong to the table of a service, as one that makes a profile for each new user. */
function findMissingTriggers(
  current: CatalogRows,
  desired: CatalogRows,
  selection: SchemaSelection,
): LeftOutChange[] {
  const definitionsOf = ({ relations, triggers }: CatalogRows) => {
    const others = relations.filter(({ schema }) => !isSelected(selection, schema));
    const tables = new Set(others.map(({ oid }) => oid));
    return triggers.flatMap(({ relation, definition }) => (tables.has(relation) ? definition : []));
  };
  const existing = new Set(definitionsOf(current));
  const missing = definitionsOf(desired).filter((definition) => !existing.has(definition));
  return missing.map((definition) => ({
    at: [],
    rows: "(SELECT) AS always",
    text: `Production does not get this trigger, since a migration leaves the schema of its table alone. If the app needs it, run this there after the migration:\n${definition}`,
  }));
}

/** The time zone belongs to the database and not to its schema, and decides which day it is. */
function describeTimeZone({ times, server }: CatalogRows, desired: CatalogRows): string[] {
  const { zone, settings } = desired.times;
  if (times.zone === zone || times.settings === settings) return [];
  const database = quoteIdentifier(server[0]?.database ?? "");
  return [
    `Production keeps its time zone, which is ${times.zone}. In development it is ${zone}, so a day begins at another time there. If production needs the same, run there:\nALTER DATABASE ${database} SET timezone TO ${quoteLiteral(zone)}`,
  ];
}

/** Marks what mentions a renamed thing: the old text is wrong by now, and nobody knows the new one. */
function markOutdated(old: Catalog, { tables, columns }: Renames): void {
  const renamed = new Set([...tables.keys()].map((target) => idOf({ kind: "table", target })));
  for (const column of columns.keys()) renamed.add(column);
  for (const object of old.values()) {
    if (!definedByText.has(object.kind)) continue;
    const own = "table" in object ? object.table : undefined;
    const isOwn = (id: string) => {
      const used = old.get(id);
      return used?.kind === "column" ? used.table === own : used?.target === own;
    };
    object.isOutdated = [...object.uses.keys()].some((id) => renamed.has(id) && !isOwn(id));
  }
}
