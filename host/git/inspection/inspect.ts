import { relative } from "node:path";
import {
  conflictError,
  externalError,
  notFoundError,
  validationError,
} from "#bridge/shared/errors.ts";
import { safeJoin } from "#host/base/safe-paths.ts";
import { toGitPath } from "../arguments.ts";
import { detailOf, readGitPlain, runGitReadOnly } from "../run.ts";

type RunOptions = Parameters<typeof runGitReadOnly>[2];

/** Runs a read-only command for its output; `failure` names what failed. */
export async function inspect(repo: string, args: string[], failure: string, options?: RunOptions) {
  const result = await runGitReadOnly(args, repo, options);
  if (result.exitCode === 0) return result;
  const detail = detailOf(result) || "Unknown Git error";
  throw conflictError(`${failure}: ${detail}`);
}

/** The complete records of an output that is separated by NUL characters. */
export function splitRecords({ stdout, truncated }: { stdout: string; truncated: boolean }) {
  const records = stdout.split("\0");
  if (truncated || records.at(-1) === "") records.pop();
  return records;
}

/** The commits that windows show as version 1, version 2 and so on. */
export async function listVersionIds(repo: string): Promise<string[]> {
  const output = await readGitPlain(["rev-list", "--reverse", "HEAD", "--"], repo);
  return output.trim().split("\n");
}

/** Returns the hash of the commit that a revision from outside names, also as "version 12". */
export async function resolveRevision(repo: string, revision: string): Promise<string> {
  if (!isPlainLine(revision, 256) || revision.startsWith("-") || revision.includes(".."))
    throw validationError(`Invalid Git revision: ${JSON.stringify(revision)}`);
  const [, number] = /^version (\d+)$/i.exec(revision) ?? [];
  const version = number && (await listVersionIds(repo))[Number(number) - 1];
  const args = ["rev-parse", "--verify", "--end-of-options", `${version || revision}^{commit}`];
  const { exitCode, stdout } = await runGitReadOnly(args, repo);
  if (exitCode !== 0) throw notFoundError(`Git revision not found: ${revision}`);
  const hash = stdout.trim();
  if (/^[0-9a-f]{40,64}$/i.test(hash)) return hash;
  throw externalError(`Git returned an invalid commit ID for revision: ${revision}`);
}

/** Returns a path from outside as git names it. */
export function checkPath(repo: string, path: string): string {
  if (!isPlainLine(path, 4096) || path.split(/[\\/]/).includes(".."))
    throw validationError(`Invalid Git path: ${JSON.stringify(path)}`);
  const inside = toGitPath(relative(repo, safeJoin(repo, path)));
  if (inside === "") throw validationError("A file or directory path inside the app is required");
  return inside;
}

/** Undefined stands for the whole tree. */
export function checkOptionalPath(repo: string, path: string | undefined): string | undefined {
  return !path || path === "." ? undefined : checkPath(repo, path);
}

function isPlainLine(text: string, maxLength: number): boolean {
  return text !== "" && text.length <= maxLength && !/[\r\n]/.test(text) && !text.includes("\0");
}
