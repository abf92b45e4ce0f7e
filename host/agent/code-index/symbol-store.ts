/*
 * Keeps the symbols of an app in a SQLite file, so that only changed files need parsing again. A
 * caller compares the stamps from stampsBelow with the files on disk, passes changed ones to
 * replaceFile and vanished ones to forget, and then calls search. The chunks table holds the
 * symbols and the files table the stamps, so a file without symbols is remembered too. After
 * close, the store can't be used again.
 */
import { hash } from "node:crypto";
import { mkdirSync, rmSync } from "node:fs";
import { dirname } from "node:path";
import Sqlite from "better-sqlite3";
import type { ParsedSymbol } from "./parse-symbols.ts";

const schema = `
  CREATE TABLE IF NOT EXISTS chunks (
    id TEXT PRIMARY KEY,
    file_path TEXT NOT NULL,
    symbol_name TEXT NOT NULL,
    kind TEXT NOT NULL,
    start_line INTEGER NOT NULL,
    end_line INTEGER NOT NULL,
    hash TEXT NOT NULL,
    signature TEXT,
    dependencies TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_chunks_file ON chunks (file_path);
  CREATE INDEX IF NOT EXISTS idx_chunks_name ON chunks (symbol_name);
  CREATE TABLE IF NOT EXISTS files (path TEXT PRIMARY KEY, stamp TEXT NOT NULL);
`;

/**
 * The field names are both the columns of chunks and the named parameters of the upsert, so the
 * three must change together.
 */
export interface SymbolRow {
  id: string;
  file_path: string;
  symbol_name: string;
  kind: string;
  start_line: number;
  end_line: number;
  hash: string;
  signature: string | null;
  /** A JSON list. */
  dependencies: string | null;
}

/** For one that is closed. */
export function deleteStore(path: string): void {
  // In WAL mode SQLite keeps two companion files next to the database; they must go with it, and
  // force accepts that they may be missing.
  for (const end of ["", "-wal", "-shm"]) rmSync(path + end, { force: true });
}

/** The database with the symbols of one app: one row for each file and name. */
export class SymbolStore {
  readonly #database: Sqlite.Database;
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(path: string) {
    mkdirSync(dirname(path), { recursive: true });
    this.#database = new Sqlite(path);
    try {
      this.#database.pragma("journal_mode = WAL");
      // The index can be built again, so no write waits for the disk.
      this.#database.pragma("synchronous = OFF");
      this.#database.exec(schema);
      this.#statements = prepareStatements(this.#database);
    } catch (error) {
      // The caller never receives a store whose constructor throws, so the connection has to be
      // closed here.
      this.close();
      throw error;
    }
  }

  /** By path, the stamps with which files were indexed: all, or those at or below a path. */
  stampsBelow(path: string): Map<string, string> {
    // The slash added in the query keeps siblings apart: src/a finds src/a/b.ts, but not
    // src/ab.ts.
    return new Map(this.#statements.stamps.all({ path }).map((file) => [file.path, file.stamp]));
  }

  /** Writes only the rows that differ. */
  replaceFile(path: string, stamp: string, symbols: ParsedSymbol[]): void {
    // Of several declarations with one name, the last wins.
    const rows = new Map(symbols.map((symbol) => [symbol.name, toRow(path, symbol)]));
    const { ofFile, remove, upsert, setStamp } = this.#statements;
    // Rows and stamp change together: if a write fails, the old stamp stays and the file still
    // counts as changed.
    this.#database.transaction(() => {
      for (const old of ofFile.all(path)) {
        const row = rows.get(old.symbol_name);
        // After two lines are inserted between a and b, a is dropped from the rows to write, while
        // b has the same hash but a new start line and is written again.
        if (!row) remove.run(old.id);
        else if (row.hash === old.hash && row.start_line === old.start_line)
          rows.delete(old.symbol_name);
      }
      for (const row of rows.values()) upsert.run(row);
      setStamp.run(path, stamp);
    })();
  }

  /**
   * The stamp goes last: should its removal fail, the path is still known and can be forgotten
   * again.
   */
  forget(path: string): void {
    this.#statements.removeOfFile.run(path);
    this.#statements.removeStamp.run(path);
  }

  search(query: string, limit: number): SymbolRow[] {
    // LIKE ignores the case of ASCII letters, but the equality used for sorting doesn't: for the
    // query app, a symbol app comes before App.
    return this.#statements.search.all({ query, pattern: `%${query}%`, limit });
  }

  close(): void {
    this.#database.close();
  }
}

/**
 * Must run after the schema, as SQLite can't prepare a statement for a table that doesn't exist.
 */
function prepareStatements(database: Sqlite.Database) {
  return {
    ofFile: database.prepare<[string], SymbolRow>("SELECT * FROM chunks WHERE file_path = ?"),
    remove: database.prepare<[string]>("DELETE FROM chunks WHERE id = ?"),
    removeOfFile: database.prepare<[string]>("DELETE FROM chunks WHERE file_path = ?"),
    stamps: database.prepare<{ path: string }, { path: string; stamp: string }>(
      "SELECT * FROM files WHERE @path IN ('', path) OR instr(path, @path || '/') = 1",
    ),
    setStamp: database.prepare<[string, string]>("INSERT OR REPLACE INTO files VALUES (?, ?)"),
    removeStamp: database.prepare<[string]>("DELETE FROM files WHERE path = ?"),
    upsert: database.prepare<SymbolRow>(
      `INSERT OR REPLACE INTO chunks VALUES
       (@id, @file_path, @symbol_name, @kind, @start_line, @end_line, @hash, @signature, @dependencies)`,
    ),
    search: database.prepare<{ query: string; pattern: string; limit: number }, SymbolRow>(
      `SELECT * FROM chunks
       WHERE symbol_name LIKE @pattern OR file_path LIKE @pattern OR kind LIKE @pattern
       ORDER BY symbol_name = @query DESC, start_line LIMIT @limit`,
    ),
  };
}

/**
 * The id joins path and name, so an upsert replaces the earlier row of that symbol.
 */
function toRow(path: string, symbol: ParsedSymbol): SymbolRow {
  return {
    id: `${path}::${symbol.name}`,
    file_path: path,
    symbol_name: symbol.name,
    kind: symbol.kind,
    start_line: symbol.startLine,
    end_line: symbol.endLine,
    hash: hash("sha256", symbol.source),
    signature: symbol.signature,
    dependencies: JSON.stringify(symbol.dependencies),
  };
}
