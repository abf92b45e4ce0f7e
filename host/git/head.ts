import { constants } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { gitFolderOf, sharedGitFolderOf } from "./git-folder.ts";

interface Head {
  /** Null while no branch is checked out. */
  branch: string | null;
  commit: string;
}

const isCommit = (text: string) => /^([0-9a-f]{40}|[0-9a-f]{64})$/.test(text);

/**
 * What is checked out, from the files in which git keeps it: starting git takes many times as long.
 * Null where they don't tell, as in a repository without a commit, or one that keeps them otherwise.
 */
export async function readHead(path: string): Promise<Head | null> {
  try {
    // In repositories of long ago it is a link to the branch.
    const flag = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0);
    const head = (await readFile(join(gitFolderOf(path), "HEAD"), { flag })).toString().trim();
    if (isCommit(head)) return { branch: null, commit: head };
    const [, branch] = /^ref: refs\/heads\/((?!.*\.\.)\S+)$/.exec(head) ?? [];
    const commit = branch && (await readBranch(sharedGitFolderOf(path), branch));
    return commit ? { branch, commit } : null;
  } catch {
    return null;
  }
}

async function readBranch(folder: string, branch: string): Promise<string | undefined> {
  const ref = `refs/heads/${branch}`;
  const single = await readFile(join(folder, ref), "utf8").catch(() => null);
  if (single !== null) return isCommit(single.trim()) ? single.trim() : undefined;
  const packed = (await readFile(join(folder, "packed-refs"), "utf8")).split("\n");
  return packed.find((line) => line.endsWith(` ${ref}`))?.split(" ")[0];
}
