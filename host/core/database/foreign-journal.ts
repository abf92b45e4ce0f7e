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
  const present = new Set(columnsOf(database));
  if (present.size === 0) return;

  const reference = new Sqlite(":memory:");
  try {
    let had = 0;
    let columns: unknown[] = [];
    for (const [index, { sql }] of migrations.entries()) {
      for (const statement of sql) reference.exec(statement);
      // Once the skills are in files, their table goes.
      if (!present.has("skills.id")) reference.exec("DROP TABLE IF EXISTS skills");
      const made = columnsOf(reference);
      // A step that changes no column leaves no trace, but can run a second time.
      if (isDeepStrictEqual(made, columns)) continue;
      columns = made;
      // What else is there, a tool or a newer version has added.
      if (made.every((column) => present.has(column))) had = index + 1;
    }
    database.transaction(() => {
      database.exec(`
        DROP TABLE IF EXISTS ${journal};
        CREATE TABLE ${journal} (id SERIAL PRIMARY KEY, hash text NOT NULL, created_at numeric);
      `);
      const note = database.prepare(`INSERT INTO ${journal} (hash, created_at) VALUES (?, ?)`);
      for (const { hash, folderMillis } of migrations.slice(0, had)) note.run(hash, folderMillis);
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
  // Only tables have pages. Of a virtual one that an extension made, the columns can't be read.
  const columns = database.prepare(
    `SELECT tables.name || '.' || columns.name
     FROM sqlite_schema AS tables, pragma_table_info(tables.name) AS columns
     WHERE tables.type = 'table' AND tables.rootpage > 0
     ORDER BY 1`,
  );
  return columns.pluck().all();
}
