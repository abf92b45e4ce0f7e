import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { findSubmodules } from "./repository-programs.ts";
import { readGit } from "./run.ts";

const failure = "Failed to list submodules";

export async function gitListSubmodules(path: string): Promise<string[]> {
  return findSubmodules(await readGit(["ls-files", "--stage", "-z"], path, failure));
}

/** The submodules in which something has changed: no version of the app holds that, so no push sends it. */
export async function gitListLeftBehind(path: string): Promise<string[]> {
  const submodules = await gitListSubmodules(path);
  if (submodules.length === 0) return [];
  const args = ["diff-files", "--name-only", "-z", "--diff-filter=M", "--ignore-submodules=none"];
  const changed = new Set((await readGit(args, path, failure)).split("\0"));
  const isLeft = await Promise.all(
    submodules.map(async (folder) => {
      if (changed.has(folder)) return true;
      // One that was never fetched counts as unchanged for git, whatever lies there.
      const names = await readdir(join(path, folder)).catch((): string[] => []);
      return names.length > 0 && !names.includes(".git");
    }),
  );
  return submodules.filter((_, index) => isLeft[index]);
}
