import type { ClientBase } from "pg";

export interface PostgresConnectionOptions {
  ssl?: boolean;
  maxConnections?: number;
  connectionTimeoutMs?: number;
  queryTimeoutMs?: number;
  statementTimeoutMs?: number;
  lockTimeoutMs?: number;
}

/** Runs `work` on a connection of its own, which is closed before the result is returned. */
export async function withPostgresClient<T>(
  url: string,
  options: PostgresConnectionOptions,
  work: (client: ClientBase) => Promise<T>,
): Promise<T> {
  const { Pool } = await import("pg");
  const serverOptions = Object.entries({
    statement_timeout: options.statementTimeoutMs,
    lock_timeout: options.lockTimeoutMs,
  }).flatMap(([name, value]) => (value === undefined ? [] : [`-c ${name}=${value}`]));
  const pool = new Pool({
    connectionString: url,
    max: options.maxConnections ?? 1,
    ssl: options.ssl,
    connectionTimeoutMillis: options.connectionTimeoutMs,
    query_timeout: options.queryTimeoutMs,
    options: serverOptions.join(" ") || undefined,
  });
  // A lost connection fails the running query. It is also emitted as an "error" event, which would
  // end the process if nobody listened.
  pool.on("error", () => {}).on("connect", (client) => client.on("error", () => {}));
  try {
    const client = await pool.connect();
    try {
      return await work(client);
    } finally {
      client.release();
    }
  } finally {
    await pool.end();
  }
}
