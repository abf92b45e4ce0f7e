import type { ClientBase } from "pg";
import { AttachedChanges } from "./attached.ts";
import { isSelected, type SchemaSelection } from "./catalog/reading.ts";
import { type Catalog, toCatalog } from "./catalog/read-catalog.ts";
import { type CatalogRows, readCatalogRows } from "./catalog/rows.ts";
import { decideChanges } from "./changes.ts";
import { type PostgresConnectionOptions, withPostgresClient } from "./connection.ts";
import { PgSchemaDiffError, RowsInTheWayError } from "./errors.ts";
import type { Kind } from "./model.ts";
import { idOf, quoteIdentifier } from "./names.ts";
import { ProductionRows } from "./production-rows.ts";
import { applyRenames, type Renames } from "./renames.ts";
import {
  type ClassifiedMigrationStatement,
  classifyMigrationStatement,
  type MigrationStatement,
  type RowCheck,
  safe,
} from "./statement.ts";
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
  /** For the user: what the statements leave as it is. */
  notes: string[];
}

interface FoundRows {
  count: number;
  example: string | null;
}

/**
 * Returns the statements that turn the current schema into the desired one. It only reads, and
 * throws if they would fail for the current rows or harm them.
 */
export async function planSchemaMigration(
  request: SchemaMigrationRequest,
): Promise<SchemaMigrationPlan> {
  const { connection = {}, currentDatabaseUrl, desiredDatabaseUrl } = request;
  const read = (side: string, url: string) =>
    withPostgresClient(url, connection, readCatalogRows).catch((cause: unknown) => {
      throw new PgSchemaDiffError(`Failed to introspect ${side} database schema`, { cause });
    });
  const [current, desired] = await Promise.all([
    read("current", currentDatabaseUrl),
    read("desired", desiredDatabaseUrl),
  ]);
  const { statements, notes } = planStatements(current, desired, request);
  const checks = statements.flatMap(({ check }) => check ?? []);
  if (checks.length > 0) {
    await withPostgresClient(currentDatabaseUrl, connection, (client) => checkRows(client, checks));
  }

  const first = statements.filter(({ isCommittedFirst }) => isCommittedFirst);
  const others = statements.filter(({ isCommittedFirst }) => !isCommittedFirst);
  return {
    statements: [...first, ...others].map(classifyMigrationStatement),
    committedFirst: others.length > 0 ? first.length : 0,
    notes,
  };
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

function planStatements(
  current: CatalogRows,
  desired: CatalogRows,
  selection: SchemaSelection,
): { statements: MigrationStatement[]; notes: string[] } {
  const renames = applyRenames(selectedPart(current, selection), selectedPart(desired, selection));
  const [old, next] = [toCatalog(current, selection), toCatalog(desired, selection)];
  markOutdated(old, renames);
  const changes = decideChanges(old, next, new ProductionRows(old, next, renames));
  const [server = { user: "", roles: [] }] = current.server;
  const steps = planSteps(changes, new AttachedChanges(server, old));
  return { statements: [...renameStatements(renames), ...steps], notes: renames.notes };
}

/** The other schemas may belong to a service, which changes them itself. */
function selectedPart(rows: CatalogRows, selection: SchemaSelection): CatalogRows {
  const relations = rows.relations.filter(({ schema }) => isSelected(selection, schema));
  const ids = new Set(relations.map(({ oid }) => oid));
  return { ...rows, relations, indexes: rows.indexes.filter(({ relation }) => ids.has(relation)) };
}

/** Its text is not the old one any more, and nobody knows the new one. */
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

function renameStatements({ tables, columns, indexes }: Renames): MigrationStatement[] {
  const bareName = (name: string) => name.slice(name.indexOf('"."') + 2);
  return [
    ...[...tables].map(([name, oldName]) =>
      safe(`ALTER TABLE ${oldName} RENAME TO ${bareName(name)}`),
    ),
    ...[...columns].flatMap(([id, { oldName, isInherited }]) => {
      if (isInherited) return [];
      const [, table, name] = /^COLUMN (.*)\.("(?:[^"]|"")+")$/s.exec(id) ?? [];
      return safe(`ALTER TABLE ${table} RENAME COLUMN ${quoteIdentifier(oldName)} TO ${name}`);
    }),
    ...[...indexes].map(([name, oldName]) =>
      safe(`ALTER INDEX ${oldName} RENAME TO ${bareName(name)}`),
    ),
  ];
}

/** Throws the reasons why production's rows do not allow the migration. */
async function checkRows(client: ClientBase, checks: RowCheck[]): Promise<void> {
  const reasons: string[] = [];
  for (const { sql, sqlAfterFailure, explain } of checks) {
    const found =
      (await findRows(client, `BEGIN READ ONLY; ${sql}`)) ??
      (sqlAfterFailure && (await findRows(client, `BEGIN; ${sqlAfterFailure}`)));
    if (found && found.count > 0) reasons.push(explain(found.count, found.example ?? ""));
  }
  if (reasons.length > 0) throw new RowsInTheWayError(reasons.join("\n"));
}

/** Returns null for a query that needs what the migration creates. Then its statement will tell. */
async function findRows(client: ClientBase, sql: string) {
  try {
    const results = (await client.query(sql)) as unknown as { rows: FoundRows[] }[];
    return results.at(-1)?.rows[0] ?? null;
  } catch {
    return null;
  } finally {
    await client.query("ROLLBACK");
  }
}
