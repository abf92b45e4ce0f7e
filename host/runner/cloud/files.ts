import { lstat, readdir } from "node:fs/promises";
import { join, posix } from "node:path";
import { isGitIgnored } from "#host/apps/files/gitignore.ts";
import { largeFileLimit, readProjectFile } from "#host/base/project-folder.ts";
import { isMissing } from "#host/base/safe-paths.ts";
import type { SandboxFiles } from "./client.ts";

/** Git ignores them, and the app can't run without them. */
const alwaysSynced = new Set([".env", ".env.local"]);

/** ".." too: nothing outside the app is ever uploaded. */
const neverSynced = new Set(["node_modules", ".git", ".next", ".."]);

async function shouldSyncToSandbox(appPath: string, path: string, isDirectory = false) {
  if (alwaysSynced.has(path)) return true;
  if (path.split("/").some((segment) => neverSynced.has(segment))) return false;
  return !(await isGitIgnored({ basePath: appPath, filePath: join(appPath, path), isDirectory }));
}

/** Every file of the app that belongs in its sandbox. */
export async function readCloudSandboxSnapshot(appPath: string): Promise<SandboxFiles> {
  return (await readChangedPaths(appPath, await listSyncableFiles(appPath, ""))).files;
}

/** What is no longer a file that belongs in the sandbox counts as deleted; so does a link. */
export async function readChangedPaths(appPath: string, paths: Iterable<string>) {
  const files = new Map<string, Uint8Array<ArrayBuffer>>();
  const deleted: string[] = [];
  for (const path of paths) {
    const entry = await lstat(join(appPath, path)).catch(nullIfMissing);
    const belongs = entry?.isFile() && (await shouldSyncToSandbox(appPath, path));
    const bytes = belongs
      ? await readProjectFile(appPath, path, { maxBytes: largeFileLimit })
      : null;
    if (bytes) files.set(path, bytes);
    else deleted.push(path);
  }
  return { files, deleted };
}

async function listSyncableFiles(appPath: string, folder: string): Promise<string[]> {
  const entries = await readdir(join(appPath, folder), { withFileTypes: true }).catch(
    nullIfMissing,
  );
  const paths: string[] = [];
  for (const entry of entries ?? []) {
    const path = posix.join(folder, entry.name);
    if (entry.isFile()) paths.push(path);
    else if (entry.isDirectory() && (await shouldSyncToSandbox(appPath, path, true)))
      paths.push(...(await listSyncableFiles(appPath, path)));
  }
  return paths;
}

function nullIfMissing(error: unknown): null {
  if (isMissing(error)) return null;
  throw error;
}
