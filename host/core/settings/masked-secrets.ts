// Windows see that a secret is there, and so much of a key that the user recognises it.
import { secretValueSchema, type UserSettings } from "#bridge/shared/settings-record.ts";
import { removeAt, setValueAt, valueAt } from "./key-path.ts";
import { secretFields } from "./secret-fields.ts";
import { readSettings } from "./store.ts";

const bullets = "••••••••";

/** Shows both ends of a long key. */
export function maskKey(key: string): string {
  if (!key.trim()) return key;
  return key.length < 12 ? bullets : key.slice(0, 4) + bullets + key.slice(-4);
}

/** What a window may have of the settings. */
export function maskSecrets(settings: UserSettings): UserSettings {
  const masked = structuredClone(settings);
  for (const { path } of secretFields(masked)) {
    const { value } = secretValueSchema.parse(valueAt(masked, path));
    const hint = path.at(-1) === "apiKey" ? maskKey(value) : value && bullets;
    setValueAt(masked, path, { value: hint, isMasked: true });
  }
  return masked;
}

/** Puts the stored secrets back where a window's change has them masked. */
export function unmaskSecrets(update: Partial<UserSettings>): Partial<UserSettings> {
  const unmasked = structuredClone(update);
  const stored = readSettings();
  for (const { path } of secretFields(unmasked)) {
    if (!secretValueSchema.parse(valueAt(unmasked, path)).isMasked) continue;
    const secret = valueAt(stored, path);
    if (secret === undefined) removeAt(unmasked, path);
    else setValueAt(unmasked, path, secret);
  }
  return unmasked;
}
