// From version 12 on, npm runs no install script that package.json does not allow.
import { z } from "zod";
import { parseJson } from "#bridge/shared/json.ts";
import { isVersionAtLeast } from "#bridge/shared/version.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { listedPackages } from "../pnpm/allow-builds-list.ts";
import { isPackageName, packageNameFromSpec } from "../pnpm/ignored-builds.ts";
import { findLockFolder } from "#host/apps/files/workspace.ts";
import { findNpmVersion } from "../pnpm/probes.ts";

/** The arguments with which npm builds the packages that follow. */
export const npmRebuildArgs = ["rebuild", "--dangerously-allow-all-scripts"];

const table = z.record(z.string(), z.unknown()).catch({});
const declaredSchema = z.object({ dependencies: table, devDependencies: table });
const packagesSchema = z.record(
  z.string(),
  declaredSchema.extend({
    version: z.string().optional(),
    hasInstallScript: z.boolean().optional(),
  }),
);
const lockSchema = z.object({ packages: packagesSchema });
const manifestSchema = declaredSchema.extend({ allowScripts: table });

const rangesOf = (declared: z.infer<typeof declaredSchema> | undefined) => ({
  ...declared?.dependencies,
  ...declared?.devDependencies,
});

const readJson = async (appPath: string, file: string) =>
  parseJson((await readProjectText(await findLockFolder(appPath), file).catch(() => null)) ?? "");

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
  const { data } = manifestSchema.safeParse(await readJson(appPath, "package.json"));
  // Who writes a package or another version into package.json leaves the lock file to the next install. That
  // file keeps a copy of what it was written for.
  const { "": project } = wanted;
  const locked = rangesOf(project);
  const unlocked = Object.entries(rangesOf(data)).flatMap(([name, range]) => {
    const path = `node_modules/${name}`;
    const isLocked = project ? locked[name] === range : path in wanted || path in before;
    return isLocked ? [] : path;
  });
  const coming = Object.entries(wanted).flatMap(([path, one]) =>
    one.hasInstallScript && one.version !== before[path]?.version ? path : [],
  );
  const names = [...coming, ...unlocked].map((path) => path.replace(/^.*node_modules\//, ""));
  if (names.length === 0) return [];
  const decided = Object.keys(data?.allowScripts ?? {}).map(packageNameFromSpec);
  const listed = await listedPackages();
  const builds = [...new Set(names)].filter(
    (name) => isPackageName(name) && listed.has(name) && !decided.includes(name),
  );
  if (builds.length === 0) return [];
  return isVersionAtLeast(await findNpmVersion(), "12.0.0") ? builds : [];
}
