import { createLogger } from "#host/base/logging.ts";
import { getDatabasePath } from "./location.ts";
import { openDatabase, type Database } from "./open.ts";

export * from "./schema/index.ts";
export { contains, messageContains } from "./contains.ts";
export { getDatabasePath } from "./location.ts";
export type { Database } from "./open.ts";

const logger = createLogger("database");
let handle: Database | null = null;

/** Opens and migrates the host's database, once. Tests pass ":memory:". */
export function initializeDatabase(path?: string): Database {
  if (handle) return handle;
  const file = path ?? getDatabasePath();
  logger.info("Initializing database at:", file);
  handle = openDatabase(file);
  return handle;
}

function getDatabase(): Database {
  if (!handle) throw new Error("Database not initialized. Call initializeDatabase() first.");
  return handle;
}

export function closeDatabase(): void {
  const closing = handle?.$client;
  handle = null;
  try {
    // Notes in the file that it has no log, for `removeForeignLog` on another machine.
    closing?.pragma("journal_mode = DELETE");
  } catch (error) {
    logger.warn("Another program uses the database:", error);
  }
  closing?.close();
}

/** The host's database; any use before it is open throws. `db.$client` is the bare connection. */
export const db: Database = new Proxy<Database>(Object.create(null), {
  get: (_target, key) => Reflect.get(getDatabase(), key),
});
