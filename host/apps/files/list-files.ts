import { type Dirent, readdirSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { addRulesOf, type IgnoreRules, ignoreTestFor, loadRules, pathStart } from "./gitignore.ts";
import { isMissing } from "#host/base/safe-paths.ts";

const neverListed = new Set(["node_modules", ".git", ".next"]);
const foldersAtOnce = 16;
const byName = new Intl.Collator().compare;

/**
 * All files below a folder that no `.gitignore` rules out, as paths from `baseFolder`. A folder inside
 * that cannot be read, such as that of a database, has none to show.
 */
export async function listAppFiles(folder: string, baseFolder: string): Promise<string[]> {
  const rules = await loadRules(baseFolder, folder);
  if (rules === null) return [];
  const files: string[] = [];
  const collect = async (parent: string, entries: Dirent[], own: IgnoreRules): Promise<void> => {
    const start = pathStart(baseFolder, parent);
    const isIgnored = ignoreTestFor(own, parent);
    const subfolders: string[] = [];
    for (const entry of entries.filter(isListed)) {
      if (entry.name !== ".git" && isIgnored(entry.name, entry.isDirectory())) continue;
      if (entry.isDirectory()) subfolders.push(join(parent, entry.name));
      else files.push(start + entry.name);
    }
    // A few folders at a time: the host has to answer others in between.
    for (let first = 0; first < subfolders.length; first += foldersAtOnce) {
      const group = subfolders.slice(first, first + foldersAtOnce);
      for (const { path, inner } of await Promise.all(group.map(withEntries))) {
        const hasRules = inner.some(({ name }) => name === ".gitignore");
        await collect(path, inner, hasRules ? await addRulesOf(path, own) : own);
      }
    }
  };
  await collect(
    folder,
    await readdir(folder, { withFileTypes: true }).catch(noneWhenMissing),
    rules,
  );
  return files.toSorted(byName);
}

async function withEntries(path: string) {
  return { path, inner: await readdir(path, { withFileTypes: true }).catch(() => []) };
}

/** All files below a folder, whatever `.gitignore` files say. Throws if one cannot be read. */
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
