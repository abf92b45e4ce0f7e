// From version 12 on, npm runs no install script that package.json does not allow.
import { z } from "zod";
import { parseJson } from "#bridge/shared/json.ts";
import { isVersionAtLeast } from "#bridge/shared/version.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { listedPackages } from "../pnpm/allow-builds-list.ts";
import { isPackageName, packageNameFromSpec } from "../pnpm/ignored-builds.ts";
import { findNpmVersion } from "../pnpm/probes.ts";

/** The arguments with which npm builds the packages that follow. */
export const npmRebuildArgs = ["rebuild", "--dangerously-allow-all-scripts"];

const packagesSchema = z.record(
  z.string(),
  z.object({ version: z.string().optional(), hasInstallScript: z.boolean().optional() }),
);
const lockSchema = z.object({ packages: packagesSchema });
const manifestSchema = z.object({ allowScripts: z.record(z.string(), z.unknown()) });

const readJson = async (appPath: string, file: string) =>
  parseJson((await readProjectText(appPath, file).catch(() => null)) ?? "");

/** By their paths; those that are installed, unless another lock file is named. */
export async function readNpmPackages(appPath: string, lock = "node_modules/.package-lock.json") {
  return lockSchema.safeParse(await readJson(appPath, lock)).data?.packages ?? {};
}

/**
 * The packages that npm leaves unbuilt when it installs what `wanted` has and `before` has not, although they
 * are known to need their scripts.
 */
export async function findNpmBuilds(
  appPath: string,
  before: z.infer<typeof packagesSchema>,
  wanted: z.infer<typeof packagesSchema>,
): Promise<string[]> {
  const coming = Object.entries(wanted).filter(
    ([path, one]) => one.hasInstallScript && one.version !== before[path]?.version,
  );
  if (coming.length === 0) return [];
  const { data } = manifestSchema.safeParse(await readJson(appPath, "package.json"));
  const decided = Object.keys(data?.allowScripts ?? {}).map(packageNameFromSpec);
  const listed = await listedPackages();
  const names = coming.map(([path]) => path.replace(/^.*node_modules\//, ""));
  const builds = [...new Set(names)].filter(
    (name) => isPackageName(name) && listed.has(name) && !decided.includes(name),
  );
  if (builds.length === 0) return [];
  return isVersionAtLeast(await findNpmVersion(), "12.0.0") ? builds : [];
}
