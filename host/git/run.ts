import { type ChildProcess, execFile, type ExecFileException } from "node:child_process";
import { existsSync } from "node:fs";
import { devNull } from "node:os";
import { join } from "node:path";
import { StringDecoder } from "node:string_decoder";
import {
  conflictError,
  errorMessage,
  externalError,
  preconditionError,
  type VelkrinStudioError,
} from "#bridge/shared/errors.ts";
import { isInsideAppsFolder } from "#host/core/folders.ts";
import { resolveStartCommand } from "#host/base/start-command.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { assertEnds, endWhenStuck } from "#host/base/stuck-programs.ts";
import { gitEnvironment, realPlace } from "./environment.ts";
import { findGit } from "./installation.ts";
import { describeLock, findLock, isLocked } from "./locks.ts";
import { findRepositoriesAround, findRepositoryOf } from "./repositories-around.ts";
import { assertNothingObeyed } from "./repository-links.ts";
import { withoutRepositoryPrograms } from "./repository-programs.ts";

export interface GitCommandResult {
  stdout: string;
  stderr: string;
  exitCode: number;
}

export interface GitRunOptions {
  env?: Record<string, string>;
  encoding?: "utf8" | "latin1";
  /** In bytes, for each of the two outputs. */
  maxBuffer?: number;
  stdin?: string | Uint8Array;
  /** For what the user himself does, as at a terminal. Nothing else runs the hooks of a project. */
  withHooks?: boolean;
  /** Ends what only reads or fetches. */
  signal?: AbortSignal | undefined;
}

/** Git could not be started, was ended by a signal, or printed more than it may. */
export class GitExecutionError extends Error {
  readonly code: string;
  readonly stdout: string;
  readonly stderr: string;

  constructor(cause: Error, code: string, output: { stdout: string; stderr: string }) {
    super(cause.message, { cause });
    this.name = "GitExecutionError";
    this.code = code;
    this.stdout = output.stdout;
    this.stderr = output.stderr;
  }

  get isStdoutOverflow(): boolean {
    return this.code === outputOverflow && this.message.startsWith("stdout");
  }
}

const outputOverflow = "ERR_CHILD_PROCESS_STDIO_MAXBUFFER";

/**
 * Runs git in a folder, on the repository of that folder and never on one around it. A command that
 * fails is a result too: look at its exit code.
 */
export async function runGit(
  args: readonly string[],
  cwd: string,
  options: GitRunOptions = {},
): Promise<GitCommandResult> {
  const result = await runOnce(args, cwd, options);
  if (result.exitCode === 0 || !isInsideAppsFolder(cwd)) return result;
  return (await allowFolder(result.stderr, cwd)) ? runOnce(args, cwd, options) : result;
}

async function runOnce(
  args: readonly string[],
  cwd: string,
  { env: callerEnv, withHooks = false, ...options }: GitRunOptions,
): Promise<GitCommandResult> {
  const git = findGit();
  const env = gitEnvironment(git, cwd, callerEnv);
  await assertReadsSettings(git.program, { cwd, env });
  const command = args.find((word) => /^[a-z][a-z-]*$/.test(word)) ?? "";
  // A commit stores the files that it names, whatever is staged of them.
  const storesFiles =
    ["add", "update-index"].includes(command) || (command === "commit" && args.includes("--"));
  const read = readWith(git.program, env);
  // `config` runs no program, and each change that it makes would have us read everything again.
  const safeEnv =
    args[0] === "config"
      ? env
      : await withoutRepositoryPrograms(cwd, env, read, { withHooks, storesFiles });
  const run = () => execute(git.program, args, { ...options, cwd, env: safeEnv });
  const result = await run();
  const lock = result.exitCode === 0 ? undefined : findLock(result.stderr);
  return lock === undefined || (await isLocked(join(cwd, ".git", lock))) ? result : run();
}

/**
 * Before 2.38, git does not take from our variables that it may use the folder of another owner. Then we do what it
 * advises, which every version knows. False where it has refused nothing, or could not store that.
 */
async function allowFolder(stderr: string, cwd: string): Promise<boolean> {
  const [, quoted, plain] = /--add safe\.directory (?:'(.+)'|(.+))$/m.exec(stderr) ?? [];
  const folder = quoted?.replaceAll(/'\\(.)'/g, "$1") ?? plain;
  // What a server or a hook prints is in this text, too, and could name any folder.
  if (!folder || !isWithin(folder, realPlace(cwd))) return false;
  const git = findGit();
  const set = ["config", "--global", "--fixed-value", "--replace-all", "safe.directory"];
  const place = { cwd, env: gitEnvironment(git, cwd) };
  // Git may refuse the commands of many apps at once, and only one of its programs can write the settings.
  const allow = () => execute(git.program, [...set, folder, folder], place);
  return (await withKeyedLock("safe.directory", allow)).exitCode === 0;
}

/** Whose version has been looked at. */
const known = new Set<string>();

/**
 * Git reads settings from the environment since 2.31. An older one would run what a project names, and reach
 * no remote.
 */
async function assertReadsSettings(
  program: string,
  place: { cwd: string; env: NodeJS.ProcessEnv },
): Promise<void> {
  if (known.has(program)) return;
  const { stdout } = await execute(program, ["version"], place);
  const [version, major, minor] = /(\d+)\.(\d+)[.\d]*/.exec(stdout) ?? [];
  if (Number(major) < 2 || (Number(major) === 2 && Number(minor) < 31))
    throw preconditionError(
      `Morvint Studio needs git 2.31 or newer, and this computer has ${version}. Update it, then start Morvint Studio again.`,
    );
  known.add(program);
}

const readWith =
  (program: string, env: NodeJS.ProcessEnv) =>
  async (query: readonly string[], cwd: string, queryEnv = {}) =>
    (await execute(program, query, { cwd, env: { ...env, ...queryEnv } })).stdout;

/**
 * The variables for another program that may start git anywhere in a folder of documents, or in one of `places`:
 * whoever made that folder has no say in what runs, by hooks or by the settings of a repository.
 */
export async function withSafeGit(
  cwd: string,
  env: NodeJS.ProcessEnv,
  places: string[] = [],
): Promise<{ env: NodeJS.ProcessEnv; refusal?: string }> {
  const git = findGit();
  const ownEnv = gitEnvironment(git, cwd);
  try {
    await assertReadsSettings(git.program, { cwd, env: ownEnv });
    const others = [...(await findRepositoriesAround(cwd)), ...places.flatMap(findRepositoryOf)];
    await Promise.all([cwd, ...others].map(assertNothingObeyed));
    const read = readWith(git.program, ownEnv);
    const safe = await withoutRepositoryPrograms(cwd, env, read, { others });
    // Where a remote is a folder, git runs its hooks here, and hands on none of our variables.
    const count = Number(safe.GIT_CONFIG_COUNT);
    const withoutFolders = {
      GIT_CONFIG_COUNT: String(count + 1),
      [`GIT_CONFIG_KEY_${count}`]: "protocol.file.allow",
      [`GIT_CONFIG_VALUE_${count}`]: "never",
    };
    return { env: { ...safe, ...withoutFolders } };
  } catch (error) {
    // For git there is no repository then.
    const refusal = `Here only the user can run git, in a terminal: ${errorMessage(error)}`;
    return { env: { ...env, GIT_DIR: devNull }, refusal };
  }
}

/** These must not be cut off in the middle of a write, and end by themselves. */
const changesFiles =
  /^(am|apply|checkout|checkout-index|cherry-pick|merge|mv|pull|push|read-tree|rebase|reset|restore|revert|rm|stash|switch)$/;

const running = new Set<ChildProcess>();
process.on("exit", () => {
  for (const child of running) child.kill();
});

/** What only reads, or replaces single files of its own, would compute on for nobody. */
function endWithUs(child: ChildProcess): void {
  running.add(child);
  for (const end of ["exit", "error"]) child.once(end, () => running.delete(child));
}

function execute(
  program: string,
  args: readonly string[],
  {
    encoding = "utf8",
    maxBuffer = Infinity,
    stdin,
    ...place
  }: Omit<GitRunOptions, "env" | "withHooks"> & { cwd: string; env: NodeJS.ProcessEnv },
): Promise<GitCommandResult> {
  const options = { ...place, encoding: "buffer" as const, maxBuffer, windowsHide: true };
  // Windows itself would first look in the folder, and run a program that a stranger has put there.
  const { command } = resolveStartCommand(program, [], place);
  return new Promise((end, reject) => {
    assertEnds([command, ...args], place.cwd);
    const child = execFile(command, args, options, (error, stdout, stderr) => {
      try {
        assertNotStuck();
        const output = { stdout: decode(stdout, encoding), stderr: decode(stderr, encoding) };
        const lack = error && describeLack(error, place.cwd, output.stderr);
        if (!error) end({ ...output, exitCode: 0 });
        else if (lack) reject(preconditionError(lack, error));
        else if (typeof error.code === "number") end({ ...output, exitCode: error.code });
        else reject(new GitExecutionError(error, error.code ?? error.signal ?? "UNKNOWN", output));
      } catch (stuckOrTooLong) {
        reject(stuckOrTooLong);
      }
    });
    const assertNotStuck = endWhenStuck(child, place.cwd);
    if (!args.some((word) => changesFiles.test(word))) endWithUs(child);
    // Git may end before it has read everything; its exit code tells what happened.
    child.stdin?.on("error", () => {});
    child.stdin?.end(stdin);
  });
}

/** What has to be there before git can do anything. */
function describeLack(
  { code }: ExecFileException,
  folder: string,
  stderr: string,
): string | undefined {
  if (code === "ENOENT" && !existsSync(folder)) return `This folder is missing: ${folder}`;
  // A new Mac has a program of this name, which only offers to install git.
  const isOffer = /^(xcode-select: note: no developer tools|xcrun: error: invalid active)/im;
  if (code !== "ENOENT" && !isOffer.test(stderr)) return undefined;
  return "Git is not installed on this computer. Install it from https://git-scm.com/downloads, then start Morvint Studio again.";
}

/** Leaves out a character that the limit of the output has cut. */
function decode(output: Buffer, encoding: "utf8" | "latin1"): string {
  return new StringDecoder(encoding).write(output);
}

/** Runs git and throws when the command fails. */
export async function runGitChecked(
  args: readonly string[],
  cwd: string,
  message = `Git command failed: ${args.join(" ")}`,
  options?: GitRunOptions,
): Promise<void> {
  const result = await runGit(args, cwd, options);
  if (result.exitCode !== 0) throw externalError(`${message}. ${detailOf(result)}`);
}

/** Runs git for its output; a failure reads "<message>: <git's words>" and is a conflict. */
export async function readGit(
  args: readonly string[],
  cwd: string,
  message: string,
  options?: GitRunOptions,
): Promise<string> {
  const result = await runGit(args, cwd, options);
  if (result.exitCode !== 0) throw gitFailure(message, result);
  return result.stdout;
}

/** Runs git for its output; a failure is a conflict in git's words alone. */
export async function readGitPlain(
  args: readonly string[],
  cwd: string,
  options?: GitRunOptions,
): Promise<string> {
  const result = await runGit(args, cwd, options);
  if (result.exitCode !== 0) throw conflictError(detailOf(result));
  return result.stdout;
}

export function gitFailure(message: string, result: GitCommandResult): VelkrinStudioError {
  return conflictError(`${message}: ${detailOf(result)}`);
}

/** Git's own words on a failure, except for a lock, on which it prints a page. */
export function detailOf({ stdout, stderr }: GitCommandResult): string {
  const lock = findLock(stderr);
  if (lock !== undefined) return describeLock(lock);
  return stderr.trim() || stdout.trim();
}

/** No commit of an app can hold what is changed but not committed inside a submodule. */
export const ignoreInsideSubmodules = "--ignore-submodules=dirty";

/** For commands that take paths. */
export const pathsFromStdin = ["--pathspec-from-file=-", "--pathspec-file-nul"];

const readOnlyArgs = [
  "--no-pager",
  "--no-replace-objects",
  "--literal-pathspecs",
  "--no-optional-locks",
];
const readOnlyEnv = { GIT_NO_REPLACE_OBJECTS: "1", GIT_PAGER: "cat", GIT_TERMINAL_PROMPT: "0" };

/** Runs a command that only reads, with a limit on what it may print. */
export async function runGitReadOnly(
  args: readonly string[],
  cwd: string,
  {
    allowTruncation = false,
    maxBuffer = 128 * 1024,
    env,
    ...options
  }: GitRunOptions & { allowTruncation?: boolean } = {},
): Promise<GitCommandResult & { truncated: boolean }> {
  try {
    const runOptions = { ...options, maxBuffer, env: { ...env, ...readOnlyEnv } };
    return { ...(await runGit([...readOnlyArgs, ...args], cwd, runOptions)), truncated: false };
  } catch (error) {
    if (!allowTruncation || !(error instanceof GitExecutionError && error.isStdoutOverflow))
      throw error;
    return { stdout: error.stdout, stderr: error.stderr, exitCode: 0, truncated: true };
  }
}
