import { isDeepStrictEqual } from "node:util";
import { db } from "../database/index.ts";
import { type SecretMap, secretMapSchema } from "../secret-records.ts";
import { createLogger } from "#host/base/logging.ts";

const logger = createLogger("mcp_secrets");

/** How maps of secrets are stored as text. */
export interface SecretRecords {
  isSecretEncryptionAvailable(): boolean;
  encryptSecretRecord(map: SecretMap | null): string | null;
  /** Null for a text that can't be read now. */
  decryptSecretRecord(stored: string | null): SecretMap | null;
}

/** Marks what was stored while there was nothing to encrypt with. */
const unencrypted = "plain:";

const columnPairs = [
  { plain: "env_json", encrypted: "env_encrypted" },
  { plain: "headers_json", encrypted: "headers_encrypted" },
] as const;
type Row = { id: number } & Record<
  (typeof columnPairs)[number]["plain" | "encrypted"],
  string | null
>;

/** Keeps the secrets of MCP servers only in encrypted form. Returns how many values changed. */
export function encryptStoredMcpSecrets(secrets: SecretRecords): number {
  try {
    const candidates = columnPairs.map(
      ({ plain, encrypted }) => `${plain} IS NOT NULL OR ${encrypted} LIKE '${unencrypted}%'`,
    );
    const rows = db.$client
      .prepare<[], Row>(
        `SELECT id, env_json, env_encrypted, headers_json, headers_encrypted
         FROM mcp_servers WHERE ${candidates.join(" OR ")}`,
      )
      .all();
    let changed = 0;
    for (const row of rows) {
      for (const pair of columnPairs) changed += encryptPair(secrets, row, pair);
    }
    if (changed > 0) logger.info(`Encrypted ${changed} stored MCP secret(s).`);
    return changed;
  } catch (error) {
    logger.error("Failed to encrypt stored MCP secrets", error);
    return 0;
  }
}

function encryptPair(
  secrets: SecretRecords,
  row: Row,
  { plain, encrypted }: (typeof columnPairs)[number],
): number {
  const map = readMap(row[plain]);
  const decision = decideMcpSecretUpdate(secrets, map, row[encrypted]);
  const next = { plain: row[plain], encrypted: decision === undefined ? row[encrypted] : decision };
  if (map && next.encrypted) next.plain = null;
  if (next.plain === row[plain] && next.encrypted === row[encrypted]) return 0;
  // Leaves alone what a request has changed since the row was read.
  return db.$client
    .prepare(
      `UPDATE mcp_servers SET ${plain} = ?, ${encrypted} = ?
       WHERE id = ? AND ${plain} IS ? AND ${encrypted} IS ?`,
    )
    .run(next.plain, next.encrypted, row.id, row[plain], row[encrypted]).changes;
}

function readMap(json: string | null): SecretMap | null {
  try {
    return secretMapSchema.nullable().parse(JSON.parse(json ?? "null"));
  } catch {
    return null;
  }
}

/** What the encrypted column should hold; undefined leaves it as it is. */
function decideMcpSecretUpdate(
  secrets: SecretRecords,
  map: SecretMap | null,
  stored: string | null,
): string | null | undefined {
  const upgradable = stored?.startsWith(unencrypted) && secrets.isSecretEncryptionAvailable();
  if (map === null) {
    const held = upgradable ? secrets.decryptSecretRecord(stored) : null;
    return held && Object.keys(held).length > 0 ? secrets.encryptSecretRecord(held) : undefined;
  }
  if (Object.keys(map).length === 0) return stored ? null : undefined;
  const isCurrent = !upgradable && isDeepStrictEqual(secrets.decryptSecretRecord(stored), map);
  return isCurrent ? undefined : secrets.encryptSecretRecord(map);
}
