import { existsSync } from "node:fs";
import { dirname, join, posix, relative, sep } from "node:path";
import { z } from "zod";
import { parseJson } from "#bridge/shared/json.ts";
import { expandBraces, globToRegExp } from "#host/base/glob.ts";
import { readProjectText } from "#host/base/project-folder.ts";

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
export function workspaceTest(workspaces: unknown): (folder: string) => boolean {
  const patterns = (workspacesSchema.safeParse(workspaces).data ?? []).flatMap((pattern) =>
    expandBraces(posix.join(pattern.replace(/^!/, "")).replace(/\/$/, "")).map((glob) => ({
      isIn: !pattern.startsWith("!"),
      names: globToRegExp(glob),
    })),
  );
  // A later one with "!" leaves a folder out again.
  return (folder) => patterns.findLast(({ names }) => names.test(folder))?.isIn ?? false;
}
