import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { gitFolderOf } from "./git-folder.ts";
import { findSubmodules, mayHoldRepositories } from "./repository-programs.ts";
import { ignoreInsideSubmodules, readGit, runGit } from "./run.ts";

const failure = "Failed to list submodules";

export async function gitListSubmodules(path: string): Promise<string[]> {
  if (!(await mayHoldRepositories(gitFolderOf(path)))) return [];
  return findSubmodules(await readGit(["ls-files", "--stage", "-z"], path, failure));
}

/** Those that are at another commit than the one that the app has recorded, with that one. */
export async function listMovedSubmodules(path: string): Promise<Map<string, string>> {
  if (!(await mayHoldRepositories(gitFolderOf(path)))) return new Map();
  const { stdout } = await runGit(["diff-files", "--raw", "-z", ignoreInsideSubmodules], path);
  const found = stdout.matchAll(/:160000 160000 (\w+) \w+ M\0([^\0]+)/g);
  return new Map(Array.from(found, ([, commit = "", folder = ""]) => [folder, commit]));
}

/**
 * The submodules in which something has changed, or was committed and not pushed from there: no version of
 * the app holds that, so no push sends it.
 */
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
      if (!names.includes(".git")) return names.length > 0;
      return hasOwnCommits(join(path, folder));
    }),
  );
  return submodules.filter((_, index) => isLeft[index]);
}

async function hasOwnCommits(path: string): Promise<boolean> {
  // One that was fetched without its history may be on no branch that is known here.
  if (existsSync(join(gitFolderOf(path), "shallow"))) return false;
  const args = ["rev-list", "--max-count=1", "HEAD", "--not", "--remotes", "--tags", "--"];
  return (await runGit(args, path)).stdout !== "";
}
