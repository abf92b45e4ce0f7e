import { existsSync } from "node:fs";
import { realpath } from "node:fs/promises";
import { basename, dirname, join, posix, relative, resolve, sep } from "node:path";
import { z } from "zod";
import { preconditionError } from "#bridge/shared/errors.ts";
import { parseJson } from "#bridge/shared/json.ts";
import { expandBraces, globToRegExp } from "#host/base/glob.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { listPackageFolders } from "./list-files.ts";

export type Manifest = Partial<Record<string, unknown>>;
export type Manifests = Record<string, Manifest>;

export const installedTables = ["dependencies", "devDependencies", "optionalDependencies"];

const lockFiles = [
  "pnpm-lock.yaml",
  "package-lock.json",
  "npm-shrinkwrap.json",
  "yarn.lock",
  "bun.lock",
  "bun.lockb",
];

const hasLock = (folder: string) => lockFiles.some((file) => existsSync(join(folder, file)));

const folderList = z.array(z.string());
const workspacesSchema = z.union([
  folderList,
  z.object({ packages: folderList }).transform(({ packages }) => packages),
]);

/**
 * The folder whose lock file holds for an app, or will once there is one: above the app where that is a part of a
 * workspace. Any other lock file there, as in the user's home, is of another project.
 */
export const findLockFolder = async (appPath: string): Promise<string> =>
  hasLock(appPath) ? appPath : ((await findWorkspace(appPath)) ?? appPath);

async function findWorkspace(appPath: string): Promise<string | null> {
  for (let folder = dirname(appPath); dirname(folder) !== folder; folder = dirname(folder))
    if (await isPart(folder, appPath)) return folder;
  return null;
}

async function isPart(workspace: string, appPath: string): Promise<boolean> {
  // It may hold nothing but settings.
  if (existsSync(join(workspace, "pnpm-workspace.yaml")) && hasLock(workspace)) return true;
  return workspaceTest(await readWorkspaces(workspace))(innerPath(workspace, appPath));
}

const innerPath = (workspace: string, folder: string) =>
  relative(workspace, folder).replaceAll(sep, "/");

/** Whichever package manager it is for. */
async function readWorkspaces(folder: string): Promise<unknown> {
  const listed = await readPnpmWorkspaces(folder);
  if (listed.length > 0) return listed;
  const text = await readProjectText(folder, "package.json").catch(() => null);
  return z.object({ workspaces: z.unknown() }).safeParse(parseJson(text ?? "")).data?.workspaces;
}

/** For the `workspaces` of a package.json: tells of each folder below whether it is one of them. */
function workspaceTest(workspaces: unknown): (folder: string) => boolean {
  const patterns = (workspacesSchema.safeParse(workspaces).data ?? []).flatMap((pattern) =>
    expandBraces(posix.join(pattern.replace(/^!/, "")).replace(/\/$/, "")).map((glob) => ({
      isIn: !pattern.startsWith("!"),
      names: globToRegExp(glob),
    })),
  );
  // A later one with "!" leaves a folder out again.
  return (folder) => patterns.findLast(({ names }) => names.test(folder))?.isIn ?? false;
}

/** What pnpm's own file lists as `workspaces`: none where it holds only settings. */
export async function readPnpmWorkspaces(folder: string): Promise<string[]> {
  const text = await readProjectText(folder, "pnpm-workspace.yaml").catch(() => null);
  const [, list = ""] = /^packages:((?:\s+(?:-|#).*)*)/m.exec(text ?? "") ?? [];
  const names = list.matchAll(/^[^\S\n]*-[^\S\n]*(["']?)([^"'#\s]+)\1/gm);
  return [...names].flatMap(([, , name = "."]) => (name === "." ? [] : name));
}

/** The package.json of the project and of each workspace, by their folders. */
export async function readParts(appPath: string, listed?: unknown): Promise<Manifests> {
  const manifest = await readManifest(appPath, "");
  const workspaces = listed ?? manifest.workspaces;
  const folders = workspaces ? await listPackageFolders(appPath) : [];
  const parts = folders
    .filter(workspaceTest(workspaces))
    .map(async (folder) => [folder, await readManifest(appPath, folder)] as const);
  return { "": manifest, ...Object.fromEntries(await Promise.all(parts)) };
}

export const readManifest = async (appPath: string, folder: string) =>
  JSON.parse(
    (await readProjectText(appPath, posix.join(folder, "package.json"))) ?? "",
  ) as Manifest;

/**
 * A part of a workspace gets the packages beside it, and a project those whose folders it names. Anywhere else they
 * would come from the public registry, where the same names may belong to strangers, whose code would then run. So
 * would that of a package which goes away from the parts that use it. `place` is where the folder or its copy will be.
 */
export async function assertKeepsPackages(
  appPath: string,
  place: string,
  { isMove }: { isMove: boolean },
): Promise<void> {
  // Who copies a folder that is gone says so.
  const folder = await realpath(appPath).catch(() => appPath);
  const outside = await listPackagesOutside(folder, place);
  if (outside.length > 0)
    throw preconditionError(
      `This folder uses packages that lie outside of it: ${outside.join(", ")}. Elsewhere it would lack them, so leave it where it is.`,
    );
  const workspace = await findWorkspace(folder);
  if (!workspace) return;
  const workspaces = await readWorkspaces(workspace);
  const isListed = workspaceTest(workspaces);
  const target = join(await realpath(dirname(place)), basename(place));
  if (isWithin(workspace, target) && isListed(innerPath(workspace, target))) return;
  const parts = await readParts(workspace, workspaces).catch((): Manifests => ({}));
  const { [innerPath(workspace, folder)]: own, ...others } = parts;
  if (!own) return;
  const lost = Object.values(others).flatMap(({ name }) => (uses(own, name) ? String(name) : []));
  if (lost.length > 0)
    throw preconditionError(
      `This folder uses packages of ${workspace}: ${lost.join(", ")}. Elsewhere it would get what the public registry has under these names, maybe by somebody else. Import all of ${workspace}, or leave this folder where it is.`,
    );
  const users = Object.entries(others).flatMap(([path, part]) =>
    uses(part, own.name) ? path || "." : [],
  );
  if (isMove && users.length > 0)
    throw preconditionError(
      `Other folders of ${workspace} use this one as a package: ${users.join(", ")}. Without it they would get what the public registry has under the name ${String(own.name)}, maybe by somebody else. Leave this folder where it is.`,
    );
}

const uses = (part: Manifest, name: unknown) =>
  installedTables.some((table) => Object.hasOwn(part[table] ?? {}, String(name)));

/** The packages in folders outside of the project that its new place would not find. */
async function listPackagesOutside(folder: string, place: string): Promise<string[]> {
  const parts = await readParts(folder, await readWorkspaces(folder)).catch((): Manifests => ({}));
  const lost: string[] = [];
  for (const [part, manifest] of Object.entries(parts))
    for (const table of installedTables)
      for (const [name, version] of Object.entries(manifest[table] ?? {})) {
        const [, path] = /^(?:(?:file|link|portal):)?(\.\.?(?:\/.*)?)$/.exec(String(version)) ?? [];
        const present = path && resolve(folder, part, path);
        if (!present || !existsSync(present) || isWithin(folder, present)) continue;
        // There may be another folder, as there always is for "..".
        const found = await identifyPackage(resolve(place, part, path));
        if (found !== (await identifyPackage(present))) lost.push(name);
      }
  return lost;
}

/** Null where there is nothing; a packed one has no name. */
async function identifyPackage(path: string): Promise<unknown> {
  if (!existsSync(path)) return null;
  return (await readManifest(path, "").catch((): Manifest => ({}))).name;
}
