import { posix } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { listPackageFolders } from "#host/apps/files/list-files.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { findLockFolder, workspaceTest } from "../pnpm/lock-folder.ts";

type Manifest = Partial<Record<string, unknown>>;
type Manifests = Record<string, Manifest>;

const installedTables = ["dependencies", "devDependencies", "optionalDependencies"];
const dependencyTables = [...installedTables, "peerDependencies"];

/** Whether npm's lock file was written for package.json as it is now. False when in doubt. */
export async function fitsNpmLock(appPath: string): Promise<boolean> {
  try {
    const folder = await findLockFolder(appPath);
    const lock = JSON.parse((await readProjectText(folder, "package-lock.json")) ?? "") as Manifest;
    if (lock.lockfileVersion === 1)
      return hasNames(await readManifest(folder, ""), lock.dependencies as Manifest);
    return await hasTables(folder, lock.packages as Manifests);
  } catch {
    return false;
  }
}

/** The same of Bun's. One that only Bun can read is taken to fit. */
export async function fitsBunLock(appPath: string): Promise<boolean> {
  try {
    const folder = await findLockFolder(appPath);
    const text = await readProjectText(folder, "bun.lock");
    if (text === null) return true;
    const lock = JSON.parse(text.replaceAll(/,(?=\s*[}\]])/g, "")) as Manifest;
    return await hasTables(folder, lock.workspaces as Manifests);
  } catch {
    return false;
  }
}

/** The same of the one of Yarn 1, which names each range that it was written for. */
export async function fitsClassicYarnLock(appPath: string): Promise<boolean> {
  try {
    const folder = await findLockFolder(appPath);
    const text = await readProjectText(folder, "yarn.lock");
    if (text === null) return true;
    const heads = text.split(/\r?\n/).filter((line) => /^[^\s#].*:$/.test(line));
    const locked = new Set(
      heads.flatMap((head) => head.slice(0, -1).replaceAll('"', "").split(", ")),
    );
    const manifests = Object.values(await readParts(folder));
    const parts = new Set(manifests.map(({ name }) => name));
    return manifests
      .flatMap((manifest) =>
        installedTables.flatMap((table) => Object.entries(manifest[table] ?? {})),
      )
      .every(([name, range]) => parts.has(name) || locked.has(`${name}@${range}`));
  } catch {
    return false;
  }
}

/** These lock files keep a copy of the tables that they were written for, also of each workspace. */
async function hasTables(appPath: string, locked: Manifests): Promise<boolean> {
  return Object.entries(await readParts(appPath)).every(([folder, own]) =>
    dependencyTables.every((table) =>
      isDeepStrictEqual(own[table] ?? {}, locked[folder]![table] ?? {}),
    ),
  );
}

/** The package.json of the project and of each workspace, by their folders. */
async function readParts(appPath: string): Promise<Manifests> {
  const manifest = await readManifest(appPath, "");
  const folders = manifest.workspaces ? await listPackageFolders(appPath) : [];
  const parts = folders
    .filter(workspaceTest(manifest.workspaces))
    .map(async (folder) => [folder, await readManifest(appPath, folder)] as const);
  return { "": manifest, ...Object.fromEntries(await Promise.all(parts)) };
}

const readManifest = async (appPath: string, folder: string) =>
  JSON.parse(
    (await readProjectText(appPath, posix.join(folder, "package.json"))) ?? "",
  ) as Manifest;

/** The first format keeps no ranges. */
const hasNames = (manifest: Manifest, locked: Manifest) =>
  installedTables
    .flatMap((table) => Object.keys(manifest[table] ?? {}))
    .every((name) => name in locked);
