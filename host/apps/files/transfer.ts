import { randomUUID } from "node:crypto";
import { lstatSync } from "node:fs";
import { mkdir, readdir, rm } from "node:fs/promises";
import { basename, dirname, join, posix } from "node:path";
import {
  conflictError,
  errorMessage,
  validationError,
  VelkrinStudioError,
} from "#bridge/shared/errors.ts";
import { renamePath } from "#host/base/rename.ts";
import { replaceFolder } from "../folders/staging.ts";
import { copyDirectory } from "./copy-tree.ts";
import { createLogger } from "#host/base/logging.ts";
import { announceAgain } from "#host/base/project-folder.ts";
import { gitUntrackPaths } from "#host/git/stage-paths.ts";
import { findEntrySync, isWithin } from "#host/base/safe-paths.ts";

const log = createLogger("app_files");

interface TransferOptions {
  /** How messages name the target. */
  displayPath: string;
  /** Keeps what is about to be replaced, named from the target on. Without it nothing is replaced. */
  keep?: ((paths: string[]) => Promise<unknown>) | undefined;
  /** Git would note a repository inside of another one by its commit, and none of its files. */
  withoutRepositories?: boolean;
}

const isLeftOut = (path: string, { withoutRepositories = false }: TransferOptions) =>
  withoutRepositories && basename(path) === ".git";

const listCopied = async (folder: string, options: TransferOptions) =>
  (await readdir(folder)).filter((name) => !isLeftOut(name, options));

/**
 * Copies a file or a folder, named by its real path, to a place. A folder that stands there already
 * gets what it lacks; its files stay unless they are kept elsewhere.
 */
export async function copyEntry(
  source: string,
  target: string,
  options: TransferOptions,
): Promise<void> {
  if (isWithin(source, target)) throw intoItself("copy", options);
  // Inside a folder such a file is skipped. Alone, that would report a copy that never happened.
  if (!options.keep && findEntrySync(target)?.isDirectory() === false) throw alreadyExists(options);
  const replaced = options.keep ? await listReplaced(source, target, options) : [];
  if (replaced.length > 0) await options.keep?.(replaced);
  const newFolder = await mkdir(dirname(target), { recursive: true });
  await merge(source, target, options);
  if (newFolder) await announceAgain([target]);
}

async function listReplaced(
  source: string,
  target: string,
  options: TransferOptions,
  path = "",
): Promise<string[]> {
  const isFolder = lstatSync(join(source, path)).isDirectory();
  const existing = findEntrySync(join(target, path));
  // A file and a folder don't replace each other.
  if (!existing || existing.isDirectory() !== isFolder) return [];
  if (!isFolder) return [path];
  const names = await listCopied(join(source, path), options);
  const inner = names.map((name) => listReplaced(source, target, options, posix.join(path, name)));
  return (await Promise.all(inner)).flat();
}

async function merge(source: string, target: string, options: TransferOptions): Promise<void> {
  const existing = findEntrySync(target);
  if (!existing) {
    await copyWhole(source, target, options);
    return;
  }
  const isFolder = lstatSync(source).isDirectory();
  if (isFolder !== existing.isDirectory()) throw alreadyExists(options);
  if (isFolder) {
    for (const name of await listCopied(source, options)) {
      const displayPath = `${options.displayPath}/${name}`;
      await merge(join(source, name), join(target, name), { ...options, displayPath });
    }
  } else if (options.keep) {
    await copyWhole(source, target, options);
  }
}

/** Nothing is at the target, or a file; that stays until the copy is complete. */
async function copyWhole(source: string, target: string, options: TransferOptions): Promise<void> {
  const copy = join(dirname(target), `.${randomUUID()}.tmp`);
  try {
    await copyDirectory(source, copy, (path) => !isLeftOut(path, options));
    await renamePath(copy, target);
  } catch (error) {
    await rm(copy, { recursive: true, force: true });
    throw error;
  }
}

interface ProjectEntry {
  relativePath: string;
  fullPath: string;
}

/**
 * Moves a file, a folder or a link of a project. What it replaces stays until it is in its place.
 */
export async function moveEntry(
  project: string,
  from: ProjectEntry,
  to: ProjectEntry,
  options: TransferOptions,
): Promise<void> {
  const [source, target] = [from.fullPath, to.fullPath];
  if (isOtherSpelling(source, target)) {
    await renamePath(source, target);
    await forgetSpelling(project, from.relativePath);
    return;
  }
  const existing = findEntrySync(target);
  if (existing && !options.keep) throw alreadyExists(options);
  if (isWithin(source, target) || isWithin(target, source)) throw intoItself("move", options);
  const isReplacingFile = !existing?.isDirectory() && !lstatSync(source).isDirectory();
  if (existing) await options.keep?.([""]);
  const newFolder = await mkdir(dirname(target), { recursive: true });
  // Only of files the system swaps the old and the new one in one step.
  if (!existing || isReplacingFile) await renamePath(source, target);
  else await replaceFolder(source, target);
  if (newFolder) await announceAgain([target]);
}

/** Where case is ignored, git finds the file by its old name as well, and would keep that. */
async function forgetSpelling(project: string, path: string): Promise<void> {
  await gitUntrackPaths({ path: project, filepaths: [path] }).catch((error: unknown) =>
    log.debug(`Git keeps the old name of ${path}:`, errorMessage(error)),
  );
}

/** On a disk that ignores case, an entry stands in the way of its own new name. */
export function isOtherSpelling(source: string, target: string): boolean {
  if (source === target || source.toLowerCase() !== target.toLowerCase()) return false;
  const [from, to] = [findEntrySync(source), findEntrySync(target)];
  return from !== undefined && from.ino === to?.ino && from.dev === to.dev;
}

function alreadyExists({ displayPath }: TransferOptions): VelkrinStudioError {
  return conflictError(`Destination already exists: ${displayPath}`);
}

function intoItself(what: string, { displayPath }: TransferOptions): VelkrinStudioError {
  return validationError(`Cannot ${what} an entry into or over itself: ${displayPath}`);
}
