import { existsSync, lstatSync } from "node:fs";
import { stat } from "node:fs/promises";
import { createRequire } from "node:module";
import { join, relative } from "node:path";
import { z } from "zod";
import { parseJson } from "#bridge/shared/json.ts";
import { isVersionAtLeast } from "#bridge/shared/version.ts";
import { listPackageFolders } from "#host/apps/files/list-files.ts";
import { readProjectText } from "#host/base/project-folder.ts";

/** pnpm writes it last, when it has installed all that a project needs. */
const recordOfPnpm = "node_modules/.pnpm-workspace-state-v1.json";

/** In JSON, as each pnpm writes it that writes the other record. */
const stateOfPnpm = "node_modules/.modules.yaml";

/** What tells pnpm what to install, and the folder that changes when one of its packages is deleted. */
const watched = [
  "package.json",
  "pnpm-workspace.yaml",
  ".npmrc",
  ".pnpmfile.cjs",
  ".pnpmfile.mjs",
  "node_modules/.pnpm",
];

/** pnpm runs these at each install, also when it has nothing to install. */
const ownSteps = /"(?:(?:pre|post)?install|(?:pre|post)?prepare|pnpm:devPreinstall)"\s*:/;

/** Packages that lie in the project, maybe changed since. */
const localPackages = /^ *(?:patchedDependencies:|.*\btype: directory\b)/m;

/**
 * Whether pnpm would find nothing to do in this project, which takes it seconds at each start of the app,
 * and minutes without a network. In doubt it may look for itself. Where it writes no lock file, the versions
 * are noted in `node_modules` alone.
 */
export async function hasFinishedInstall(
  path: string,
  { writesLock = true } = {},
): Promise<boolean> {
  const read = (file: string) => readProjectText(path, file).catch(() => null);
  const [record, state, lock, installed, manifest] = await Promise.all(
    [
      recordOfPnpm,
      stateOfPnpm,
      "pnpm-lock.yaml",
      "node_modules/.pnpm/lock.yaml",
      "package.json",
    ].map(read),
  );
  if (!record || !state || !manifest || !installed) return false;
  if (writesLock && lock !== installed) return false;
  // Installed in a container, whose packages may be built for another system.
  if (!existsSync(stateSchema.parse(JSON.parse(state)).storeDir)) return false;
  const { projects } = recordSchema.parse(JSON.parse(record));
  if (Object.keys(projects).length > 1 || ownSteps.test(manifest) || localPackages.test(installed))
    return false;
  const { mtimeMs } = await stat(join(path, recordOfPnpm));
  const changes = await Promise.all(
    // Unlike the time of its content, this one also tells of a file that took the place of another.
    watched.map((file) =>
      stat(join(path, file)).then(
        ({ ctimeMs }) => ctimeMs,
        () => 0,
      ),
    ),
  );
  // The same where pnpm has written both within a tick of the system's clock.
  return changes.every((time) => time <= mtimeMs) && !(await lacksPackages(path, manifest));
}

const recordSchema = z.object({ projects: z.record(z.string(), z.unknown()) });
const stateSchema = z.object({ storeDir: z.string() });

const ranges = z.record(z.string(), z.string()).catch({});
const manifestSchema = z.object({
  name: z.string().catch(""),
  dependencies: ranges,
  devDependencies: ranges,
  optionalDependencies: ranges,
  peerDependencies: ranges,
});
const npmLockSchema = z
  .object({ packages: z.record(z.string(), z.object({ version: z.string().optional() })) })
  .catch({ packages: {} });
const yarnRecordSchema = z.object({ lockfileEntries: ranges }).catch({ lockfileEntries: {} });
type Manifest = z.infer<typeof manifestSchema>;

/**
 * Whether packages are missing that this package.json names, else the app's own and those of its
 * workspace's parts, or pnpm's lock file is not up to date with these. Packages too many harm nobody,
 * so most older versions lack none.
 */
export async function lacksPackages(path: string, manifest?: string | null): Promise<boolean> {
  // Yarn's Plug'n'Play keeps them elsewhere.
  if (existsSync(join(path, ".pnp.cjs"))) return false;
  if (manifest === undefined && (await hasOtherVersions(path))) return true;
  const isOfPnpm = manifest === undefined && existsSync(join(path, stateOfPnpm));
  const lock = isOfPnpm && (await readProjectText(path, "pnpm-lock.yaml").catch(() => null));
  const folders = manifest === undefined ? [".", ...(await listPackageFolders(path))] : ["."];
  const lacking = folders.map(async (folder) => {
    const file = join(folder, "package.json");
    const text = manifest === undefined ? await readProjectText(path, file) : manifest;
    // A template for others need not be valid.
    const { data } = manifestSchema.safeParse(parseJson(text ?? ""));
    if (!data) return false;
    const locked = lock ? findLocked(lock, folder) : null;
    if (locked && !isLockOf(data, locked)) return true;
    // pnpm also links, or copies, a folder that the app takes as a package, but installs nothing there.
    const isPart = lock ? locked !== null : isLinked(path, data.name);
    if (folder !== "." && !isPart) return false;
    const { dependencies, devDependencies } = data;
    const wanted = Object.entries({ ...devDependencies, ...dependencies });
    const found = wanted.map(([one, range]) => isInstalled(path, folder, one, range));
    return (await Promise.all(found)).includes(false);
  });
  return (await Promise.all(lacking)).includes(true);
}

/** The packages of pnpm's lock file, with their versions. */
export function lockedSpecs(lock: string): string[] {
  // Since pnpm 12 a list of what itself consists of may come first, which is installed elsewhere.
  const own = lock.split(/^---$/m).at(-1)!;
  return Array.from(own.matchAll(/^ {2}'?\/?(@?[^@'\s:]+@[^'\s:]+)'?:/gm), ([, spec = ""]) => spec);
}

/**
 * Whether the lock file names another version of an installed package, as after an undo of an update:
 * the range in package.json mostly takes both.
 */
async function hasOtherVersions(path: string): Promise<boolean> {
  const read = async (file: string) => (await readProjectText(path, file).catch(() => null)) ?? "";
  const has = (file: string) => existsSync(join(path, file));
  if (has("pnpm-lock.yaml")) {
    const installed = new Set(lockedSpecs(await read("node_modules/.pnpm/lock.yaml")));
    const locked = lockedSpecs(await read("pnpm-lock.yaml"));
    return installed.size > 0 && locked.some((spec) => !installed.has(spec));
  }
  // npm goes before Yarn where a project has the lock files of both.
  if (!has("package-lock.json")) {
    const record = parseJson(await read("node_modules/.yarn-integrity"));
    const { lockfileEntries: installed } = yarnRecordSchema.parse(record);
    const locked = (await read("yarn.lock")).matchAll(lockedByYarn);
    // Yarn may leave ranges in its lock file that no package asks for any longer.
    return Array.from(locked).some(([, head, address]) =>
      head!
        .replaceAll('"', "")
        .split(", ")
        .some((range) => (installed[range] ?? address) !== address),
    );
  }
  const files = ["package-lock.json", "node_modules/.package-lock.json"];
  const [locked, installed] = await Promise.all(
    files.map(async (file) => npmLockSchema.parse(parseJson(await read(file))).packages),
  );
  // npm leaves out what is for other systems. A link has no version.
  return Object.entries(installed!).some(
    ([place, { version }]) => version && locked![place] && locked![place].version !== version,
  );
}

/** The ranges of a package, and the address that Yarn has chosen for them. */
const lockedByYarn = /^(\S.*):\s+version .*\s+resolved "(.+)"$/gm;

/** Without the Node.js that pnpm installs for a project, which is not among its packages. */
const lockedName = /^ {6}'?([^\s':]+)'?:(?!\s+specifier: runtime:)/gm;

/** The names that pnpm's lock file has for a folder; null for one that is no part of the project. */
function findLocked(lock: string, folder: string): string[] | null {
  // Since pnpm 12 a list of what itself consists of may come first.
  const [, ...lists] = lock.split("\nimporters:");
  const parts = lists.at(-1) ?? "";
  const [, part] = parts.split(`\n  ${folder}:`, 2);
  const [lines = ""] = part?.split(/\n {0,2}\S/, 1) ?? [];
  return part === undefined ? null : Array.from(lines.matchAll(lockedName), ([, name]) => name!);
}

/** Any other is refused where nobody may change it, as when the app is published. */
function isLockOf(manifest: Manifest, locked: readonly string[]): boolean {
  const { dependencies, devDependencies, optionalDependencies, peerDependencies } = manifest;
  const wanted = { ...dependencies, ...devDependencies, ...optionalDependencies };
  // pnpm adds those that a package expects of others.
  return (
    Object.keys(wanted).every((name) => locked.includes(name)) &&
    locked.every((name) => name in wanted || name in peerDependencies)
  );
}

/** Other package managers have a link to each part of a workspace among its packages. */
const isLinked = (path: string, name: string) =>
  lstatSync(join(path, "node_modules", name), { throwIfNoEntry: false })?.isSymbolicLink() === true;

async function isInstalled(
  path: string,
  folder: string,
  name: string,
  range: string,
): Promise<boolean> {
  const installed = await readInstalled(path, folder, name);
  return installed !== null && takes(range, installed.version);
}

/** Null when it is not there. */
async function readInstalled(
  path: string,
  folder: string,
  name: string,
): Promise<{ version?: string } | null> {
  // A project inside of another one may have it from there.
  const places = createRequire(join(path, folder, "package.json")).resolve.paths("any") ?? [];
  // A link may lead to a folder whose package was moved away, as by an undo, and which holds something else.
  const hasPackage = (place: string) => existsSync(join(place, "package.json"));
  const place = places.map((one) => join(one, name)).find(hasPackage);
  if (place === undefined) return null;
  // A link may lead to a package outside of the project, which is not ours to read.
  const file = join(relative(path, place), "package.json");
  const text = await readProjectText(path, file).catch(() => null);
  return JSON.parse(text ?? "{}") as { version?: string };
}

/** By the names of the packages that the app's own package.json names. */
export async function readInstalledVersions(path: string): Promise<Map<string, string>> {
  const text = await readProjectText(path, "package.json").catch(() => null);
  const { data } = manifestSchema.safeParse(parseJson(text ?? ""));
  const names = Object.keys({ ...data?.devDependencies, ...data?.dependencies });
  const versions = names.map(async (name) => {
    const installed = await readInstalled(path, ".", name).catch(() => null);
    return [name, installed?.version ?? ""] as const;
  });
  return new Map((await Promise.all(versions)).filter(([, version]) => version !== ""));
}

/** Of a range that no package manager writes by itself, any version will do. */
function takes(range: string, version: string | undefined): boolean {
  const [, sign, lowest] = /^([\^~]?)(\d+\.\d+\.\d+)$/.exec(range) ?? [];
  if (lowest === undefined || version === undefined) return true;
  if (!sign) return version === lowest;
  const [kept = ""] = (sign === "~" || lowest.startsWith("0.") ? /^\d+\.\d+\./ : /^\d+\./).exec(
    lowest,
  )!;
  return version.startsWith(kept) && isVersionAtLeast(version, lowest);
}
