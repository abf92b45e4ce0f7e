import type { Dirent } from "node:fs";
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
  return rules === null ? [] : listFiles(folder, baseFolder, rules);
}

/** The folders inside a project that have a `package.json` of their own, as those of a workspace. */
export async function listPackageFolders(folder: string): Promise<string[]> {
  const files = await listAppFiles(folder, folder);
  return files.flatMap((path) => /^(.+)\/package\.json$/.exec(path)?.[1] ?? []);
}

/** All files below a folder, whatever `.gitignore` files say. Throws if one cannot be read. */
export const listEveryFile = (folder: string) => listFiles(folder, folder, null);

async function listFiles(
  folder: string,
  baseFolder: string,
  rules: IgnoreRules | null,
): Promise<string[]> {
  const files: string[] = [];
  const read = async (path: string) => {
    const entries = readdir(path, { withFileTypes: true });
    return { path, inner: await (rules ? entries.catch(() => []) : entries) };
  };
  const collect = async (
    parent: string,
    entries: Dirent[],
    own: IgnoreRules | null,
  ): Promise<void> => {
    const start = pathStart(baseFolder, parent);
    const isIgnored = own ? ignoreTestFor(own, parent) : () => false;
    const subfolders: string[] = [];
    for (const entry of entries.filter(isListed)) {
      if (entry.name !== ".git" && isIgnored(entry.name, entry.isDirectory())) continue;
      if (entry.isDirectory()) subfolders.push(join(parent, entry.name));
      else files.push(start + entry.name);
    }
    // A few folders at a time: the host has to answer others in between.
    for (let first = 0; first < subfolders.length; first += foldersAtOnce) {
      const group = subfolders.slice(first, first + foldersAtOnce);
      for (const { path, inner } of await Promise.all(group.map(read))) {
        const hasRules = inner.some(({ name }) => name === ".gitignore");
        await collect(path, inner, own && hasRules ? await addRulesOf(path, own) : own);
      }
    }
  };
  const entries = await readdir(folder, { withFileTypes: true }).catch(noneWhenMissing);
  await collect(folder, entries, rules);
  return files.toSorted(byName);
}

function noneWhenMissing(error: unknown): [] {
  if (isMissing(error)) return [];
  throw error;
}

function isListed(entry: Dirent): boolean {
  return !(entry.isDirectory() && neverListed.has(entry.name));
}
