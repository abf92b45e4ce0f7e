import { existsSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { parseJson } from "#bridge/shared/json.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { searchPathEntries } from "#host/base/search-path.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import { findLockFolder } from "#host/apps/files/workspace.ts";
import { managedPnpmMajor } from "./managed-major.ts";

/** Of Yarn the version, since each rewrites the lock files of the others. */
export type YarnId = `yarn@${string}`;

/** Of pnpm the major version, where the project has an older one than ours. */
export type OlderPnpmId = `pnpm@${number}`;
/**
 * Alone in reading what its workspaces write into package.json, such as catalogs of versions. With a
 * version where the user has none of his own.
 */
export type BunId = "bun" | `bun@${string}`;
export type PackageManagerId = "pnpm" | "npm" | OlderPnpmId | YarnId | BunId;

export const isYarn = (manager: string): manager is YarnId => manager.startsWith("yarn@");
export const isClassicYarn = (manager: YarnId): boolean => manager.startsWith("yarn@1.");
export const isBun = (manager: string): manager is BunId => /^bun\b/.test(manager);
export const isPnpm = (manager: string): manager is "pnpm" | OlderPnpmId => /^pnpm\b/.test(manager);

/** A version of the project's own need not be installed: these options have npx fetch it. */
export function npxOptionsFor(manager: string): string[] {
  if (!/^(?:pnpm|yarn|bun)@[\w.-]+$/.test(manager)) return [];
  const isModernYarn = isYarn(manager) && !isClassicYarn(manager);
  const name = isModernYarn ? manager.replace("yarn", "@yarnpkg/cli-dist") : manager;
  return [
    "--yes",
    "--prefer-offline",
    "--update-notifier=false",
    "--progress=false",
    `--package=${name}`,
  ];
}

/** What the files of an app, or of the workspace around it, say about its package manager. */
export interface PackageManagerSignals {
  packageManagerField: string | null;
  hasPnpmLockfile: boolean;
  hasNpmLockfile: boolean;
  hasPnpmNodeModules: boolean;
  hasNpmNodeModules: boolean;
  /** Of package.json, whose packages pnpm would not install. */
  hasNpmWorkspaces: boolean;
  yarnOrBun: YarnId | BunId | null;
  olderPnpm: OlderPnpmId | null;
}
const withWorkspaces = z.object({ workspaces: z.union([z.array(z.string()), z.looseObject({})]) });
const withPnpmSettings = z.object({ pnpm: z.record(z.string(), z.unknown()) });
type OtherSignals = Omit<PackageManagerSignals, "yarnOrBun" | "olderPnpm">;

export async function readPackageManagerSignals(appPath: string): Promise<PackageManagerSignals> {
  const folder = await findLockFolder(appPath);
  const has = (path: string) => existsSync(join(folder, path));
  const others = {
    packageManagerField: await readManifestText(folder, "packageManager"),
    hasPnpmLockfile: has("pnpm-lock.yaml"),
    hasNpmLockfile: has("package-lock.json") || has("npm-shrinkwrap.json"),
    hasPnpmNodeModules: has("node_modules/.pnpm"),
    hasNpmNodeModules: has("node_modules/.package-lock.json"),
    hasNpmWorkspaces:
      !has("pnpm-workspace.yaml") && withWorkspaces.safeParse(await readManifest(folder)).success,
  };
  const [yarnOrBun, olderPnpm] = await Promise.all([
    readYarnOrBun(folder, others),
    readOlderPnpm(folder, others),
  ]);
  return { ...others, yarnOrBun, olderPnpm };
}

/** Which versions of pnpm write a format of lock file that newer ones replace. */
const pnpmOfLockFormat: [below: number, major: number][] = [
  [6, 7],
  [9, 8],
];

/**
 * Each major version of pnpm replaces packages that another one has installed, and the older ones also
 * the format of the lock file. So a project goes on with its own. Before 7, none runs on today's Node.js.
 */
async function readOlderPnpm(folder: string, others: OtherSignals): Promise<OlderPnpmId | null> {
  const [, pinned] = /^pnpm@(\d+)/.exec(others.packageManagerField ?? "") ?? [];
  const format = pinned ? null : await readPnpmLockfileVersion(folder);
  const major = pinned
    ? Math.max(Number(pinned), 7)
    : (pnpmOfLockFormat.find(([below]) => format !== null && format < below)?.[1] ??
      (await readInstallingMajor(folder)) ??
      ((await hasSettingsOfPnpm10(folder)) ? 10 : undefined));
  return major !== undefined && major < managedPnpmMajor() ? `pnpm@${major}` : null;
}

/** Which pnpm has installed the packages, if it writes the newest format of lock file. */
async function readInstallingMajor(folder: string): Promise<number | undefined> {
  const text = await readProjectText(folder, "node_modules/.modules.yaml").catch(() => null);
  const major = Number(/^[ \t]*"?packageManager"?: "?pnpm@(\d+)/m.exec(text ?? "")?.[1]);
  return major >= 9 ? major : undefined;
}

/**
 * Newer versions read their settings only in pnpm-workspace.yaml. They would install without the overrides and
 * patches of package.json, and take these out of the lock file. Lists of allowed builds need no older pnpm,
 * since ours has nearly all that is on them.
 */
export async function hasSettingsOfPnpm10(folder: string): Promise<boolean> {
  const { data } = withPnpmSettings.safeParse(await readManifest(folder));
  if (Object.keys(data?.pnpm ?? {}).some((key) => !key.endsWith("BuiltDependencies"))) return true;
  const options = await readProjectText(folder, ".npmrc").catch(() => null);
  return /^[ \t]*(?:[\w-]*hoist|node-linker|auto-install-peers[ \t]*=\s*false)\b/m.test(
    options ?? "",
  );
}

export async function readPnpmLockfileVersion(appPath: string): Promise<number | null> {
  const text = await readProjectText(appPath, "pnpm-lock.yaml").catch(() => null);
  const pattern = /^lockfileVersion:\s*['"]?(\d+(?:\.\d+)?)/m;
  const [, version] = pattern.exec(text ?? "") ?? [];
  return version === undefined ? null : Number(version);
}

/** A field of the folder's package.json; null unless that can be read and holds a text there. */
async function readManifestText(folder: string, field: string): Promise<string | null> {
  const manifest = z.object({ [field]: z.string() }).safeParse(await readManifest(folder));
  return manifest.data?.[field] ?? null;
}

const readManifest = async (folder: string): Promise<unknown> =>
  parseJson((await readProjectText(folder, "package.json").catch(() => null)) ?? "");

/** Bun itself does not mind which version a project names. */
function findBun(version: string): BunId {
  const name = process.platform === "win32" ? "bun.exe" : "bun";
  const folders = searchPathEntries(userEnvironment());
  return folders.some((folder) => existsSync(join(folder, name))) ? "bun" : `bun@${version}`;
}

/** The one of them that the project names or has used; null where another package manager has a say. */
async function readYarnOrBun(folder: string, others: OtherSignals): Promise<YarnId | BunId | null> {
  if (others.hasPnpmLockfile || others.hasNpmLockfile) return null;
  const pin = others.packageManagerField ?? "";
  if (/^p?npm@/.test(pin)) return null;
  const [, manager, version = ""] = /^(bun|yarn)@(\d+\.\d+\.\d+)/.exec(pin) ?? [];
  if (manager === "bun") return findBun(version);
  const lock = await readProjectText(folder, "yarn.lock").catch(() => null);
  if (lock === null) {
    const hasBunLock = ["bun.lock", "bun.lockb"].some((name) => existsSync(join(folder, name)));
    if (hasBunLock) return findBun("1");
    return manager ? `yarn@${version}` : null;
  }
  const [, format] = /^__metadata:\s+version: (\d+)/m.exec(lock) ?? [];
  // Yarn 1 refuses a project that names a newer one, which converts the lock file.
  if (/^[2-9]/.test(version)) return `yarn@${version}`;
  if (!format) return "yarn@1.22.22";
  return Number(format) > 8 ? "yarn@4" : "yarn@4.9.2";
}

export function choosePackageManager({
  signal,
  pnpmAvailable,
}: {
  signal: PackageManagerSignals;
  pnpmAvailable: boolean;
}): PackageManagerId {
  if (signal.yarnOrBun) return signal.yarnOrBun;
  if (!appUsesPnpm(signal)) return "npm";
  return signal.olderPnpm ?? (pnpmAvailable ? "pnpm" : "npm");
}

/** The pin decides, then what is installed, then the lockfiles. */
export function appUsesPnpm(signal: PackageManagerSignals): boolean {
  if (signal.yarnOrBun) return false;
  if (signal.packageManagerField?.startsWith("pnpm@")) return true;
  if (signal.packageManagerField?.startsWith("npm@")) return false;
  // The user has gone on with npm where we had installed the packages.
  if (signal.hasNpmNodeModules && signal.hasNpmLockfile && !signal.hasPnpmLockfile) return false;
  if (signal.hasPnpmNodeModules) return true;
  if (signal.hasNpmNodeModules) return false;
  return signal.hasPnpmLockfile || !(signal.hasNpmLockfile || signal.hasNpmWorkspaces);
}
