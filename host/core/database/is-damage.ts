import Sqlite from "better-sqlite3";

/** Whether the file itself is broken, as after a power failure. */
export const isDamage = (error: unknown): boolean =>
  error instanceof Sqlite.SqliteError && /^SQLITE_(CORRUPT|NOTADB)/.test(error.code);
