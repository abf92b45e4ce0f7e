import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { mkdirSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import type * as NativeKeyring from "@napi-rs/keyring";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { renamePathSync } from "#host/base/rename.ts";
import { writeWholeFileSync } from "#host/base/write-whole-file.ts";
import type { SecretStore } from "./types.ts";

const log = createLogger("secrets");

const algorithm = "aes-256-gcm";
const keyBytes = 32;
const ivBytes = 12;
const tagBytes = 16;

// The first byte of each encrypted value says which key opens it.
const underKeyringKey = 1;
const underFileKey = 2;

/** Keeps one key for the user; both operations fail while it is locked or missing. */
export interface Keyring {
  read(): Buffer | null;
  write(key: Buffer): void;
}

/**
 * Encrypts with a key from the system's keyring, and while there is none with a key file that only
 * this user can read. The keyring is asked at the first use, and the user may then have to unlock
 * it. Tests hand in another one, or null for none.
 */
export function openSecretStore(userData: string, keyring?: Keyring | null): SecretStore {
  const keyringKey =
    keyring === undefined ? systemKeyringKey : once(() => keyring && keyOfKeyring(keyring));
  let problem: string | null = null;
  const fileKey = once(() =>
    keyOfFile(join(userData, "secret.key"), (aside) => {
      problem = `The key that protects your API keys and logins was damaged, so they have to be entered again. It was moved to ${aside}`;
    }),
  );

  const keyInUse = (): [mark: number, key: Buffer] | null => {
    const fromKeyring = keyringKey();
    if (fromKeyring) return [underKeyringKey, fromKeyring];
    const fromFile = fileKey();
    return fromFile && [underFileKey, fromFile];
  };

  return {
    available: () => keyInUse() !== null,
    problem: () => problem,

    encrypt(text) {
      const inUse = keyInUse();
      if (!inUse) throw new Error("There is no key to encrypt secrets with.");
      const [mark, key] = inUse;
      const iv = randomBytes(ivBytes);
      const cipher = createCipheriv(algorithm, key, iv);
      const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([Buffer.from([mark]), iv, cipher.getAuthTag(), body]);
    },

    decrypt(bytes) {
      const mark = bytes[0];
      if (mark !== underKeyringKey && mark !== underFileKey)
        throw new Error("This is no value of the secret store.");
      const key = mark === underKeyringKey ? keyringKey() : fileKey();
      if (!key) {
        problem ??= lockedKeyring;
        throw new Error("The key of this secret is locked or missing.");
      }
      const tagStart = 1 + ivBytes;
      const bodyStart = tagStart + tagBytes;
      const decipher = createDecipheriv(algorithm, key, bytes.subarray(1, tagStart), {
        authTagLength: tagBytes,
      }).setAuthTag(bytes.subarray(tagStart, bodyStart));
      return decipher.update(bytes.subarray(bodyStart), undefined, "utf8") + decipher.final("utf8");
    },
  };
}

const keyringName = process.platform === "darwin" ? "keychain" : "keyring";
const lockedKeyring = `Your saved API keys and logins cannot be read, because the system's ${keyringName} was not opened. Start Morvint Studio again, and allow it to use the ${keyringName}.`;

/** Asks a source of keys only once in a run: each time could be another question to the user. */
function once(find: () => Buffer | null): () => Buffer | null {
  let key: Buffer | null | undefined;
  return () => (key === undefined ? (key = find()) : key);
}

function keyOfKeyring(keyring: Keyring): Buffer | null {
  try {
    // A locked keyring fails here, so that no new key ever takes the place of the one in it.
    const stored = keyring.read();
    if (stored) return stored;
    keyring.write(randomBytes(keyBytes));
    return keyring.read();
  } catch (error) {
    log.warn("No system keyring; secrets are encrypted with the key file:", errorMessage(error));
    return null;
  }
}

function keyOfFile(path: string, onSetAside: (aside: string) => void): Buffer | null {
  try {
    return readKeyFile(path, onSetAside) ?? createKeyFile(path);
  } catch (error) {
    log.error("Could not read or create the key file:", error);
    return null;
  }
}

function readKeyFile(path: string, onSetAside: (aside: string) => void): Buffer | null {
  try {
    const key = readFileSync(path);
    if (key.length === keyBytes) return key;
    // The damaged file may be repairable, and every stored secret depends on it.
    const aside = `${path}.damaged-${Date.now()}`;
    renamePathSync(path, aside);
    log.error(`The key file is damaged and was moved to ${aside}`);
    onSetAside(aside);
    return null;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw error;
  }
}

function createKeyFile(path: string): Buffer {
  const key = randomBytes(keyBytes);
  mkdirSync(dirname(path), { recursive: true });
  // On disk before the first value depends on it.
  writeWholeFileSync(path, key, { mode: 0o600 });
  return key;
}

function keyringEntry() {
  // Native code: a Windows without the runtime that it needs cannot load it, and has the key file.
  const { Entry } = createRequire(import.meta.url)("@napi-rs/keyring") as typeof NativeKeyring;
  return new Entry("Morvint Studio", "secrets", {
    // By default Linux may fall back to kernel memory, and a restart would lose every secret.
    linux: { store: "secret-service" },
  });
}

const systemKeyring: Keyring = {
  read() {
    const key = keyringEntry().getSecret();
    return key && Buffer.from(key);
  },
  write: (key) => keyringEntry().setSecret(key),
};

const systemKeyringKey = once(() => keyOfKeyring(systemKeyring));
