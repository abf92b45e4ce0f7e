import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";

type Manifest = Partial<Record<string, unknown>>;

const dependencyTables = [
  "dependencies",
  "devDependencies",
  "optionalDependencies",
  "peerDependencies",
];

/** Whether npm's lock file was written for package.json as it is now. False when in doubt. */
export async function fitsNpmLock(appPath: string): Promise<boolean> {
  try {
    const read = async (name: string) =>
      JSON.parse(await readFile(join(appPath, name), "utf8")) as Manifest;
    const [manifest, lock] = await Promise.all([read("package.json"), read("package-lock.json")]);
    // The lock file keeps a copy of the tables that it was written for.
    const locked = (lock.packages as Partial<Record<string, Manifest>> | undefined)?.[""];
    if (!locked || manifest.workspaces) return false;
    return dependencyTables.every((table) =>
      isDeepStrictEqual(manifest[table] ?? {}, locked[table] ?? {}),
    );
  } catch {
    return false;
  }
}
