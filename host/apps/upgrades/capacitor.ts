import { existsSync } from "node:fs";
import { join } from "node:path";
import { externalError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { installedFiles } from "../changed-files.ts";
import { commitFiles } from "../commit-files.ts";
import { runPackageManager } from "./run-package-manager.ts";
import type { AppToolchain } from "./toolchain.ts";
import { findViteConfigPath } from "./vite-config.ts";

const log = createLogger("app_upgrade_utils");

const packages = ["core", "cli", "ios", "android"].map((name) => `@capacitor/${name}@7.4.4`);
const configNames = ["js", "ts", "json"].map((extension) => `capacitor.config.${extension}`);
const platforms = ["ios", "android"];

export function hasCapacitorConfig(appPath: string): boolean {
  return configNames.some((name) => existsSync(join(appPath, name)));
}

export function needsCapacitorUpgrade(appPath: string): boolean {
  return findViteConfigPath(appPath) !== undefined && !hasCapacitorConfig(appPath);
}

/** Only the failure of pnpm has a second one after it, that of npm. */
const failureOf = (what: string) => (manager: string) =>
  `Failed to install ${what}${manager === "pnpm" ? " via pnpm" : ""}`;

/**
 * Lets an app be built for phones, too. After a failure, what was done so far stays uncommitted, and the
 * next try goes on from there: Capacitor refuses to do any of it twice.
 */
export async function addCapacitorToApp({
  appName,
  appPath,
  toolchain,
}: {
  appName: string;
  appPath: string;
  toolchain: AppToolchain;
}): Promise<void> {
  await runPackageManager(toolchain, appPath, {
    what: "Capacitor dependencies",
    errorPrefix: failureOf("Capacitor dependencies"),
    pnpm: ["add", "--ignore-workspace-root-check", ...packages],
    npm: ["install", ...packages],
    yarnOrBun: ["add", ...packages],
  });
  if (!hasCapacitorConfig(appPath))
    await toolchain.runLoggedCommand({
      command: "npx",
      args: ["cap", "init", appName, mobileAppId(appName), "--web-dir=dist"],
      cwd: appPath,
      successMessage: "Capacitor initialized successfully",
      errorPrefix: "Failed to initialize Capacitor",
    });
  await runPackageManager(toolchain, appPath, {
    what: "Development dependencies",
    errorPrefix: failureOf("development dependencies"),
    pnpm: ["install", "--prod=false"],
    npm: ["install", "--include=dev"],
    yarnOrBun: ["install"],
  });
  for (const platform of platforms) await addPlatform(toolchain, appPath, platform);
  await commit(appPath);
}

async function addPlatform(toolchain: AppToolchain, cwd: string, platform: string): Promise<void> {
  const isAdded = () => existsSync(join(cwd, platform));
  if (isAdded()) return;
  try {
    await toolchain.runLoggedCommand({
      command: "npx",
      args: ["cap", "add", platform],
      cwd,
      successMessage: `The platform ${platform} was added successfully`,
      errorPrefix: "Failed to add iOS and Android platforms",
    });
  } catch (error) {
    // The command ends with a first sync, which fails on a Mac without Xcode. Opening the project does it again.
    if (!isAdded()) throw error;
    log.warn(`Added the platform ${platform}, but could not sync it:`, error);
  }
}

/**
 * Phones accept an id only if each part of it begins with a letter. An app replaces another one of the
 * same id, so a name in Chinese, of which no letter is left, gives the numbers of its characters.
 */
function mobileAppId(appName: string): string {
  const numbers = () =>
    Array.from(appName, (letter) => letter.codePointAt(0)?.toString(16)).join("");
  const name = appName.toLowerCase().replace(/[^a-z0-9]/g, "") || numbers();
  return `com.example.${/^[a-z]/.test(name) ? name : `app${name}`}`;
}

async function commit(path: string): Promise<void> {
  try {
    const message = "add Capacitor for mobile app support";
    await commitFiles(path, [...installedFiles, ...configNames, ...platforms], message);
  } catch (error) {
    log.error("Failed to commit Capacitor changes:", error);
    const message = `Failed to commit Capacitor changes. Please commit them manually. Error: ${String(error)}`;
    throw externalError(message, error);
  }
}
