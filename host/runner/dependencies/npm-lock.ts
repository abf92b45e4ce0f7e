import { posix } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { z } from "zod";
import { listPackageFolders } from "#host/apps/files/list-files.ts";
import { readProjectText } from "#host/base/project-folder.ts";

type Manifest = Partial<Record<string, unknown>>;

const installedTables = ["dependencies", "devDependencies", "optionalDependencies"];
const dependencyTables = [...installedTables, "peerDependencies"];

const folderList = z.array(z.string());
const workspacesSchema = z.union([
  folderList,
  z.object({ packages: folderList }).transform(({ packages }) => packages),
]);

/** Whether npm's lock file was written for package.json as it is now. False when in doubt. */
export async function fitsNpmLock(appPath: string): Promise<boolean> {
  try {
    const read = async (name: string) =>
      JSON.parse((await readProjectText(appPath, name)) ?? "") as Manifest;
    const [manifest, lock] = await Promise.all([read("package.json"), read("package-lock.json")]);
    if (lock.lockfileVersion === 1) return hasNames(manifest, lock.dependencies as Manifest);
    // The lock file keeps a copy of the tables that it was written for, also of each workspace.
    const locked = lock.packages as Partial<Record<string, Manifest>>;
    const fits = (folder: string, own: Manifest) =>
      dependencyTables.every((table) =>
        isDeepStrictEqual(own[table] ?? {}, locked[folder]![table] ?? {}),
      );
    if (!fits("", manifest)) return false;
    const patterns = workspacesSchema.default([]).parse(manifest.workspaces);
    const isWorkspace = (folder: string) =>
      patterns.some((pattern) => posix.matchesGlob(folder, posix.join(pattern)));
    const folders = patterns.length > 0 ? await listPackageFolders(appPath) : [];
    for (const folder of folders.filter(isWorkspace))
      if (!fits(folder, await read(posix.join(folder, "package.json")))) return false;
    return true;
  } catch {
    return false;
  }
}

/** The first format keeps no ranges. */
const hasNames = (manifest: Manifest, locked: Manifest) =>
  installedTables
    .flatMap((table) => Object.keys(manifest[table] ?? {}))
    .every((name) => name in locked);
