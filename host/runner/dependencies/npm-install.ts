import { lstat, readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { removeProjectEntry, writeProjectFile } from "#host/base/project-folder.ts";
import { runGit } from "#host/git/run.ts";

const log = createLogger("app_runtime_service");

const modules = "node_modules";
/**
 * Written before npm installs. In a folder that stays: a change of `modules` itself has npm read every package
 * again. Some versions of npm write the other one whenever they have come to their end.
 */
const beginning = `${modules}/.morvint/install`;
const end = `${modules}/.package-lock.json`;

/**
 * An npm that is killed at its work leaves packages that lack files, and takes them for complete from
 * then on. So before the next installation, all are removed. Returns whether that was so.
 */
export async function prepareNpmInstall(appPath: string): Promise<boolean> {
  const wasKilled = (await hasUnfinishedPackages(appPath)) && !(await hasOwnPackages(appPath));
  if (wasKilled) await removePackages(appPath);
  // A link may lead to packages outside of the project, which are not ours to care for.
  await writeProjectFile(appPath, beginning, "").catch((error: unknown) =>
    log.debug("The beginning of an installation can't be noted:", error),
  );
  return wasKilled;
}

/**
 * To be called when npm has ended, with null where a signal has ended it. One that has failed by itself has
 * put back the former packages, which may be all that the user can get.
 */
export async function noteNpmEnd(appPath: string, exitCode: number | null): Promise<void> {
  // A shell tells of a signal by 128 and its number. npm's own codes are lower, or those of the system's
  // errors, which begin at 255 and go down.
  if (exitCode === null || (exitCode > 128 && exitCode <= 192)) return;
  await removeProjectEntry(appPath, beginning).catch((error: unknown) =>
    log.debug("The end of an installation can't be noted:", error),
  );
}

export function removeNodeModules(appPath: string): Promise<void> {
  return removeProjectEntry(appPath, modules);
}

/** All but our note: on Windows, a file in use may stop this halfway, and the next start has to go on. */
async function removePackages(appPath: string): Promise<void> {
  const names = await readdir(join(appPath, modules));
  for (const name of names.filter((other) => other !== basename(dirname(beginning))))
    await removeProjectEntry(appPath, `${modules}/${name}`);
}

/** Those that the project keeps in git are the user's. */
export async function hasOwnPackages(appPath: string): Promise<boolean> {
  return (await runGit(["ls-files", "--", modules], appPath)).stdout !== "";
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
