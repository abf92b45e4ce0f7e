import { existsSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { parseJson } from "#bridge/shared/json.ts";
import { readProjectText } from "#host/base/project-folder.ts";

export type PackageManagerId = "pnpm" | "npm";

/** What an app's own files say about its package manager. */
export interface PackageManagerSignals {
  packageManagerField: string | null;
  hasPnpmLockfile: boolean;
  hasNpmLockfile: boolean;
  hasPnpmNodeModules: boolean;
  hasNpmNodeModules: boolean;
}

export async function readPackageManagerSignals(appPath: string): Promise<PackageManagerSignals> {
  const has = (path: string) => existsSync(join(appPath, path));
  return {
    packageManagerField: await readManifestText(appPath, "packageManager"),
    hasPnpmLockfile: has("pnpm-lock.yaml"),
    hasNpmLockfile: has("package-lock.json"),
    hasPnpmNodeModules: has("node_modules/.pnpm"),
    hasNpmNodeModules: has("node_modules/.package-lock.json"),
  };
}

/** A field of the folder's package.json; null unless that can be read and holds a text there. */
async function readManifestText(folder: string, field: string): Promise<string | null> {
  const text = await readProjectText(folder, "package.json").catch(() => null);
  const manifest = z.object({ [field]: z.string() }).safeParse(parseJson(text ?? ""));
  return manifest.data?.[field] ?? null;
}

/**
 * The yarn that keeps the versions of the project's own lock file; null for a project without one.
 * Yarn itself goes over to the version that the project brings along.
 */
export async function findYarn(folder: string): Promise<string | null> {
  const signals = await readPackageManagerSignals(folder);
  if (signals.hasPnpmLockfile || signals.hasNpmLockfile) return null;
  if (/^p?npm@/.test(signals.packageManagerField ?? "")) return null;
  const lock = await readProjectText(folder, "yarn.lock").catch(() => null);
  if (lock === null) return null;
  return lock.includes("\n__metadata:")
    ? "npx --yes --package=@yarnpkg/cli-dist@4.9.2 yarn"
    : "npx --yes yarn@1.22.22";
}

export function choosePackageManager({
  signal,
  pnpmAvailable,
}: {
  signal: PackageManagerSignals;
  pnpmAvailable: boolean;
}): PackageManagerId {
  return pnpmAvailable && appUsesPnpm(signal) ? "pnpm" : "npm";
}

/** The pin decides, then what is installed, then the lockfiles. */
export function appUsesPnpm(signal: PackageManagerSignals): boolean {
  if (signal.packageManagerField?.startsWith("pnpm@")) return true;
  if (signal.packageManagerField?.startsWith("npm@")) return false;
  if (signal.hasPnpmNodeModules) return true;
  if (signal.hasNpmNodeModules) return false;
  return signal.hasPnpmLockfile || !signal.hasNpmLockfile;
}
