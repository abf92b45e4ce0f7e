import { type Dirent, readdirSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { addRulesOf, type IgnoreRules, isIgnoredBy, loadRules } from "./gitignore.ts";
import { isMissing } from "#host/base/safe-paths.ts";

const neverListed = new Set(["node_modules", ".git", ".next"]);
const byName = new Intl.Collator().compare;

/** All files below a folder that no `.gitignore` rules out, as paths from `baseFolder`. */
export async function listAppFiles(folder: string, baseFolder: string): Promise<string[]> {
  const files: string[] = [];
  // One folder after the other: the host has to answer others in between.
  const collect = async (parent: string, rules: IgnoreRules): Promise<void> => {
    const entries = await readdir(parent, { withFileTypes: true }).catch(noneWhenMissing);
    const start = pathStart(baseFolder, parent);
    for (const entry of entries.filter(isListed)) {
      const path = join(parent, entry.name);
      if (entry.name !== ".git" && isIgnoredBy(rules, path, entry.isDirectory())) continue;
      if (entry.isDirectory()) await collect(path, await addRulesOf(path, rules));
      else files.push(start + entry.name);
    }
  };
  const rules = await loadRules(baseFolder, folder);
  if (rules !== null) await collect(folder, rules);
  return files.toSorted(byName);
}

/** All files below a folder, whatever `.gitignore` files say. */
export function listAppFilesSync(folder: string, baseFolder: string): string[] {
  const files: string[] = [];
  const collect = (parent: string): void => {
    const start = pathStart(baseFolder, parent);
    for (const entry of readFolderSync(parent).filter(isListed)) {
      if (entry.isDirectory()) collect(join(parent, entry.name));
      else files.push(start + entry.name);
    }
  };
  collect(folder);
  return files.toSorted(byName);
}

function readFolderSync(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch (error) {
    return noneWhenMissing(error);
  }
}

function noneWhenMissing(error: unknown): [] {
  if (isMissing(error)) return [];
  throw error;
}

function isListed(entry: Dirent): boolean {
  return !(entry.isDirectory() && neverListed.has(entry.name));
}

/** What the paths of a folder's entries begin with. */
function pathStart(baseFolder: string, folder: string): string {
  const path = relative(baseFolder, folder).replaceAll(sep, "/");
  return path && `${path}/`;
}
