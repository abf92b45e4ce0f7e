import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { removeProjectEntry, writeProjectFile } from "#host/base/project-folder.ts";

const log = createLogger("app_runtime_service");

const modules = "node_modules";
/** Written before npm installs. npm itself writes the other one whenever it has come to its end. */
const beginning = `${modules}/.morvint-install`;
const end = `${modules}/.package-lock.json`;

/**
 * An npm that is killed at its work leaves packages that lack files, and takes them for complete from
 * then on. So before the next installation, all are removed. Returns whether that was so.
 */
export async function prepareNpmInstall(appPath: string): Promise<boolean> {
  const wasKilled = await hasUnfinishedPackages(appPath);
  if (wasKilled) await removeNodeModules(appPath);
  // A link may lead to packages outside of the project, which are not ours to care for.
  await writeProjectFile(appPath, beginning, "").catch((error: unknown) =>
    log.debug("The beginning of an installation can't be noted:", error),
  );
  return wasKilled;
}

/** One that has failed by itself has put back the former packages, which may be all that the user can get. */
export function noteNpmFailure(appPath: string): Promise<void> {
  return removeProjectEntry(appPath, beginning);
}

export function removeNodeModules(appPath: string): Promise<void> {
  return removeProjectEntry(appPath, modules);
}

/** Whether packages have changed since an installation began that has not come to its end. */
async function hasUnfinishedPackages(appPath: string): Promise<boolean> {
  const timeOf = async (path: string) =>
    (await lstat(join(appPath, path)).catch(() => null))?.mtimeMs ?? 0;
  const begun = await timeOf(beginning);
  if (begun === 0 || (await timeOf(end)) > begun) return false;
  const list = async (folder: string) =>
    (await readdir(join(appPath, folder)))
      .filter((name) => !name.startsWith("."))
      .map((name) => `${folder}/${name}`);
  const entries = await list(modules);
  // These change also when npm takes back what has failed.
  const isScope = (entry: string) => entry.startsWith(`${modules}/@`);
  const inScopes = await Promise.all(entries.filter(isScope).map(list));
  const packages = [...entries.filter((entry) => !isScope(entry)), ...inScopes.flat()];
  const times = await Promise.all(packages.map(timeOf));
  return times.some((time) => time > begun);
}
