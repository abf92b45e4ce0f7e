import { ErrorKind, preconditionError, VelkrinStudioError } from "#bridge/shared/errors.ts";
import {
  plaintextMarker,
  type SecretValue,
  secretStoreMarker,
  secretValueSchema,
} from "#bridge/shared/settings-record.ts";
import type { SecretStore } from "#host/desktop/types.ts";
import { buildMode } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import { LegacyKeychain } from "./legacy-keychain.ts";
import type { PreservedSecret } from "./preserved-secrets.ts";
import type { SecretField } from "./secret-fields.ts";

const log = createLogger("settings");

let store: SecretStore | null = null;
let mode = buildMode();
let keychain = new LegacyKeychain();
const warnedPaths = new Set<string>();

/** Start-up hands in the platform's secret store, before anything reads or writes a secret. */
export function setSecretStore(
  secretStore: SecretStore | null,
  options: { mode?: typeof mode; keychain?: LegacyKeychain } = {},
): void {
  store = secretStore;
  mode = options.mode ?? buildMode();
  keychain = options.keychain ?? new LegacyKeychain();
  warnedPaths.clear();
}

export function legacyKeychain(): LegacyKeychain {
  return keychain;
}

/** Settings with encrypted secrets were used before start-up opened the secret store. */
export class SecretStoreNotOpenError extends VelkrinStudioError {
  constructor() {
    super("The secret store is not open yet.", ErrorKind.Precondition);
    this.name = "SecretStoreNotOpenError";
  }
}

function openStore(): SecretStore {
  if (!store) throw new SecretStoreNotOpenError();
  return store;
}

/**
 * The stored form of a plain text. Test builds keep it readable; anywhere else a store that can't
 * encrypt fails the write, for a token in plain text would also reach every backup.
 */
export function encryptSettingsSecret(text: string): SecretValue {
  const value = text.trim();
  if (mode === "test") return { value, encryptionType: plaintextMarker };
  return {
    value: openStore().encrypt(value).toString("base64"),
    encryptionType: secretStoreMarker,
  };
}

/** The plain text of a stored secret; throws when the store can't decrypt it. */
function decryptSettingsSecret({ value, encryptionType = plaintextMarker }: SecretValue): string {
  if (encryptionType === plaintextMarker) return value.trim();
  return openStore().decrypt(Buffer.from(value, "base64")).trim();
}

/** Marks a secret in the database that is only encoded: by a test build, or by an older version. */
const unencryptedPrefix = "plain:";

export function isSecretEncryptionAvailable(): boolean {
  return openStore().available();
}

/** The form in which the database keeps a secret. It fails as `encryptSettingsSecret` does. */
export function encryptSecret(text: string): string {
  return mode === "test"
    ? unencryptedPrefix + Buffer.from(text).toString("base64")
    : openStore().encrypt(text).toString("base64");
}

export function decryptSecret(stored: string): string {
  if (stored.startsWith(unencryptedPrefix))
    return Buffer.from(stored.slice(unencryptedPrefix.length), "base64").toString();
  const secrets = openStore();
  try {
    return secrets.decrypt(Buffer.from(stored, "base64"));
  } catch (cause) {
    throw preconditionError(
      "A stored login can't be read: the key that protects it is locked, or another one by now. Unlock the system's keyring, or connect the account again.",
      cause,
    );
  }
}

/**
 * The secret as the settings record holds it in memory, or nothing when its key has to go. A secret
 * that can't be decrypted now is noted in `preserved`, when given, and then stays as it is stored.
 */
export function decryptStoredSecret(
  stored: unknown,
  { path, label }: SecretField,
  preserved: PreservedSecret[] | null,
): SecretValue | undefined {
  const checked = secretValueSchema.safeParse(stored);
  if (!checked.success) {
    log.warn(
      `Could not decrypt ${label}; stored secret shape is invalid, so it will not be preserved.`,
    );
    return undefined;
  }
  const secret = checked.data;
  try {
    return { ...secret, value: decryptSettingsSecret(secret) };
  } catch (error) {
    if (error instanceof SecretStoreNotOpenError) throw error;
    const recovered = keychain.recover(secret.value);
    if (recovered !== null) {
      log.info(`Recovered ${label} with a legacy Keychain identity.`);
      return { ...secret, value: recovered.trim() };
    }
    warnOnce(path.join("."), label, error);
  }
  if (!preserved) return undefined;
  preserved.push({ path, secret });
  return secret;
}

function warnOnce(path: string, label: string, error: unknown): void {
  if (warnedPaths.has(path)) return;
  warnedPaths.add(path);
  log.warn(
    `Could not decrypt ${label}; preserving the stored secret so it can be recovered if the encryption key becomes available again.`,
    error,
  );
}
