import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";

export type PackageManagerId = "pnpm" | "npm";

/** What an app's own files say about its package manager. */
export interface PackageManagerSignals {
  packageManagerField: string | null;
  hasPnpmLockfile: boolean;
  hasNpmLockfile: boolean;
  hasPnpmNodeModules: boolean;
  hasNpmNodeModules: boolean;
}

export function readPackageManagerSignals(appPath: string): PackageManagerSignals {
  const has = (path: string) => existsSync(join(appPath, path));
  return {
    packageManagerField: readManifestText(appPath, "packageManager"),
    hasPnpmLockfile: has("pnpm-lock.yaml"),
    hasNpmLockfile: has("package-lock.json"),
    hasPnpmNodeModules: has("node_modules/.pnpm"),
    hasNpmNodeModules: has("node_modules/.package-lock.json"),
  };
}

/** A field of the folder's package.json; null unless that can be read and holds a text there. */
export function readManifestText(folder: string, field: string): string | null {
  try {
    const manifest: unknown = JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
    return z.object({ [field]: z.string() }).parse(manifest)[field] ?? null;
  } catch {
    return null;
  }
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
