import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { isRecord, parseJson } from "#bridge/shared/json.ts";
import { pageOrigin } from "../server/access.ts";

const preferences = {
  profile: { password_manager_enabled: false },
  credentials_enable_service: false,
  translate: { enabled: false },
};

export interface ProfileOptions {
  /** Added to the preferences of a new profile. */
  preferences?: object;
  /** A site in a frame of another one gets no cookies. Previewed apps run in a frame, and sign-in there needs them. */
  hasNoFrameCookies?: boolean;
}

/** The browser reads these before it starts; while it runs it keeps the file itself. */
export function seedPreferences(
  profile: string,
  { preferences: added, hasNoFrameCookies = false }: ProfileOptions = {},
): void {
  const folder = join(profile, "Default");
  const file = join(folder, "Preferences");
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const stored = readStored(file) ?? structuredClone({ ...preferences, ...added });
  const isChanged = [
    allowNotifications(stored),
    stopPreloading(stored),
    chooseFrameCookies(stored, hasNoFrameCookies),
  ].includes(true);
  if (isChanged) writeFileSync(file, JSON.stringify(stored));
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
 * A page that may not reach the web could else name sites for the browser to look up and connect to. Returns
 * whether that is new.
 */
function stopPreloading(stored: Record<string, unknown>): boolean {
  const net = isRecord(stored.net) ? stored.net : {};
  const isNew = net.network_prediction_options !== 2;
  stored.net = { ...net, network_prediction_options: 2 };
  return isNew;
}

/** Returns whether that is new. */
function chooseFrameCookies(stored: Record<string, unknown>, hasNone: boolean): boolean {
  const profile = isRecord(stored.profile) ? stored.profile : {};
  const mode = hasNone ? 1 : 0;
  const isNew = profile.cookie_controls_mode !== mode;
  stored.profile = { ...profile, cookie_controls_mode: mode };
  return isNew;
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
