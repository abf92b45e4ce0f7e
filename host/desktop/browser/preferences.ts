import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { isRecord, parseJson } from "#bridge/shared/json.ts";
import { pageOrigin } from "../server/access.ts";

const preferences = {
  // Previewed apps run in a frame, and sign-in there needs its cookies.
  profile: { cookie_controls_mode: 0, password_manager_enabled: false },
  credentials_enable_service: false,
  translate: { enabled: false },
};

/** The browser reads these before it starts; while it runs it keeps the file itself. */
export function seedPreferences(profile: string, added: object = {}): void {
  const folder = join(profile, "Default");
  const file = join(folder, "Preferences");
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const stored = readStored(file) ?? structuredClone({ ...preferences, ...added });
  if (allowNotifications(stored)) writeFileSync(file, JSON.stringify(stored));
}

function readStored(file: string): Record<string, unknown> | undefined {
  try {
    const stored = parseJson(readFileSync(file, "utf8"));
    return isRecord(stored) ? stored : undefined;
  } catch {
    return undefined;
  }
}

/**
 * For our own page alone. A permission that is set over the protocol also holds for the apps that
 * the page shows in its frames. Returns whether that is new.
 */
function allowNotifications(stored: Record<string, unknown>): boolean {
  let part = stored;
  for (const name of ["profile", "content_settings", "exceptions", "notifications"]) {
    const next = isRecord(part[name]) ? part[name] : {};
    part[name] = next;
    part = next;
  }
  const page = `${pageOrigin}:80,*`;
  if (part[page]) return false;
  part[page] = { setting: 1 };
  return true;
}
