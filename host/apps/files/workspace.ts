import { existsSync } from "node:fs";
import { realpath } from "node:fs/promises";
import { dirname, join, posix, relative, sep } from "node:path";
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
export async function findLockFolder(appPath: string): Promise<string> {
  if (hasLock(appPath)) return appPath;
  for (let folder = dirname(appPath); dirname(folder) !== folder; folder = dirname(folder))
    if (await isPart(folder, appPath)) return folder;
  return appPath;
}

async function isPart(workspace: string, appPath: string): Promise<boolean> {
  // It may hold nothing but settings.
  if (existsSync(join(workspace, "pnpm-workspace.yaml"))) return hasLock(workspace);
  const text = await readProjectText(workspace, "package.json").catch(() => null);
  const { data } = z.object({ workspaces: z.unknown() }).safeParse(parseJson(text ?? ""));
  return workspaceTest(data?.workspaces)(relative(workspace, appPath).replaceAll(sep, "/"));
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
export async function readParts(appPath: string, listed: string[] = []): Promise<Manifests> {
  const manifest = await readManifest(appPath, "");
  const workspaces = listed.length > 0 ? listed : manifest.workspaces;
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
 * A part of a workspace gets the packages beside it. Anywhere else they would come from the public registry, where
 * the same names may belong to strangers, whose code would then run.
 */
export async function assertKeepsPackages(folder: string, target: string): Promise<void> {
  const workspace = await findLockFolder(folder);
  if (workspace === folder || isWithin(workspace, await realpath(dirname(target)))) return;
  const listed = await readPnpmWorkspaces(workspace);
  const parts = await readParts(workspace, listed).catch((): Manifests => ({}));
  const own = parts[relative(workspace, folder).replaceAll(sep, "/")];
  const names = Object.values(parts).map(({ name }) => name);
  const lost = names.filter((name) =>
    installedTables.some((table) => Object.hasOwn(own?.[table] ?? {}, String(name))),
  );
  if (lost.length === 0) return;
  throw preconditionError(
    `This folder uses packages of ${workspace}: ${lost.join(", ")}. Elsewhere it would get what the public registry has under these names, maybe by somebody else. Import all of ${workspace}, or leave this folder where it is.`,
  );
}
