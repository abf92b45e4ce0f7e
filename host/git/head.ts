import { readProjectText, readProjectTextSync } from "#host/base/project-folder.ts";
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
    const head = readProjectTextSync(gitFolderOf(path), "HEAD")?.trim() ?? "";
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
  const single = await readProjectText(folder, ref).catch(() => null);
  if (single !== null) return isCommit(single.trim()) ? single.trim() : undefined;
  const packed = await readProjectText(folder, "packed-refs");
  const lines = packed?.split("\n") ?? [];
  return lines.find((line) => line.endsWith(` ${ref}`))?.split(" ")[0];
}
