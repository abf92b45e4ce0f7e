/*
 * Creates links between projects, removes them, and tells whether an entry is one. Each request
 * names an app id and a path, which are resolved to a place in that project's folder. The entry to
 * create, remove or look at is located without following a link in its last part, so that a link
 * is treated as itself. Creation goes through `writeInFolder` for the target project and makes its
 * checks before it changes the disk.
 */
import { statSync } from "node:fs";
import { mkdir, realpath, symlink } from "node:fs/promises";
import { dirname } from "node:path";
import { symlinkContracts } from "#bridge/contracts/symlink.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import type { CheckedInput } from "#bridge/shared/contract.ts";
import { notFoundError, validationError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { locateEntry, removeProjectEntry } from "#host/base/project-folder.ts";
import { findEntrySync, isWithin } from "#host/base/safe-paths.ts";
import { findApp } from "../app-records.ts";
import { resolveAppDirectory } from "../names.ts";
import { writeInFolder } from "../work-in-folder.ts";

const log = createLogger("symlink_handlers");

/** Handles the requests on links that show a file or folder of one project in another. */
export function registerSymlinkHandlers(): void {
  registerContractHandler(symlinkContracts.create, (_event, input) => {
    // Fails in the words of this request for a project that is gone.
    projectFolder(input.targetAppId);
    // Only the target project is named here, since nothing is written in the source project.
    return writeInFolder(input.targetAppId, "create-symlink", () => createSymlink(input));
  });

  // Never what the link leads to.
  registerContractHandler(symlinkContracts.remove, async (_event, { appId, path }) => {
    const { folder, relativePath, isSymlink } = await findEntry(appId, path);
    // Must come before the removal: a plain file or folder, or a path with nothing there, is
    // refused and left as it is.
    if (!isSymlink) throw validationError(`Not a symlink: ${path}`);
    await removeProjectEntry(folder, relativePath);
    log.info(`Removed link ${relativePath} of project ${appId}`);
  });

  registerContractHandler(symlinkContracts.getEntryInfo, async (_event, { appId, path }) => {
    const { fullPath, isSymlink } = await findEntry(appId, path);
    // `realpath` follows a chain of links to its end and rejects when the end is gone. A broken
    // link therefore gives `isSymlink: true` with `linkTarget: null`.
    return { isSymlink, linkTarget: isSymlink ? await realpath(fullPath).catch(() => null) : null };
  });
}

function projectFolder(appId: number): string {
  const app = findApp(appId);
  if (!app) throw notFoundError(`Project not found: ${appId}`);
  return resolveAppDirectory(app);
}

async function findEntry(appId: number, path: string) {
  const folder = projectFolder(appId);
  const entry = await locateEntry(folder, path, { followFinalSymlink: false });
  const status = findEntrySync(entry.fullPath);
  // Without an entry at the path there is no status, which counts as no link instead of an error.
  return { ...entry, folder, isSymlink: status?.isSymbolicLink() ?? false };
}

async function createSymlink(input: CheckedInput<typeof symlinkContracts.create>) {
  const { sourceAppId, sourcePath, targetAppId, targetPath } = input;
  if (sourceAppId === targetAppId)
    throw validationError("Cannot link a project's files into itself");
  const folders = [projectFolder(sourceAppId), projectFolder(targetAppId)] as const;

  const source = await locateEntry(folders[0], sourcePath);
  // `statSync` follows links, so a source that is itself a link counts as the file or folder it
  // leads to, and a broken one as missing.
  const sourceStats = statSync(source.fullPath, { throwIfNoEntry: false });
  if (!sourceStats) throw notFoundError(`Source path does not exist: ${sourcePath}`);
  const target = await locateEntry(folders[1], targetPath, { followFinalSymlink: false });
  if (findEntrySync(target.fullPath)) {
    throw validationError(
      `A file or folder already exists at "${target.relativePath}" in the target project`,
    );
  }
  // The outer path comes first: with source `shop/ui` and target `shop/ui/inner/b` this throws.
  // Such a link would make the folder contain itself without end.
  if (isWithin(source.fullPath, target.fullPath))
    throw validationError("Cannot link a folder into a location inside itself");

  // Comes after the checks, so that a refused request leaves no empty parent folders behind.
  await mkdir(dirname(target.fullPath), { recursive: true });
  // Only Windows tells the kinds apart; a junction needs no special rights there.
  const type = sourceStats.isDirectory() ? "junction" : "file";
  // The link stores the full path of the source, as a junction requires, so it breaks when the
  // source project's folder is moved.
  await symlink(source.fullPath, target.fullPath, type);
  log.info(
    `Linked ${source.relativePath} of project ${sourceAppId} to ${target.relativePath} of project ${targetAppId}`,
  );
  return { targetPath: target.relativePath };
}
