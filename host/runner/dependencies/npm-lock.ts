import { isDeepStrictEqual } from "node:util";
import { readProjectText } from "#host/base/project-folder.ts";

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
      JSON.parse((await readProjectText(appPath, name)) ?? "") as Manifest;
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
