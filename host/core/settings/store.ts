import { copyFileSync, existsSync, readdirSync, rmSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { z } from "zod";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import {
  secretValueSchema,
  storedUserSettingsSchema,
  type UserSettings,
} from "#bridge/shared/settings-record.ts";
import { createLogger } from "#host/base/logging.ts";
import { serviceAddress } from "../service-addresses.ts";
import { getUserDataPath } from "../user-data.ts";
import { writeFileAtomicWithBackup } from "./atomic-file.ts";
import { queueErrorToast } from "./error-toasts.ts";
import { type KeyPath, type PlainRecord, setValueAt, valueAt } from "./key-path.ts";
import { takeOutPreserved } from "./preserved-secrets.ts";
import { secretFields } from "./secret-fields.ts";
import { encryptSettingsSecret, SecretStoreNotOpenError } from "./secrets.ts";
import { freshDefaults, readSettingsFile, type SettingsFile } from "./settings-file.ts";

const log = createLogger("settings");

export function getSettingsPath(): string {
  return join(getUserDataPath(), "user-settings.json");
}

/**
 * The settings as they are on disk now, with every secret in plain text; one that can't be decrypted
 * is absent. Never throws: an unreadable file falls back to its copy and then to the defaults.
 */
export function readSettings(): UserSettings {
  const path = getSettingsPath();
  try {
    return existsSync(path) ? readSettingsFile(path).settings : restoreOrCreate(path);
  } catch (error) {
    log.error("Error reading settings:", error);
    return readBackup(path) ?? freshDefaults();
  }
}

function restoreOrCreate(path: string): UserSettings {
  const backup = `${path}.bak`;
  if (existsSync(backup)) {
    try {
      copyFileSync(backup, path);
      return readSettingsFile(path).settings;
    } catch (error) {
      // The copy is good and only its secrets have to wait: don't put defaults over it.
      if (error instanceof SecretStoreNotOpenError) throw error;
    }
  }
  const defaults = freshDefaults();
  writeFileAtomicWithBackup(path, JSON.stringify(defaults, null, 2));
  return defaults;
}

function readBackup(path: string): UserSettings | null {
  const backup = `${path}.bak`;
  if (!existsSync(backup)) return null;
  try {
    log.info("Recovering settings from user-settings.json.bak");
    return readSettingsFile(backup).settings;
  } catch {
    return null;
  }
}

interface WriteBase extends SettingsFile {
  isUnreadable: boolean;
}

/** What a write starts from; secrets that can't be decrypted are in it as they are stored. */
function readSettingsForWrite(path: string): WriteBase {
  const backup = `${path}.bak`;
  const hasFile = existsSync(path);
  if (hasFile) {
    try {
      return { ...readPreserving(path), isUnreadable: false };
    } catch (error) {
      // The file is fine; a write now would put the defaults in its place.
      if (error instanceof SecretStoreNotOpenError) throw error;
      log.error("Existing settings file is unreadable:", error);
    }
  }
  if (existsSync(backup)) {
    try {
      const file = readPreserving(backup);
      if (hasFile) log.info("Recovered unreadable settings from user-settings.json.bak");
      return { ...file, isUnreadable: hasFile };
    } catch (error) {
      if (error instanceof SecretStoreNotOpenError) throw error;
    }
  }
  if (hasFile) queueErrorToast(unreadableSettingsToast());
  return { settings: freshDefaults(), preserved: [], isUnreadable: hasFile };
}

function readPreserving(path: string): SettingsFile {
  return readSettingsFile(path, { preserveUndecryptable: true });
}

function unreadableSettingsToast() {
  const site = serviceAddress("documentation");
  return {
    message:
      "Morvint Studio could not read your existing settings file, so it fell back to default settings.",
    ...(site && {
      action: { label: "Read restore docs", url: `${site}/docs/restore-settings` },
    }),
  };
}

/**
 * Changes the given top-level keys, each as a whole; a key without a value is removed. Secrets are
 * given in plain text. Throws a `VelkrinStudioError` when nothing was written.
 */
export function writeSettings(update: Partial<UserSettings>): void {
  try {
    const path = getSettingsPath();
    const { settings: base, preserved, isUnreadable } = readSettingsForWrite(path);
    const merged: PlainRecord = structuredClone({ ...base, ...update });
    const restored = takeOutPreserved(preserved, { base, update, merged });
    for (const field of secretFields(merged)) encryptAt(merged, field.path);
    for (const { path: place, secret } of restored) setValueAt(merged, place, secret);
    delete merged.imageSearch;
    const text = JSON.stringify(storedUserSettingsSchema.parse(merged), null, 2);
    writeFileAtomicWithBackup(path, text, { isUnreadable });
  } catch (error) {
    log.error("Error writing settings:", error);
    if (error instanceof VelkrinStudioError) throw error;
    throw new VelkrinStudioError(
      `Failed to write settings: ${errorMessage(error)}`,
      error instanceof z.ZodError ? ErrorKind.Validation : ErrorKind.External,
      { cause: error },
    );
  }
}

function encryptAt(record: PlainRecord, path: KeyPath): void {
  const { value } = secretValueSchema.parse(valueAt(record, path));
  setValueAt(record, path, encryptSettingsSecret(value));
}

/** Writes settings where a failure must not stop the work; `context` completes the log line. */
export function tryWriteSettings(update: Partial<UserSettings>, context: string): boolean {
  try {
    writeSettings(update);
    return true;
  } catch (error) {
    log.error(`Failed to write settings while ${context}:`, error);
    return false;
  }
}

/** For the reset of all data: removes the settings with every copy, and the tokens in them. */
export function deleteSettingsFiles(): void {
  const path = getSettingsPath();
  const folder = dirname(path);
  if (!existsSync(folder)) return;
  for (const name of readdirSync(folder)) {
    if (name.startsWith(basename(path))) rmSync(join(folder, name), { force: true });
  }
}
