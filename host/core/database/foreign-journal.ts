import { isDeepStrictEqual } from "node:util";
import Sqlite from "better-sqlite3";
import { readMigrationFiles } from "drizzle-orm/migrator";

/** Where the query layer notes which migrations a database has had. */
const journal = "__drizzle_migrations";

/**
 * The older product made the same tables by the same steps, but noted them under times of its own: by
 * those, all our migrations would run again, or none. So the columns tell which steps it has had.
 */
export function adoptForeignJournal(database: Sqlite.Database, migrationsFolder: string): void {
  const migrations = readMigrationFiles({ migrationsFolder });
  if (hasNoted(database, migrations[0]?.folderMillis)) return;
  const columns = columnsOf(database);
  if (columns.length === 0) return;

  const reference = new Sqlite(":memory:");
  try {
    // The first that fits: what comes after it without a new column can run a second time.
    const last = migrations.findIndex(({ sql }) => {
      for (const statement of sql) reference.exec(statement);
      // Once the skills are in files, their table goes.
      if (!columns.includes("skills.id")) reference.exec("DROP TABLE IF EXISTS skills");
      return isDeepStrictEqual(columns, columnsOf(reference));
    });
    if (last === -1) throw new Error("The database was made by an unknown version.");
    database.transaction(() => {
      database.exec(`
        DROP TABLE IF EXISTS ${journal};
        CREATE TABLE ${journal} (id SERIAL PRIMARY KEY, hash text NOT NULL, created_at numeric);
      `);
      const note = database.prepare(`INSERT INTO ${journal} (hash, created_at) VALUES (?, ?)`);
      for (const { hash, folderMillis } of migrations.slice(0, last + 1))
        note.run(hash, folderMillis);
    })();
  } finally {
    reference.close();
  }
}

function hasNoted(database: Sqlite.Database, time: number | undefined): boolean {
  const table = database.prepare("SELECT 1 FROM sqlite_schema WHERE name = ?").get(journal);
  const note = `SELECT 1 FROM ${journal} WHERE created_at = ?`;
  return table !== undefined && database.prepare(note).get(time) !== undefined;
}

function columnsOf(database: Sqlite.Database): unknown[] {
  const columns = database.prepare(
    `SELECT tables.name || '.' || columns.name
     FROM sqlite_schema AS tables, pragma_table_info(tables.name) AS columns
     WHERE tables.type = 'table' AND tables.name NOT LIKE 'sqlite_%' AND tables.name <> ?
     ORDER BY 1`,
  );
  return columns.pluck().all(journal);
}
