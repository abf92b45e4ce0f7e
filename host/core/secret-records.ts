// Maps of secrets, such as the environment or the headers of an MCP server, as the database keeps them.
import { z } from "zod";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { decryptSecret, encryptSecret } from "./settings/index.ts";

const logger = createLogger("secret_storage");

export const secretMapSchema = z.record(z.string(), z.string());
export type SecretMap = z.infer<typeof secretMapSchema>;

/**
 * "ok" with null means that nothing is stored; "unreadable" means that something is, but it can't
 * be read.
 */
export type SecretRecordRead = { status: "ok"; value: SecretMap | null } | { status: "unreadable" };

/**
 * An empty map becomes null, just like a missing one, so no encrypted text ever stands for "no
 * entries".
 */
export function encryptSecretRecord(map: SecretMap | null | undefined): string | null {
  return map && Object.keys(map).length > 0 ? encryptSecret(JSON.stringify(map)) : null;
}

/** Null for what can't be decrypted now, or does not fit the schema. */
export function decryptSecretJson<T>(stored: string | null, schema: z.ZodType<T>): T | null {
  // Null also comes back for null or empty input, so the result alone doesn't tell "nothing
  // stored" from "unreadable"; `readSecretRecord` makes that distinction.
  try {
    return stored ? schema.parse(JSON.parse(decryptSecret(stored))) : null;
  } catch {
    return null;
  }
}

export function decryptSecretRecord(stored: string | null): SecretMap | null {
  return decryptSecretJson(stored, secretMapSchema);
}

/** `plaintext` is the column that older versions wrote. */
export function readSecretRecord(
  encrypted: string | null,
  plaintext: SecretMap | null,
): SecretRecordRead {
  const value = encrypted ? decryptSecretRecord(encrypted) : plaintext;
  // Without encrypted text the plaintext is the answer, even if null. An empty map that was
  // decrypted counts as read, since an object is truthy.
  if (value || !encrypted) return { status: "ok", value };
  if (plaintext) {
    logger.warn("Could not read an encrypted MCP secret; falling back to the plaintext column");
    return { status: "ok", value: plaintext };
  }
  logger.error("Could not read an encrypted MCP secret and no plaintext fallback exists");
  return { status: "unreadable" };
}

/**
 * For callers that can't go on without the secrets: null still passes, as it means none are
 * stored, and only "unreadable" throws. `serverName` and `what` serve the message alone.
 */
export function requireReadableSecretRecord(
  read: SecretRecordRead,
  serverName: string,
  what: "environment variables" | "headers",
): SecretMap | null {
  if (read.status === "ok") return read.value;
  throw new VelkrinStudioError(
    `Could not decrypt the ${what} for "${serverName}". This usually means the OS keyring is unavailable. Fix the keyring and try again, or re-enter the values.`,
    ErrorKind.Precondition,
  );
}
