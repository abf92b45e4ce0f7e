import { z } from "zod";
import { parseJson } from "#bridge/shared/json.ts";
import { isVersionAtLeast } from "#bridge/shared/version.ts";
import { readProjectText } from "#host/base/project-folder.ts";

export const bypassLockOption = "--bypass-lock";

/** In the order in which they decide on the Vite that is there after the installation. */
const lockedVersions = {
  "package-lock.json": /"node_modules\/vite": \{\s*"version": "([^"]+)"/,
  "pnpm-lock.yaml": /^ {2}'?\/?vite@(\d[^:('\s]*)/m,
};

const ranges = z.record(z.string(), z.string()).catch({});
const manifestSchema = z.object({ dependencies: ranges, devDependencies: ranges });

/**
 * From version 8.4 on, Vite refuses a second server of a project unless it is told not to. Somebody's
 * tests or his terminal may well need one beside the preview.
 */
export async function hasViteLock(appPath: string): Promise<boolean> {
  return isVersionAtLeast(await findViteVersion(appPath), "8.4.0");
}

/** The installed one, or else the one that will be; an empty text or another range if that is not known. */
export async function findViteVersion(appPath: string): Promise<string> {
  const read = async (path: string) =>
    (await readProjectText(appPath, path).catch(() => null)) ?? "";
  const installed = parseJson(await read("node_modules/vite/package.json"));
  const { version } = z
    .object({ version: z.string().catch("") })
    .catch({ version: "" })
    .parse(installed);
  if (version) return version;
  for (const [file, pattern] of Object.entries(lockedVersions)) {
    const [, locked] = pattern.exec(await read(file)) ?? [];
    if (locked) return locked;
  }
  const manifest = manifestSchema.safeParse(parseJson(await read("package.json"))).data;
  const range = manifest?.devDependencies.vite ?? manifest?.dependencies.vite ?? "";
  // The newest one that fits is installed.
  return range.replace(/^\^(\d+)\..*/, "$1.999.0").replace(/^~/, "");
}
