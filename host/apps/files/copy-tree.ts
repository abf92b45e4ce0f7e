import type { Dirent } from "node:fs";
import { copyFile, cp, mkdir, readdir, readlink, stat, symlink } from "node:fs/promises";
import { basename, join } from "node:path";
import { addRulesOf, type IgnoreRules, isIgnoredBy, loadRules } from "./gitignore.ts";

/**
 * Copies a project without what its `.gitignore` files rule out, and without installed packages. Its
 * history is copied whole.
 */
export async function copyAppTree(
  source: string,
  target: string,
  baseFolder = source,
): Promise<void> {
  await mkdir(target, { recursive: true });
  const rules = await loadRules(baseFolder, source);
  if (rules !== null) await copyEntries(source, target, rules);
}

interface Copy {
  entry: Dirent;
  from: string;
  to: string;
}

async function copyEntries(source: string, target: string, rules: IgnoreRules): Promise<void> {
  const entries = (await readdir(source, { withFileTypes: true }))
    .map((entry) => ({ entry, from: join(source, entry.name), to: join(target, entry.name) }))
    .filter(({ entry, from }) => isCopied(entry, from, rules));
  const folders = entries.filter(({ entry }) => entry.isDirectory());
  const files = entries.filter(({ entry }) => !entry.isDirectory());

  const copies = await Promise.allSettled(files.map(copyFileOrLink));
  // Only now: after a failure, nothing may still be writing into the target.
  for (const copy of copies) if (copy.status === "rejected") throw copy.reason;

  for (const { entry, from, to } of folders) {
    if (entry.name === ".git") {
      await copyDirectory(from, to);
    } else {
      await mkdir(to, { recursive: true });
      await copyEntries(from, to, await addRulesOf(from, rules));
    }
  }
}

function isCopied(entry: Dirent, path: string, rules: IgnoreRules): boolean {
  if (entry.name === ".git") return true;
  return entry.name !== "node_modules" && !isIgnoredBy(rules, path, entry.isDirectory());
}

/** A link to a file becomes that file; any other link stays one. */
async function copyFileOrLink({ entry, from, to }: Copy): Promise<void> {
  const staysLink = entry.isSymbolicLink() && !(await stat(from).catch(() => null))?.isFile();
  if (staysLink) await symlink(await readlink(from), to);
  else await copyFile(from, to);
}

/** Copies a folder with everything in it, except what `filter` refuses by its path. */
export async function copyDirectory(
  source: string,
  target: string,
  filter: (path: string) => boolean | Promise<boolean> = () => true,
  { excludeNodeModules = false } = {},
): Promise<void> {
  await cp(source, target, {
    recursive: true,
    // Else the links of the copy would lead into the original.
    verbatimSymlinks: true,
    filter: (path) =>
      excludeNodeModules && basename(path) === "node_modules" ? false : filter(path),
  });
}
