import { existsSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { parseJson } from "#bridge/shared/json.ts";
import { readProjectText } from "#host/base/project-folder.ts";

/** Of Yarn the version, since each rewrites the lock files of the others. */
export type YarnId = `yarn@${string}`;
export type PackageManagerId = "pnpm" | "npm" | YarnId;

export const isYarn = (manager: string): manager is YarnId => manager.startsWith("yarn@");
export const isClassicYarn = (manager: YarnId): boolean => manager.startsWith("yarn@1.");

/** Yarn need not be installed: npx fetches this package. */
export const packageOfYarn = (manager: YarnId): string =>
  isClassicYarn(manager) ? manager : manager.replace("yarn", "@yarnpkg/cli-dist");

/** What an app's own files say about its package manager. */
export interface PackageManagerSignals {
  packageManagerField: string | null;
  hasPnpmLockfile: boolean;
  hasNpmLockfile: boolean;
  hasPnpmNodeModules: boolean;
  hasNpmNodeModules: boolean;
  yarn: YarnId | null;
}
type OtherSignals = Omit<PackageManagerSignals, "yarn">;

export async function readPackageManagerSignals(appPath: string): Promise<PackageManagerSignals> {
  const has = (path: string) => existsSync(join(appPath, path));
  const others = {
    packageManagerField: await readManifestText(appPath, "packageManager"),
    hasPnpmLockfile: has("pnpm-lock.yaml"),
    hasNpmLockfile: has("package-lock.json"),
    hasPnpmNodeModules: has("node_modules/.pnpm"),
    hasNpmNodeModules: has("node_modules/.package-lock.json"),
  };
  return { ...others, yarn: await readYarn(appPath, others) };
}

/** A field of the folder's package.json; null unless that can be read and holds a text there. */
async function readManifestText(folder: string, field: string): Promise<string | null> {
  const text = await readProjectText(folder, "package.json").catch(() => null);
  const manifest = z.object({ [field]: z.string() }).safeParse(parseJson(text ?? ""));
  return manifest.data?.[field] ?? null;
}

/** The Yarn that wrote the project's lock file; null where another package manager has a say. */
async function readYarn(folder: string, others: OtherSignals): Promise<YarnId | null> {
  if (others.hasPnpmLockfile || others.hasNpmLockfile) return null;
  if (/^p?npm@/.test(others.packageManagerField ?? "")) return null;
  const lock = await readProjectText(folder, "yarn.lock").catch(() => null);
  if (lock === null) return null;
  const [, format] = /^__metadata:\s+version: (\d+)/m.exec(lock) ?? [];
  if (!format) return "yarn@1.22.22";
  const [, pinned] = /^yarn@([2-9]\.\d+\.\d+)/.exec(others.packageManagerField ?? "") ?? [];
  return `yarn@${pinned ?? (Number(format) > 8 ? "4" : "4.9.2")}`;
}

export function choosePackageManager({
  signal,
  pnpmAvailable,
}: {
  signal: PackageManagerSignals;
  pnpmAvailable: boolean;
}): PackageManagerId {
  return signal.yarn ?? (pnpmAvailable && appUsesPnpm(signal) ? "pnpm" : "npm");
}

/** The pin decides, then what is installed, then the lockfiles. */
export function appUsesPnpm(signal: PackageManagerSignals): boolean {
  if (signal.yarn) return false;
  if (signal.packageManagerField?.startsWith("pnpm@")) return true;
  if (signal.packageManagerField?.startsWith("npm@")) return false;
  if (signal.hasPnpmNodeModules) return true;
  if (signal.hasNpmNodeModules) return false;
  return signal.hasPnpmLockfile || !signal.hasNpmLockfile;
}
