// The one way by which versions of a project leave this machine.
import { posix } from "node:path";
import { isSecretPath, privateKeyMark, secretKeyPattern } from "#host/base/secret-files.ts";
import { safeRef } from "./arguments.ts";
import { ownAuthor } from "./commit-author.ts";
import { classifyGitError, GitErrorCode, GitHookError, preconditionGitError } from "./errors.ts";
import { readHead } from "./head.ts";
import { describeHookOutput } from "./hook-output.ts";
import { gitCommitExists } from "./refs.ts";
import { isSameRepository, reachRemote, type Remote } from "./remotes.ts";
import { type GitCommandResult, gitFailure, readGit, runGit } from "./run.ts";

interface Publication {
  /** The newest version that a push would publish; empty on a branch without any. */
  commit: string;
  /** The files in its versions, also those that a later one has deleted; first the ones with secrets. */
  files: { path: string; hasSecrets: boolean; isDeleted: boolean }[];
  /** Other servers that would get the contents of large files. */
  fileServers: string[];
  /** Whether the user has to see them before. */
  needsReview: boolean;
}

type Branch = Pick<Remote, "path" | "name" | "url"> & { branch: string };

/** The subject of the first version of a folder that was not made here. */
export const importedSubject = "Import the project";

/**
 * What a push of the branch would publish, as of the last fetch and beyond what the user has seen already.
 * In an app that was made here and changed only here, he is asked about secrets and deleted documents alone: all
 * else is what he has had built.
 */
export async function gitListUnpublished(
  { path, name, url, branch }: Branch,
  seen = "",
): Promise<Publication> {
  const ref = `refs/heads/${safeRef(branch)}`;
  const head = await readHead(path);
  const commit =
    head?.branch === branch
      ? head.commit
      : (await runGit(["rev-parse", "--verify", "--quiet", ref], path)).stdout.trim();
  if (!commit) return { commit, files: [], fileServers: [], needsReview: false };

  const range = [commit, "--not", `--remotes=${name}`];
  if (seen) range.push("--ignore-missing", safeRef(seen));
  const [changed, merged, privateKeys, otherKeys, fileServers] = await Promise.all([
    listFiles(path, ["--no-merges", "--diff-filter=AMT"], range),
    // What a merge brings is in the versions that it joins, except for what was added to it by hand.
    listFiles(path, ["--merges", "-c", "--diff-filter=A"], range),
    listFiles(path, [`-S${privateKeyMark}`, "--diff-filter=AMT"], range),
    listFiles(path, [`-G${secretKeyPattern}`, "--diff-filter=AMT"], range),
    listFileServers(path, url),
  ]);
  const names = [...new Set([...changed, ...merged])].toSorted();
  const deleted = await selectDeletedDocuments(path, { commit, range, names });
  const delicate = names.filter((file) => isSecretPath(file) || deleted.has(file));
  const published = await listPublished(path, name, delicate);
  const hasSecrets = (file: string) =>
    privateKeys.has(file) || otherKeys.has(file) || (isSecretPath(file) && !published.has(file));
  const files = names
    .map((file) => ({
      path: file,
      hasSecrets: hasSecrets(file),
      isDeleted: deleted.has(file) && !published.has(file),
    }))
    .toSorted((a, b) => Number(b.hasSecrets) - Number(a.hasSecrets));
  const needsReview =
    files.some((file) => file.hasSecrets || file.isDeleted) ||
    (files.length > 0 && (fileServers.length > 0 || !(await isMadeHere(path, commit, range))));
  return { commit, files, fileServers, needsReview };
}

/** What people keep in files, other than what an app is built of. */
const documentName = /\.(?:csv|tsv|xls[xm]?|docx?|pptx?|pdf|rtf|od[pst]|eml|msg|sqlite3?|db)$/i;

/**
 * Whoever deletes a list of his customers before he publishes does not know that the earlier versions go along. One
 * that has only moved, or got another name, is still there.
 */
async function selectDeletedDocuments(
  path: string,
  { commit, range, names }: { commit: string; range: string[]; names: string[] },
) {
  const documents = names.filter((name) => documentName.test(name));
  if (documents.length === 0) return new Set<string>();
  const list = ["ls-tree", "-r", "--name-only", "-z", commit];
  const present = await readGit(list, path, "Failed to read what would be pushed");
  const found = new Set(present.split("\0").map((name) => posix.basename(name)));
  const missing = documents.filter((name) => !found.has(posix.basename(name)));
  if (missing.length === 0) return new Set<string>();
  const deleted = await listFiles(path, ["--find-renames=100%", "--diff-filter=D"], range);
  return new Set(missing.filter((name) => deleted.has(name)));
}

/**
 * Git LFS sends large files to whatever server the project names, in its configuration or in a file of its
 * own. Others who work on the project may look for them there, so that stays as it is.
 */
async function listFileServers(path: string, url: string): Promise<string[]> {
  const places = [[], ["--file", ".lfsconfig"], ["--blob", ":.lfsconfig"]];
  const found = await Promise.all(
    places.map(async (place) => {
      const query = ["config", ...place, "--show-scope", "--get-regexp", "^lfs\\.(push)?url$"];
      return (await runGit(query, path)).stdout;
    }),
  );
  const ofProject = found.join("\n").matchAll(/^(?!global|system)\w+\tlfs\.\w+ (.+)$/gm);
  const servers = [...new Set(Array.from(ofProject, ([, server = ""]) => server))];
  const isOther = servers.map(
    async (server) => !(await isSameRepository(url, server.replace(/\/info\/lfs\/*$/, ""))),
  );
  const others = await Promise.all(isOther);
  return servers.filter((_, index) => others[index]);
}

/** The files of which the remote has had a version, and which nobody can take back. */
async function listPublished(path: string, name: string, files: string[]): Promise<Set<string>> {
  if (files.length === 0) return new Set();
  const paths = files.map((file) => `:(literal)${file}`);
  return listFiles(path, ["--diff-filter=AMT"], [`--remotes=${name}`], paths);
}

async function listFiles(
  path: string,
  options: string[],
  range: string[],
  paths: string[] = [],
): Promise<Set<string>> {
  const format = ["--full-history", "--format=", "--name-only", "--no-renames", "-z"];
  const names = await readLog(path, [...format, ...options, ...range, "--", ...paths]);
  return new Set(names.split("\0").filter(Boolean));
}

/** As the server will see the versions: the settings of a project can hide some of them, or of their files. */
function readLog(path: string, args: string[]): Promise<string> {
  const log = ["--no-replace-objects", "-c", "log.showRoot=true", "log", ...args];
  // With another alphabet, git takes twice as long to search thousands of versions for keys.
  return readGit(log, path, "Failed to read what would be pushed", { env: { LC_ALL: "C" } });
}

/** Whether the checked out branch is of an app that only the application has changed so far. */
export async function gitIsMadeHere({ path, name }: Pick<Remote, "path" | "name">) {
  const hasVersions = await gitCommitExists({ path, commitHash: "HEAD" });
  return hasVersions && isMadeHere(path, "HEAD", ["HEAD", "--not", `--remotes=${name}`]);
}

/**
 * Whether nobody but the application has ever made a version, as far as the remote does not know them.
 * Whoever uses git himself decides himself what goes into a version and who sees it.
 */
async function isMadeHere(path: string, commit: string, range: string[]): Promise<boolean> {
  // Another person's application may have made it: a clone notes the main branch of its source.
  const clones = ["for-each-ref", "--count=1", "refs/remotes/*/HEAD"];
  if (await readGit(clones, path, "Failed to list branches")) return false;
  // Whoever amends a version is only its committer.
  const read = async (...args: string[]) =>
    (await readLog(path, ["--format=%an%x00%cn%x00%s", ...args, "--"])).split("\n").filter(Boolean);
  const versions = await read("--no-merges", ...range);
  const firsts = await read("--max-parents=0", commit);
  return (
    [...versions, ...firsts].every((line) => line.startsWith(`${ownAuthor}\0${ownAuthor}\0`)) &&
    !versions.some((line) => line.endsWith(`\0${importedSubject}`))
  );
}

/** What a hook has printed that refused a push: git had not even turned to the server, which it would say. */
function findHookRefusal({ stdout, stderr }: GitCommandResult): string | undefined {
  const [words = "", end] = stderr.split(/^error: failed to push some refs to /m);
  const isOther =
    /^(To \S| ! \[|error: (src refspec|RPC failed)|fatal: (unable to access|could not read|the remote end|Authentication failed))/im;
  return end === undefined || isOther.test(words) ? undefined : stdout + words;
}

/** Publishes a branch, and with it only what the user has seen where he has to. */
export async function gitPush(
  to: Remote,
  {
    branch,
    replaces,
    seen,
  }: {
    branch: string;
    /** Forces the push, but only over this commit; an empty text stands for a branch that is not there. */
    replaces?: string | undefined;
    /** The newest version of which the user has seen the files. */
    seen?: string | undefined;
  },
): Promise<void> {
  const { commit, needsReview } = await gitListUnpublished({ ...to, branch }, seen);
  if (needsReview)
    throw preconditionGitError(
      "Nothing was pushed yet. Look at what would be published first.",
      GitErrorCode.NeedsReview,
    );

  // In full, since a branch named "+main" would make it a forced push of main.
  const ref = `refs/heads/${safeRef(branch)}`;
  const { remote, env } = reachRemote(to);
  // Not the branch: another program may have made a further version meanwhile.
  const args = ["push", "--no-follow-tags", "--recurse-submodules=no", remote];
  args.push(`${commit || ref}:${ref}`);
  if (replaces !== undefined) args.push(`--force-with-lease=${ref}:${replaces}`);

  const result = await runGit(args, to.path, { env, withHooks: true });
  if (result.exitCode === 0) return;
  const refusal = findHookRefusal(result);
  if (refusal !== undefined)
    throw new GitHookError(
      `The pre-push hook of this project has refused the push. ${describeHookOutput(refusal, to.path)}`,
    );
  const error = gitFailure("Git push failed", result);
  throw classifyGitError(error, [GitErrorCode.NonFastForward, GitErrorCode.DivergentBranches]);
}
