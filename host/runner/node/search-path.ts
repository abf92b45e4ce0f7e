// Puts together the search path on which everything that runs for the user finds its tools.
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { createLogger } from "#host/base/logging.ts";
import { readUserSearchPath } from "#host/base/login-shell.ts";
import {
  adoptSearchPath,
  prependPathEntry,
  searchPathEntries,
  withSearchPath,
} from "#host/base/search-path.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { forgetFoundPnpm } from "../pnpm/probes.ts";
import { applyManagedPnpmPath } from "../processes/managed-tools.ts";
import { clearPathSanitizeCache, sanitizePathEnv } from "../processes/sanitize-path.ts";
import { WindowsPathReader } from "../processes/windows-path.ts";
import { findNodeIn, managedNodeBinFolder } from "./installation.ts";

const log = createLogger("node_handlers");

const windowsPathReader = new WindowsPathReader();

/** What the host was started with, before any refresh has changed it. */
let inheritedPath: string[] | undefined;
let systemPath: string[] | undefined;
let lastRefresh: Promise<void> = Promise.resolve();

/** Reads the system's search path anew, and puts the chosen Node.js and the managed pnpm first. */
export function refreshNodeSearchPath(): Promise<void> {
  const inherited = (inheritedPath ??= searchPathEntries(userEnvironment()));
  lastRefresh = withKeyedLock("search-path", async () => {
    const [entries, nodeFolder] = await Promise.all([
      readSystemPath(inherited),
      chosenNodeFolder(),
    ]);
    systemPath = entries;
    clearPathSanitizeCache();
    const env = sanitizePathEnv(systemEnvironment());
    adoptSearchPath(nodeFolder ? prependPathEntry(env, nodeFolder) : env);
    applyManagedPnpmPath();
    forgetFoundPnpm();
  });
  return lastRefresh;
}

/** The first window does not wait for the login shell, so whatever needs its tools has to. */
export function searchPathReady(): Promise<void> {
  return lastRefresh.catch(() => {});
}

/** The user's environment without the folders that the host has put first. */
export function systemEnvironment(): NodeJS.ProcessEnv {
  return systemPath ? withSearchPath(userEnvironment(), systemPath) : userEnvironment();
}

async function readSystemPath(inherited: string[]): Promise<string[]> {
  if (process.platform !== "win32") return readUserSearchPath(inherited);
  return (await windowsPathReader.refreshWindowsPath(inherited.join(";")))?.split(";") ?? inherited;
}

async function chosenNodeFolder(): Promise<string | null> {
  const { customNodePath, nodeRuntimePreference } = readSettings();
  const custom = await findNodeIn(customNodePath);
  if (custom) return custom.folder;
  if (customNodePath)
    log.warn(
      "Configured custom Node.js path is not usable; falling back to the selected runtime preference.",
    );
  if (nodeRuntimePreference !== "managed") return null;
  const managed = await findNodeIn(managedNodeBinFolder());
  if (!managed)
    log.warn("Managed Node.js is selected, but no usable managed runtime is installed.");
  return managed?.folder ?? null;
}
