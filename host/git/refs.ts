import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { safeRef } from "./arguments.ts";
import { classifyGitError, GitErrorCode } from "./errors.ts";
import { readHead } from "./head.ts";
import { despiteHiddenChanges } from "./hidden-changes.ts";
import { gitForgetForeignRules, noteSparedFiles, sparingIgnoredFiles } from "./ignored-files.ts";
import { detailOf, readGit, runGit } from "./run.ts";

/** The hash of the commit that a branch, a tag or "HEAD" names. */
export async function gitResolveRef({
  path,
  ref = "HEAD",
}: {
  path: string;
  ref?: string;
}): Promise<string> {
  const head = ref === "HEAD" ? await readHead(path) : null;
  if (head) return head.commit;
  const args = ["rev-parse", "--verify", "--end-of-options", safeRef(ref)];
  return (await readGit(args, path, `Failed to resolve ref '${ref}'`)).trim();
}

/** Null while no branch is checked out. */
export async function gitCurrentBranch({ path }: { path: string }): Promise<string | null> {
  const head = await readHead(path);
  if (head) return head.branch;
  const args = ["branch", "--show-current"];
  return (await readGit(args, path, "Failed to get current branch")).trim() || null;
}

export async function gitCommitExists({
  path,
  commitHash,
}: {
  path: string;
  commitHash: string;
}): Promise<boolean> {
  return (await runGit(["cat-file", "-e", `${safeRef(commitHash)}^{commit}`], path)).exitCode === 0;
}

/** The first parent of a commit; null for the first commit of all. */
export async function gitParentCommit({
  path,
  commitHash,
}: {
  path: string;
  commitHash: string;
}): Promise<string | null> {
  const args = ["rev-parse", "--verify", "--quiet", "--end-of-options", `${safeRef(commitHash)}^`];
  const { exitCode, stdout } = await runGit(args, path);
  return (exitCode === 0 && stdout.trim()) || null;
}

export async function gitHasSameFiles({
  path,
  commits,
}: {
  path: string;
  commits: [string, string];
}): Promise<boolean> {
  const args = ["diff-tree", "--quiet", ...commits.map(safeRef), "--"];
  return (await runGit(args, path)).exitCode === 0;
}

/** Whether the history of HEAD holds the commit. */
export async function gitIsAncestor({
  path,
  commitHash,
}: {
  path: string;
  commitHash: string;
}): Promise<boolean> {
  const args = ["merge-base", "--is-ancestor", safeRef(commitHash), "HEAD"];
  return (await runGit(args, path)).exitCode === 0;
}

/** The commit of a detached HEAD when no branch or tag leads to it; else null. */
export async function gitUnreferencedHead({ path }: { path: string }): Promise<string | null> {
  const args = ["rev-list", "-n", "1", "HEAD", "--not", "--branches", "--tags", "--remotes", "--"];
  return (await runGit(args, path)).stdout.trim() || null;
}

/** Git also reports a failure when a hook of the project fails after the checkout. */
async function isCheckedOut(path: string, ref: string): Promise<boolean> {
  const read = async (...args: string[]) => (await runGit(args, path)).stdout.trim();
  const [branch, wanted, head, commit] = await Promise.all([
    read("symbolic-ref", "--quiet", "HEAD"),
    read("rev-parse", "--symbolic-full-name", safeRef(ref)),
    read("rev-parse", "HEAD"),
    read("rev-parse", `${safeRef(ref)}^{commit}`),
  ]);
  return head === commit && branch === (wanted.startsWith("refs/heads/") ? wanted : "");
}

export async function gitCheckout({ path, ref }: { path: string; ref: string }): Promise<void> {
  try {
    // Without the dashes, the name of a file would throw away the changes in that file.
    const args = ["checkout", safeRef(ref), "--"];
    const checkOut = async () => {
      const result = await runGit(args, path);
      if (result.exitCode === 0 || (await isCheckedOut(path, ref))) return;
      const message = `Failed to checkout ref '${ref}'. ${detailOf(result)}`;
      throw new VelkrinStudioError(message, ErrorKind.External);
    };
    await noteSparedFiles(path);
    await despiteHiddenChanges(path, () => sparingIgnoredFiles(path, ref, checkOut));
    await gitForgetForeignRules({ path });
  } catch (error) {
    const [, files] = /overwritten by checkout:\n([^]+)\nPlease/.exec(errorMessage(error)) ?? [];
    const names = files
      ?.trim()
      .split(/\s*\n\s*/)
      .join(", ");
    const message = `Your uncommitted changes in ${names} would be overwritten. Commit or discard them and try again.`;
    throw classifyGitError(names ? new Error(message, { cause: error }) : error, [
      GitErrorCode.UncommittedChanges,
    ]);
  }
}
