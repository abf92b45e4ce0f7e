import type { Dirent, Stats } from "node:fs";
import { copyFile, cp, lstat, mkdir, readdir, readlink, stat, symlink } from "node:fs/promises";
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

/** More at once would keep the rest of the host waiting for the disk. */
const entriesAtOnce = 64;

async function copyEntries(source: string, target: string, rules: IgnoreRules): Promise<void> {
  const entries = await readdir(source, { withFileTypes: true });
  const folders: Dirent[] = [];
  for (let start = 0; start < entries.length; start += entriesAtOnce) {
    const batch = entries
      .slice(start, start + entriesAtOnce)
      .filter((entry) => isCopied(entry, join(source, entry.name), rules));
    folders.push(...batch.filter((entry) => entry.isDirectory()));
    const copies = await Promise.allSettled(
      batch
        .filter((entry) => !entry.isDirectory())
        .map((entry) => copyFileOrLink(entry, join(source, entry.name), join(target, entry.name))),
    );
    // Only now: after a failure, nothing may still be writing into the target.
    for (const copy of copies) if (copy.status === "rejected") throw copy.reason;
  }
  for (const { name } of folders) {
    const [from, to] = [join(source, name), join(target, name)];
    if (name === ".git") {
      await copyDirectory(from, to);
    } else {
      await mkdir(to, { recursive: true });
      await copyEntries(from, to, await addRulesOf(from, rules));
    }
  }
}

function isCopied(entry: Dirent, path: string, rules: IgnoreRules): boolean {
  if (entry.name === ".git") return true;
  const isLeftOut = entry.name === "node_modules" || !isStored(entry);
  return !isLeftOut && !isIgnoredBy(rules, path, entry.isDirectory());
}

/** False for the sockets and pipes of running programs, such as git's own: reading one never ends. */
function isStored(entry: Dirent | Stats): boolean {
  return entry.isFile() || entry.isDirectory() || entry.isSymbolicLink();
}

/** A link to a file becomes that file; any other link stays one. */
async function copyFileOrLink(entry: Dirent, from: string, to: string): Promise<void> {
  const staysLink = entry.isSymbolicLink() && !(await stat(from).catch(() => null))?.isFile();
  if (staysLink) await symlink(await readlink(from), to);
  else await copyFile(from, to);
}

/** Copies a file, or a folder with everything in it, except what `filter` refuses by its path. */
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
    filter: async (path) => {
      const isLeftOut = excludeNodeModules && basename(path) === "node_modules";
      return !isLeftOut && isStored(await lstat(path)) && filter(path);
    },
  });
}
