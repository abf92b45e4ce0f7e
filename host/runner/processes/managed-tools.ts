import { join } from "node:path";
import { adoptSearchPath, prependPathEntry } from "#host/base/search-path.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import { getUserDataPath } from "#host/core/user-data.ts";
import { sanitizePathEnv } from "./sanitize-path.ts";

/** Where the host installs its own Node.js and pnpm. */
export const getManagedToolsDir = () => join(getUserDataPath(), "managed-tools");

export const managedPnpmDir = () => join(getManagedToolsDir(), "pnpm");

export const managedPnpmBinDir = () => join(managedPnpmDir(), "node_modules", ".bin");

export const managedPnpmEntryScript = () =>
  join(managedPnpmDir(), "node_modules", "pnpm", "bin", "pnpm.cjs");

/**
 * The environment of every command that may run pnpm: the managed one comes first, and neither
 * Corepack nor a project's `packageManager` pin refuses or replaces it.
 */
export function managedPnpmEnv(env: NodeJS.ProcessEnv = userEnvironment()): NodeJS.ProcessEnv {
  return {
    ...prependPathEntry(sanitizePathEnv(env), managedPnpmBinDir()),
    COREPACK_ENABLE_PROJECT_SPEC: "0",
    COREPACK_ENABLE_STRICT: "0",
    npm_config_package_manager_strict: "false",
    // pnpm would download the pinned version and run that. pnpm 11 reads the first. pnpm 10 reads the
    // second, and keeps names that begin with a small "npm_" from the scripts, which may run pnpm again.
    pnpm_config_pm_on_fail: "ignore",
    NPM_CONFIG_MANAGE_PACKAGE_MANAGER_VERSIONS: "false",
    // The advice on how to update does not apply to the managed pnpm. pnpm 11 reads the second.
    npm_config_update_notifier: "false",
    pnpm_config_update_notifier: "false",
    // Before each script it would install anew, without the options of the installation before.
    pnpm_config_verify_deps_before_run: "false",
  };
}

/** Puts the managed pnpm first on the host's own search path. */
export function applyManagedPnpmPath(): void {
  adoptSearchPath(prependPathEntry(process.env, managedPnpmBinDir()));
}
