import { type Repository, safeRef } from "./arguments.ts";
import { readGit, readGitPlain, runGit, runGitChecked } from "./run.ts";

export function gitListLocalBranches({ path }: Repository): Promise<string[]> {
  return listRefs(path, "refs/heads/");
}

/** None for a commit that is gone. */
export function gitListBranchesWith({
  path,
  commit,
}: Repository & { commit: string }): Promise<string[]> {
  return listRefs(path, "refs/heads/", `--contains=${safeRef(commit)}`).catch(() => []);
}

/** The branches of the remote as of the last fetch, without its name in front. */
export async function gitListRemoteBranches({
  path,
  remote = "origin",
}: Repository & { remote?: string }): Promise<string[]> {
  return (await listRefs(path, `refs/remotes/${remote}/`)).filter((name) => name !== "HEAD");
}

/**
 * The name by which git takes this branch for a version; null without it. For the plain name it may take a
 * tag that anybody has pushed, or a local branch that is called "origin/main".
 */
export async function gitNameBranch({
  path,
  branch,
  remote,
}: Repository & { branch: string; remote?: string | undefined }): Promise<string | null> {
  const ref = (remote ? `refs/remotes/${remote}/` : "refs/heads/") + branch;
  const args = ["rev-parse", "--verify", "--quiet", "--abbrev-ref", ref];
  const { stdout } = await runGit(args, path);
  return stdout.trim() || null;
}

/** Not `git branch`: what that prints depends on the user's settings, and names a detached HEAD. */
async function listRefs(path: string, prefix: string, ...options: string[]): Promise<string[]> {
  const args = ["for-each-ref", "--format=%(refname)", ...options, prefix];
  const output = await readGitPlain(args, path);
  const refs = output.split("\n").filter((ref) => ref.startsWith(prefix));
  return refs.map((ref) => ref.slice(prefix.length));
}

export async function gitCreateBranch({
  path,
  branch,
  from = "HEAD",
}: Repository & { branch: string; from?: string }): Promise<void> {
  const args = ["branch", safeRef(branch), safeRef(from)];
  await runGitChecked(args, path, `Failed to create branch ${branch}`);
}

/** The commits that only this branch has, newest first: they are lost with it. */
export function gitListOnlyOn({
  path,
  branch,
}: Repository & { branch: string }): Promise<GitCommitSummary[]> {
  const others = [`--exclude=${branch}`, "--branches", "--tags", "--remotes"];
  return listCommits(path, [`refs/heads/${safeRef(branch)}`, "--not", ...others]);
}

type GitCommitSummary = Record<"oid" | "author" | "message", string>;

export async function listCommits(path: string, range: string[]): Promise<GitCommitSummary[]> {
  const args = ["log", "-z", "--format=%H%n%an%n%s", ...range, "--"];
  const lines = (await readGit(args, path, "Failed to list commits")).split("\0");
  return lines.filter(Boolean).map((line) => {
    const [oid = "", author = "", message = ""] = line.split("\n");
    return { oid, author, message };
  });
}

/** Also deletes a branch whose commits are on no other. */
export async function gitDeleteBranch({
  path,
  branch,
}: Repository & { branch: string }): Promise<void> {
  await runGitChecked(["branch", "-D", safeRef(branch)], path, `Failed to delete branch ${branch}`);
}

export async function gitRenameBranch({
  path,
  oldBranch,
  newBranch,
}: Repository & { oldBranch: string; newBranch: string }): Promise<void> {
  await readGitPlain(["branch", "-m", safeRef(oldBranch), safeRef(newBranch)], path);
}
