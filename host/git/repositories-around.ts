import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { dirname, join } from "node:path";

/** The folders with a repository that git finds from some place in this folder, apart from itself. */
export async function findRepositoriesAround(folder: string): Promise<string[]> {
  const above = existsSync(join(folder, ".git")) ? [] : findAbove(folder);
  return [...above, ...(await findBelow(folder))];
}

function findAbove(folder: string): string[] {
  const parent = dirname(folder);
  if (parent === folder) return [];
  return existsSync(join(parent, ".git")) ? [parent] : findAbove(parent);
}

async function findBelow(folder: string): Promise<string[]> {
  const found: string[] = [];
  const queue = [folder];
  for (const place of queue) {
    // What can't be read, git can't enter either.
    const entries = await readdir(place, { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      if (entry.name === ".git") found.push(place);
      else if (entry.isDirectory()) queue.push(join(place, entry.name));
    }
  }
  return found.filter((place) => place !== folder);
}
