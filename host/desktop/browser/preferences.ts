import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const preferences = {
  // Previewed apps run in a frame, and sign-in there needs its cookies.
  profile: { cookie_controls_mode: 0, password_manager_enabled: false },
  credentials_enable_service: false,
  translate: { enabled: false },
};

/** The browser reads these before its first start; later it keeps the file itself. */
export function seedPreferences(profile: string, added: object = {}): void {
  const folder = join(profile, "Default");
  const file = join(folder, "Preferences");
  if (existsSync(file)) return;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(file, JSON.stringify({ ...preferences, ...added }));
}
