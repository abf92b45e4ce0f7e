import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import type { z } from "zod";
import { clamp } from "#bridge/shared/clamp.ts";
import { isRecord } from "#bridge/shared/json.ts";
import {
  defaultUserSettings,
  normalizeChatMode,
  type StoredUserSettings,
  storedUserSettingsSchema,
  type UserSettings,
  userSettingsSchema,
} from "#bridge/shared/settings-record.ts";
import { decodeText } from "#host/base/text-encoding.ts";
import { type PlainRecord, removeAt, setValueAt, valueAt } from "./key-path.ts";
import type { PreservedSecret } from "./preserved-secrets.ts";
import { organizationsPath, secretFields } from "./secret-fields.ts";
import { decryptStoredSecret } from "./secrets.ts";

// One per run: the random id in it lasts once a write brings it into the file.
const defaults = defaultUserSettings(randomUUID());

/** A copy that the caller may change. */
export function freshDefaults(): UserSettings {
  return structuredClone(defaults);
}

export interface SettingsFile {
  settings: UserSettings;
  preserved: PreservedSecret[];
}

/**
 * Reads one settings file; throws when it can't be read whole. Secrets that can't be decrypted are
 * left out, or kept as stored for a write that follows.
 */
export function readSettingsFile(
  path: string,
  { preserveUndecryptable = false } = {},
): SettingsFile {
  const file = readStoredRecord(path);
  const record: PlainRecord = { ...defaults, ...file, hasRunBefore: file.hasRunBefore ?? true };
  delete record.imageSearch;
  const preserved: PreservedSecret[] = [];
  decryptSecrets(record, preserveUndecryptable ? preserved : null);
  const { data, error } = storedUserSettingsSchema.safeParse(record);
  const stored = data ?? storedUserSettingsSchema.parse(withoutUnknownChoices(record, error));
  const settings = migrateSettings(stored);
  return { settings: userSettingsSchema.parse(settings), preserved };
}

/** The record as it is stored. People edit the file, also with editors that save it in UTF-16. */
export function readStoredRecord(path: string): PlainRecord {
  const bytes = readFileSync(path);
  const text = decodeText(bytes)?.text ?? bytes.toString();
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    // The parser's own message quotes the text around the fault, which may be a secret.
    throw new Error("The settings file is not valid JSON.");
  }
  if (!isRecord(value)) throw new Error("The settings file holds no record.");
  return value;
}

/** Older versions stored these texts in place of a key. */
const placeholder = /^(Not Set$|Invalid Key)/;

function decryptSecrets(record: PlainRecord, preserved: PreservedSecret[] | null): void {
  for (const field of secretFields(record)) {
    const secret = decryptStoredSecret(valueAt(record, field.path), field, preserved);
    if (secret && !placeholder.test(secret.value)) setValueAt(record, field.path, secret);
    else removeAt(record, field.path);
  }
  const organizations = valueAt(record, organizationsPath);
  if (!isRecord(organizations)) return;
  for (const [slug, organization] of Object.entries(organizations)) {
    const isComplete =
      isRecord(organization) && organization.accessToken && organization.refreshToken;
    if (!isComplete) delete organizations[slug];
  }
}

/** What only a newer version lets people choose must not cost them all settings in this one. */
function withoutUnknownChoices(record: PlainRecord, { issues }: z.ZodError): PlainRecord {
  const known = structuredClone(record);
  for (const issue of issues) {
    const path = issue.path.map(String);
    if (issue.code === "invalid_value" && typeof valueAt(known, path) === "string")
      removeAt(known, path);
  }
  return { ...defaults, ...known };
}

const retiredKeys = ["enableNativeGit", "enableAutoFixProblems", "thinkingBudget"];

/** Brings the record of an older version to the current form. */
function migrateSettings(stored: StoredUserSettings): PlainRecord {
  const settings: PlainRecord = { ...stored };
  for (const key of retiredKeys) delete settings[key];
  if (stored.proSmartContextOption === "conservative") delete settings.proSmartContextOption;
  for (const key of ["selectedChatMode", "defaultChatMode"] as const) {
    if (stored[key]) settings[key] = normalizeChatMode(stored[key]);
  }
  if (stored.maxToolCallSteps !== undefined) {
    settings.maxToolCallSteps = clamp(stored.maxToolCallSteps, 50, 800);
  }
  if (stored.enableChatCompletionNotifications !== undefined) {
    settings.enableChatEventNotifications ??= stored.enableChatCompletionNotifications;
  }
  settings.enableAppBlueprint ??= true;
  return settings;
}
