import { conflictError, errorMessage, externalError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { decodeText } from "#host/base/text-encoding.ts";
import { safeRef, toGitPath } from "./arguments.ts";
import { isBuildPolicyChange } from "./build-policy.ts";
import { gitParentCommit } from "./refs.ts";
import { detailOf, readGit, readGitPlain, runGit } from "./run.ts";
import { isUserVisiblePath } from "./status-entries.ts";

const log = createLogger("git_utils");

interface FileOfCommit {
  path: string;
  filePath: string;
  commitHash: string;
}

export interface GitLogEntry {
  oid: string;
  /** The timestamp is the author's, in seconds. */
  commit: { message: string; author: { timestamp: number } };
}

export interface ChangedFile {
  path: string;
  type: "added" | "deleted" | "modified";
  /** The contents before and after, for `gitReadBlobs`; all zeros where there is no file. */
  oldBlob: string;
  newBlob: string;
  isBinary: boolean;
}

/** The text of a file as of a commit; null when it can't be read there. */
export async function gitFileAtCommit({
  path,
  filePath,
  commitHash,
}: FileOfCommit): Promise<string | null> {
  try {
    const args = ["cat-file", "blob", `${safeRef(commitHash)}:${filePath}`];
    const { exitCode, stdout } = await runGit(args, path, { encoding: "latin1" });
    if (exitCode !== 0) return null;
    // As the file of today is read: beside it, each letter of another encoding would look changed.
    const bytes = Buffer.from(stdout, "latin1");
    return decodeText(bytes)?.text ?? bytes.toString();
  } catch (error) {
    log.error(`Error getting file at commit ${commitHash}: ${errorMessage(error)}`);
    return null;
  }
}

/** Whether a commit since then has given the file this content, or has replaced it. */
export async function gitHasCommittedSince({
  path,
  filePath,
  blob,
  since,
}: Omit<FileOfCommit, "commitHash"> & { blob: string; since: Date }): Promise<boolean> {
  const commits = ["log", "-1", "--format=%H", `--since=${since.toISOString()}`];
  const file = [`--find-object=${blob}`, "--", filePath];
  // Git fails for a content that no commit can have, as it has never seen it.
  const { stdout } = await runGit(["--literal-pathspecs", ...commits, ...file], path);
  return stdout !== "";
}

const changeTypes: Record<string, ChangedFile["type"]> = {
  A: "added",
  D: "deleted",
  M: "modified",
  T: "modified",
};

/** What a commit changed against its first parent; all of it in the first commit. */
export async function gitChangedFilesOfCommit({
  path,
  commitHash,
}: {
  path: string;
  commitHash: string;
}): Promise<ChangedFile[]> {
  const parent = await gitParentCommit({ path, commitHash });
  const options = ["--no-commit-id", "--no-renames", "--raw", "--numstat", "-r", "-z"];
  const result = await runGit(["diff-tree", ...options, parent ?? "--root", commitHash], path);
  if (result.exitCode !== 0) throw externalError(detailOf(result));

  const fields = result.stdout.split("\0");
  // After all files, git counts their lines; those of a binary are "-".
  const binaries = new Set(fields.map((field) => /^-\t-\t(.*)$/s.exec(field)?.[1]));
  const files: ChangedFile[] = [];
  for (let i = 0; fields[i]?.startsWith(":"); i += 2) {
    const [, , oldBlob = "", newBlob = "", status = ""] = fields[i]!.split(" ");
    const type = changeTypes[status];
    const file = fields[i + 1]!;
    const change = { path: file, oldBlob, newBlob, isBinary: binaries.has(file) };
    if (type && isUserVisiblePath(file) && !(await isBuildPolicyChange(path, change)))
      files.push({ ...change, type });
  }
  return files;
}

/** Tracked files and new ones that git doesn't ignore, without the given names at any depth. */
export async function gitListProjectFiles({
  path,
  excludedFiles = [],
  excludedDirs = [],
}: {
  path: string;
  excludedFiles?: readonly string[];
  excludedDirs?: readonly string[];
}): Promise<string[]> {
  const names = [...excludedFiles, ...excludedDirs.map((name) => `${name}/**`)];
  const options = ["-z", "--cached", "--others", "--exclude-standard", "--deduplicate"];
  const exclusions = names.map((name) => `:(exclude,glob)**/${name}`);
  const args = ["ls-files", ...options, "--", ".", ...exclusions];
  const output = await readGit(args, path, "Failed to list files");
  return output.split("\0").filter(Boolean).map(toGitPath);
}

const endOfCommit = "\0---END-COMMIT---";
const logFormat = "%H%x00%at%x00%B%x00---END-COMMIT---";

/** The history that leads to a ref, newest first; empty while there is no commit. */
export async function gitLog({
  path,
  depth = 100_000,
  ref = "HEAD",
}: {
  path: string;
  depth?: number;
  ref?: string;
}): Promise<GitLogEntry[]> {
  const options = [`--max-count=${depth}`, `--format=${logFormat}`];
  const args = ["log", ...options, "--end-of-options", safeRef(ref), "--"];
  const output = await readGitPlain(args, path).catch(async (error: unknown) => {
    if (ref === "HEAD" && !(await hasCommit(path))) return "";
    throw error;
  });
  return output
    .trim()
    .split(endOfCommit)
    .flatMap((record) => {
      const [oid, timestamp, ...message] = record.split("\0");
      if (!oid || message.length === 0) return [];
      const author = { timestamp: Number(timestamp) };
      return [{ oid: oid.trim(), commit: { message: message.join("\0"), author } }];
    });
}

/** Also one that a damaged repository has lost. */
async function hasCommit(path: string): Promise<boolean> {
  const result = await runGit(["rev-parse", "--verify", "--quiet", "HEAD"], path);
  if (result.exitCode > 1) throw conflictError(detailOf(result));
  return result.exitCode === 0;
}
