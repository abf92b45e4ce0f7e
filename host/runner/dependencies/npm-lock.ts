import { isDeepStrictEqual } from "node:util";
import { readProjectText } from "#host/base/project-folder.ts";
import {
  findLockFolder,
  installedTables,
  type Manifest,
  type Manifests,
  readManifest,
  readParts,
} from "#host/apps/files/workspace.ts";

const dependencyTables = [...installedTables, "peerDependencies"];

/**
 * Whether npm was told to leave out the packages that others ask to have beside them. An install that knows
 * nothing of it adds their newest versions, with which old projects fail. Without a lock file, what is
 * installed tells.
 */
export async function lacksPeers(appPath: string): Promise<boolean> {
  try {
    const folder = await findLockFolder(appPath);
    const text =
      (await readProjectText(folder, "package-lock.json")) ??
      (await readProjectText(folder, "node_modules/.package-lock.json"));
    const { packages = {} } = JSON.parse(text ?? "{}") as { packages?: Manifests };
    const names = new Set(
      Object.keys(packages).map((path) => path.replace(/^.*node_modules\//, "")),
    );
    const all = Object.values(packages);
    const lacksOne = ({ peerDependencies, peerDependenciesMeta }: Manifest) => {
      const optional = (peerDependenciesMeta ?? {}) as Manifests;
      return Object.keys(peerDependencies ?? {}).some(
        (name) => !names.has(name) && !optional[name]?.optional,
      );
    };
    return all.some(lacksOne) && !all.some(({ peer }) => peer);
  } catch {
    return false;
  }
}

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

/** The first format keeps no ranges. */
const hasNames = (manifest: Manifest, locked: Manifest) =>
  installedTables
    .flatMap((table) => Object.keys(manifest[table] ?? {}))
    .every((name) => name in locked);
