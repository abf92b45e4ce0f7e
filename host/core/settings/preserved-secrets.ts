import { isRecord } from "#bridge/shared/json.ts";
import type { SecretValue } from "#bridge/shared/settings-record.ts";
import {
  hasPath,
  type KeyPath,
  parentOf,
  type PlainRecord,
  removeAt,
  setValueAt,
  valueAt,
} from "./key-path.ts";
import { organizationsPath } from "./secret-fields.ts";

/** A secret that can't be decrypted now, as it is stored. */
export interface PreservedSecret {
  path: KeyPath;
  secret: SecretValue;
}

/** The records of one write: `merged` is `base` with the top-level keys of `update`. */
export interface SettingsUpdate {
  base: PlainRecord;
  update: PlainRecord;
  merged: PlainRecord;
}

/**
 * Takes the preserved secrets out of `merged`, so that they are not encrypted a second time, and
 * returns those that the update neither replaces nor removes: they go back as they were stored.
 */
export function takeOutPreserved(
  preserved: readonly PreservedSecret[],
  records: SettingsUpdate,
): PreservedSecret[] {
  return preserved.filter((entry) => outlivesUpdate(entry, records));
}

function outlivesUpdate({ path, secret }: PreservedSecret, records: SettingsUpdate): boolean {
  const { merged, update } = records;
  const current = valueAt(merged, path);
  if (isSameSecret(current, secret)) {
    removeAt(merged, path);
    return true;
  }
  if (current !== undefined || hasPath(update, path)) return false;
  if (bringBackOrganization(path, records)) {
    removeAt(merged, path);
    return true;
  }
  return parentOf(merged, path) !== undefined;
}

/** An update of the Supabase record can't know an organization whose tokens were unreadable. */
function bringBackOrganization(path: KeyPath, { base, update, merged }: SettingsUpdate): boolean {
  const organization = path.slice(0, -1);
  const isOrganizationToken =
    organization.length === 3 && organizationsPath.every((key, index) => path[index] === key);
  if (!isOrganizationToken || hasPath(update, organization)) return false;
  const stored = valueAt(base, organization);
  if (!isRecord(stored) || !isRecord(valueAt(merged, organizationsPath))) return false;
  setValueAt(merged, organization, structuredClone(stored));
  return true;
}

function isSameSecret(value: unknown, secret: SecretValue): boolean {
  return (
    isRecord(value) &&
    value.value === secret.value &&
    value.encryptionType === secret.encryptionType
  );
}
