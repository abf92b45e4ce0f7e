import { hash } from "node:crypto";
import { mkdirSync } from "node:fs";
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
`;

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

/** The database with the symbols of one app: one row for each file and name. */
export class SymbolStore {
  readonly #database: Sqlite.Database;
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(path: string) {
    mkdirSync(dirname(path), { recursive: true });
    this.#database = new Sqlite(path);
    this.#database.pragma("journal_mode = WAL");
    // It can be built again, so no write waits for the disk.
    this.#database.pragma("synchronous = OFF");
    this.#database.exec(schema);
    this.#statements = prepareStatements(this.#database);
  }

  /** Rows alone don't tell: the tools add those of the files they write. */
  get coversWholeApp(): boolean {
    return this.#database.pragma("user_version", { simple: true }) === 1;
  }

  markWholeAppCovered(): void {
    this.#database.pragma("user_version = 1");
  }

  /** Writes only the rows that differ. */
  replaceFile(path: string, symbols: ParsedSymbol[]): void {
    const rows = new Map(symbols.map((symbol) => [symbol.name, toRow(path, symbol)]));
    const { ofFile, remove, upsert } = this.#statements;
    this.#database.transaction(() => {
      for (const old of ofFile.all(path)) {
        const row = rows.get(old.symbol_name);
        if (!row) remove.run(old.id);
        else if (row.hash === old.hash && row.start_line === old.start_line)
          rows.delete(old.symbol_name);
      }
      for (const row of rows.values()) upsert.run(row);
    })();
  }

  /** Removes the rows of a file, or of all files in a folder. */
  forget(path: string): void {
    this.#statements.removePath.run({ path });
  }

  search(query: string, limit: number): SymbolRow[] {
    return this.#statements.search.all({ query, pattern: `%${query}%`, limit });
  }

  close(): void {
    this.#database.close();
  }
}

function prepareStatements(database: Sqlite.Database) {
  return {
    ofFile: database.prepare<[string], SymbolRow>("SELECT * FROM chunks WHERE file_path = ?"),
    remove: database.prepare<[string]>("DELETE FROM chunks WHERE id = ?"),
    removePath: database.prepare<{ path: string }>(
      "DELETE FROM chunks WHERE file_path = @path OR instr(file_path, @path || '/') = 1",
    ),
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
