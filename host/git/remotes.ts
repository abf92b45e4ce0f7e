import { validationError } from "#bridge/shared/errors.ts";
import { safeRef } from "./arguments.ts";
import { gitAuthEnv } from "./credentials.ts";
import { classifyGitError, GitErrorCode } from "./errors.ts";
import { gitMerge } from "./merges.ts";
import { gitFailure, readGit, readGitPlain, runGit, runGitChecked } from "./run.ts";

interface Connection {
  path: string;
  /** The user's GitHub token. */
  token?: string;
}

export async function gitSetOriginRemote({
  path,
  url,
}: {
  path: string;
  url: string;
}): Promise<void> {
  if (url.startsWith("-")) throw validationError("Invalid remote URL");
  await forgetFormerRemote(path);
  await forgetRedirections(path, url);
  const updated = await runGit(["remote", "set-url", "origin", url], path);
  if (updated.exitCode === 0) return;
  if (!updated.stderr.includes("No such remote"))
    throw gitFailure("Failed to update remote", updated);
  await readGit(["remote", "add", "origin", url], path, "Failed to add remote");
}

/**
 * A project may bring an address for pushes alone, to which they would go on. As a mirror, which some
 * clone to get all branches, it would lose at the next fetch whatever the remote does not have.
 */
async function forgetFormerRemote(path: string): Promise<void> {
  const own = ["config", "--get-regexp", String.raw`^remote\.origin\.(fetch|mirror|pushurl)$`];
  const { stdout } = await runGit(own, path);
  if (!/^remote\.origin\.(mirror|pushurl) |:refs\/(?!remotes\/)/m.test(stdout)) return;
  for (const key of ["mirror", "pushurl"])
    await runGit(["config", "--unset-all", `remote.origin.${key}`], path);
  const branches = "+refs/heads/*:refs/remotes/origin/*";
  const args = ["config", "--replace-all", "remote.origin.fetch", branches];
  await runGitChecked(args, path, "Failed to set what is fetched");
}

/** A project may also bring rules that put other addresses in the place of this one. */
async function forgetRedirections(path: string, url: string): Promise<void> {
  const rules = String.raw`^url\..*\.(insteadof|pushinsteadof)$`;
  const { stdout } = await runGit(["config", "--local", "-z", "--get-regexp", rules], path);
  for (const [, key = "", start = ""] of stdout.matchAll(/([^\n]+)\n([^\0]*)\0/g))
    if (url.startsWith(start))
      await runGit(["config", "--local", "--fixed-value", "--unset-all", key, start], path);
}

export async function gitFetch({
  path,
  remote = "origin",
  token,
}: Connection & { remote?: string }): Promise<void> {
  // Else the branches of a repository that the app was linked to before would pass for this one's.
  const args = ["fetch", "--prune", "--no-prune-tags", safeRef(remote)];
  await runGitChecked(args, path, "Failed to fetch from remote", { env: gitAuthEnv(token) });
}

export async function gitPush({
  path,
  branch,
  token,
  replaces,
}: Connection & {
  branch: string;
  /** Forces the push, but only over this commit; an empty text stands for a branch that is not there. */
  replaces?: string | undefined;
}): Promise<void> {
  // In full, since a branch named "+main" would make it a forced push of main.
  const ref = `refs/heads/${safeRef(branch)}`;
  const args = ["push", "origin", `${ref}:${ref}`];
  if (replaces !== undefined) args.push(`--force-with-lease=${ref}:${replaces}`);

  const result = await runGit(args, path, { env: gitAuthEnv(token), withHooks: true });
  if (result.exitCode === 0) return;
  const error = gitFailure("Git push failed", result);
  throw classifyGitError(error, [GitErrorCode.NonFastForward, GitErrorCode.DivergentBranches]);
}

/** What the remote's branch has and ours has not, as of the last fetch. */
export async function gitListReplaced({ path, branch }: { path: string; branch: string }) {
  const ref = `refs/remotes/origin/${safeRef(branch)}`;
  const head = (await runGit(["rev-parse", "--verify", "--quiet", ref], path)).stdout.trim();
  if (head === "") return { head, commits: [] };
  const args = ["log", "-z", "--format=%H%n%an%n%s", head, "--not", `refs/heads/${branch}`, "--"];
  const lines = (await readGit(args, path, "Failed to compare with GitHub")).split("\0");
  const commits = lines.filter(Boolean).map((line) => {
    const [oid = "", author = "", message = ""] = line.split("\n");
    return { oid, author, message };
  });
  return { head, commits };
}

/** The first half of a pull, which waits for the network and changes no file. */
export async function gitFetchBranch({
  path,
  branch,
  token,
}: Connection & { branch: string }): Promise<void> {
  const args = ["fetch", "origin", safeRef(branch)];
  await runGitChecked(args, path, "Failed to pull from remote", { env: gitAuthEnv(token) });
}

/** The second half: merges what was fetched last. A merge with conflicts stays in progress. */
export function gitMergeFetched({ path }: { path: string }): Promise<void> {
  return gitMerge({ path, branch: "FETCH_HEAD", during: "pull" });
}

/** `path` is the folder to create. */
export async function gitClone({
  path,
  url,
  token,
  singleBranch = true,
  depth = 0,
}: Connection & { url: string; singleBranch?: boolean; depth?: number }): Promise<void> {
  const args = ["clone"];
  if (depth > 0) args.push("--depth", String(depth));
  if (singleBranch) args.push("--single-branch");
  // The new repository keeps its address in a plain file.
  const plainUrl = url.replace(/^(https?:\/\/)[^/]*@/i, "$1");
  await readGitPlain([...args, "--", plainUrl, path], process.cwd(), { env: gitAuthEnv(token) });
}
