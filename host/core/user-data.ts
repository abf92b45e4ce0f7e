import { chmodSync, mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";

let shellUserData: string | null = null;

/**
 * Start-up names the folder in which the desktop shell keeps the data of this application; null
 * leaves the shell again. Tests point it at a temporary folder.
 */
export function setShellUserData(path: string | null): void {
  shellUserData = path;
}

/** The folder that the platform provides for the data of applications, one subfolder for each. */
export function platformAppDataFolder(
  platform: NodeJS.Platform = process.platform,
  env: NodeJS.ProcessEnv = process.env,
  home: string = homedir(),
): string {
  if (platform === "darwin") return join(home, "Library", "Application Support");
  if (platform === "win32") return env.APPDATA || join(home, "AppData", "Roaming");
  return env.XDG_CONFIG_HOME || join(home, ".config");
}

/** Closes the folder to other users of the machine: older versions left it open to them. */
export function createUserData(): string {
  const path = getUserDataPath();
  mkdirSync(path, { recursive: true });
  chmodSync(path, 0o700);
  return path;
}

/** The host's own data of this user: settings, database, logs. Whoever writes first creates it. */
export function getUserDataPath(env: NodeJS.ProcessEnv = process.env): string {
  const isDevelopment = env.NODE_ENV === "development";
  if (isDevelopment) {
    const override = env.MORVINT_DEV_USER_DATA_DIR ?? env.VELKRIN_STUDIO_DEV_USER_DATA_DIR;
    if (override?.trim()) return resolve(override.trim());
  }
  return !isDevelopment && shellUserData !== null ? shellUserData : resolve("userData");
}
