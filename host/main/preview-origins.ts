import { existsSync } from "node:fs";
import Sqlite from "better-sqlite3";
import { getDatabasePath } from "#host/core/database/location.ts";
import {
  getProxyFallbackPortStart,
  getProxyPort,
  proxyPortAttempts,
} from "#host/runner/servers/ports.ts";

/** Where previews may have been shown. Reads a database that is not open yet, and may be an older one. */
export function previewOrigins(): string[] {
  const path = getDatabasePath();
  if (!existsSync(path)) return [];
  const database = new Sqlite(path, { readonly: true });
  try {
    const ids = database.prepare("SELECT id FROM apps").pluck().all() as number[];
    const fallback = getProxyFallbackPortStart();
    const ports = [
      ...ids.map((id) => getProxyPort(id)),
      ...Array.from({ length: proxyPortAttempts - 1 }, (_, index) => fallback + index),
    ];
    return ports.map((port) => `http://localhost:${port}`);
  } finally {
    database.close();
  }
}
