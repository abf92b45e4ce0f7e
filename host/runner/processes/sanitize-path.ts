/*
 * Filters the search path of an environment down to entries whose folder exists or cannot be
 * determined. Entries are resolved only for the check and keep their own spelling in the result.
 * Results are cached for a short time, which spares the disk when many commands start in a row.
 */
import { existsSync } from "node:fs";
import { delimiter } from "node:path";
import { pathEnvKey } from "#host/base/search-path.ts";
import { expandWindowsEnvReferences } from "./windows-path.ts";

const cacheLifetimeMs = 5_000;
const cache = new Map<string, { expiresAt: number; sanitizedPath: string }>();

/** Drops the folders that don't exist from the search path; some launchers fail on them. */
export function sanitizePathEnv(env: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  const key = pathEnvKey(env);
  const path = env[key];
  if (!path) return env;
  const sanitizedPath = withoutMissingFolders(path, env);
  // The caller's environment is not changed: it comes back as it is when nothing was dropped,
  // otherwise as a copy.
  return sanitizedPath === path ? env : { ...env, [key]: sanitizedPath };
}

export function clearPathSanitizeCache(): void {
  cache.clear();
}

function withoutMissingFolders(path: string, env: NodeJS.ProcessEnv): string {
  const entries = path
    .split(delimiter)
    .filter((entry) => entry.trim() !== "")
    .map((entry) => ({ entry, folder: resolveEntry(entry, env) }));
  // The key holds the resolved folders too, so the same path under other variables gets its own
  // result. A folder created meanwhile is noticed only once the entry has expired.
  const cacheKey = JSON.stringify(entries);
  const cached = cache.get(cacheKey);
  if (cached && cached.expiresAt > Date.now()) return cached.sanitizedPath;
  const sanitizedPath = entries
    .filter(({ folder }) => folder === null || existsSync(folder))
    .map(({ entry }) => entry)
    .join(delimiter);
  cache.set(cacheKey, { expiresAt: Date.now() + cacheLifetimeMs, sanitizedPath });
  return sanitizedPath;
}

/** The folder that an entry names; null when only a shell could tell. */
function resolveEntry(entry: string, env: NodeJS.ProcessEnv): string | null {
  const folder = unquotePathEntry(entry);
  if (folder === "") return null;
  if (process.platform === "win32") {
    // An unknown variable keeps its percent signs, so the entry counts as undecidable and stays.
    const expanded = expandWindowsEnvReferences(folder, env);
    return expanded.includes("%") ? null : expanded;
  }
  if (folder.startsWith("$")) return null;
  // With HOME as /home/me, "~/bin" becomes "/home/me/bin", while "~other/bin" is left alone.
  return folder.replace(/^~(?=$|[\\/])/, () => process.env.HOME ?? "~");
}

function unquotePathEntry(entry: string): string {
  return entry.trim().replace(/^"|"$/g, "");
}
