import { type Dirent, existsSync, readdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { pauseWhenBusy } from "#host/base/event-loop-share.ts";

/** The folders with a repository that git finds from some place in this folder, apart from itself. */
export async function findRepositoriesAround(folder: string): Promise<string[]> {
  const above = existsSync(join(folder, ".git")) ? [] : findAbove(folder);
  return [...above, ...(await findBelow(folder))];
}

/** The one that git finds from there. */
export const findRepositoryOf = (folder: string): string[] =>
  existsSync(join(folder, ".git")) ? [folder] : findAbove(folder);

function findAbove(folder: string): string[] {
  const parent = dirname(folder);
  if (parent === folder) return [];
  return existsSync(join(parent, ".git")) ? [parent] : findAbove(parent);
}

async function findBelow(folder: string): Promise<string[]> {
  const found: string[] = [];
  const queue = [folder];
  for (const place of queue) {
    await pauseWhenBusy();
    for (const entry of listEntries(place)) {
      if (entry.name === ".git") found.push(place);
      else if (entry.isDirectory()) queue.push(join(place, entry.name));
    }
  }
  return found.filter((place) => place !== folder);
}

function listEntries(place: string): Dirent[] {
  try {
    return readdirSync(place, { withFileTypes: true });
  } catch {
    // Git can't enter it either.
    return [];
  }
}
