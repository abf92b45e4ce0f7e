import { existsSync, mkdirSync, rmSync, statSync } from "node:fs";
import { findPackageJSON } from "node:module";
import { dirname, join } from "node:path";
import Sqlite from "better-sqlite3";
import { drizzle } from "drizzle-orm/better-sqlite3";
import { migrate } from "drizzle-orm/better-sqlite3/migrator";
import { createLogger } from "#host/base/logging.ts";
import { anyCaseFunction } from "./contains.ts";
import { adoptForeignJournal } from "./foreign-journal.ts";
import * as schema from "./schema/index.ts";

const logger = createLogger("database");

/** No database is shorter than its header. */
const headerBytes = 100;
/** How long a statement waits for another connection before it fails. */
export const busyTimeoutMs = 10_000;

export type Database = ReturnType<typeof connect>;

/** Opens the database at `path`, creating it where there is none, and brings it up to date. */
export function openDatabase(path: string, migrationsFolder = shippedMigrations()): Database {
  removeIfTooShort(path);
  mkdirSync(dirname(path), { recursive: true });
  const database = connect(path);
  try {
    if (!existsSync(migrationsFolder)) {
      throw new Error(`Migrations folder not found: ${migrationsFolder}`);
    }
    logger.info("Running migrations from:", migrationsFolder);
    // A migration may rebuild a table by dropping the old one; with enforced keys that would
    // delete every row that refers to it, and inside the migration's transaction it is too late
    // to switch them off.
    database.$client.pragma("foreign_keys = OFF");
    adoptForeignJournal(database.$client, migrationsFolder);
    migrate(database, { migrationsFolder });
    database.$client.pragma("foreign_keys = ON");
    keepStatements(database.$client);
    return database;
  } catch (error) {
    logger.error("Migration error:", error);
    database.$client.close();
    throw error;
  }
}

const mostStatements = 200;

/**
 * To read a statement takes longer than to run it, and twenty times as long after a program was started: the system
 * then copies each piece of memory that is written to.
 */
function keepStatements(client: Sqlite.Database): void {
  const prepare = client.prepare.bind(client);
  const kept = new Map<string, Sqlite.Statement>();
  const prepareOnce = (source: string) => {
    const statement = kept.get(source) ?? reportingCommits(prepare(source));
    kept.delete(source);
    kept.set(source, statement);
    if (kept.size > mostStatements) kept.delete(kept.keys().next().value!);
    // Its last user may have asked for another form of the rows.
    return statement.reader ? statement.raw(true).raw(false) : statement;
  };
  Object.assign(client, { prepare: prepareOnce });
}

/**
 * `get` stops at the first row. One that a change returns comes before its commit, whose failure, as on a full disk,
 * would then be dropped: what was never stored would count as saved.
 */
function reportingCommits(statement: Sqlite.Statement): Sqlite.Statement {
  if (!statement.reader || statement.readonly) return statement;
  return Object.assign(statement, { get: (...values: unknown[]) => statement.all(...values)[0] });
}

function connect(path: string) {
  const client = new Sqlite(path, { timeout: busyTimeoutMs });
  client.function("any_case", { deterministic: true }, anyCaseFunction);
  try {
    client.pragma("journal_mode = WAL");
  } catch (error) {
    logger.warn("Could not enable WAL mode, falling back to default journal mode:", error);
  }
  return drizzle(client, { schema });
}

export function isTooShortForDatabase(path: string): boolean {
  return existsSync(path) && statSync(path).size < headerBytes;
}

function removeIfTooShort(path: string): void {
  try {
    if (!isTooShortForDatabase(path)) return;
    logger.warn("Database file exists but may be corrupted. Removing it...");
    rmSync(path);
  } catch (error) {
    logger.error("Error checking database file:", error);
  }
}

/** Beside package.json, for the sources as for the built host. */
function shippedMigrations(): string {
  return join(dirname(findPackageJSON(import.meta.url) ?? ""), "migrations");
}
