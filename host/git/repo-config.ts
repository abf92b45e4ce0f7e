import { stat, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { toGitPath } from "./arguments.ts";
import { excludePackagesAndSecrets } from "./local-excludes.ts";
import { detailOf, runGit, runGitChecked } from "./run.ts";

const log = createLogger("git_utils");

const defaultAttributes = `# Normalize text files to LF so Velkrin Studio commits are stable across platforms.
* text=auto eol=lf
`;

const lineEndings = [
  // Git on Windows checks out CRLF, and each edited file would be committed with it. Elsewhere a file
  // has it on purpose, and must come back with it.
  ["core.autocrlf", process.platform === "win32" ? "input" : "false"],
  ["core.eol", "lf"],
  ["core.safecrlf", "warn"],
] as const;

/** One run for each folder; another repository in the same place is configured anew. */
const configured = new Map<string, { repository: string; run: Promise<void> }>();

/** Makes commits from every platform alike, without packages and secrets; does nothing in a folder without a repository. */
export async function ensureRepoConfig({
  path,
  writeGitattributes = false,
}: {
  path: string;
  writeGitattributes?: boolean;
}): Promise<void> {
  const git = await stat(join(path, ".git")).catch(() => null);
  if (git === null) return;
  if (writeGitattributes) await createGitattributes(path);
  await excludePackagesAndSecrets(path);

  const key = resolve(path);
  const repository = `${git.ino} ${git.birthtimeMs}`;
  let entry = configured.get(key);
  if (entry?.repository !== repository) {
    entry = { repository, run: configureLineEndings(path) };
    configured.set(key, entry);
  }
  try {
    await entry.run;
  } catch (error) {
    if (configured.get(key) === entry) configured.delete(key);
    throw error;
  }
}

async function createGitattributes(path: string): Promise<void> {
  try {
    await writeFile(join(path, ".gitattributes"), defaultAttributes, { flag: "wx" });
    log.debug(`Created default .gitattributes in ${path}`);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
  }
}

async function configureLineEndings(path: string): Promise<void> {
  const names = lineEndings.map(([name]) => name.replace(".", String.raw`\.`)).join("|");
  const args = ["config", "--local", "--null", "--get-regexp", `^(${names})$`];
  const entries = (await runGit(args, path)).stdout.split("\0").map((entry) => entry.split("\n"));
  const known = new Map(entries.map(([name, value]) => [name, value]));
  if (known.get("core.autocrlf") === "input" && (await hasDroppedLineEndings(path))) return;
  for (const [name, value] of lineEndings) {
    if (known.get(name) === value) continue;
    const message = `Failed to configure git line ending ${name}`;
    await runGitChecked(["config", "--local", name, value], path, message);
  }
}

/**
 * Our earlier settings left the Windows line endings of files out of the commits. A project with such
 * files keeps those settings: without them, git would take each of these files for changed.
 */
async function hasDroppedLineEndings(path: string): Promise<boolean> {
  if (process.platform === "win32") return false;
  const files = (await runGit(["ls-files", "--eol"], path)).stdout;
  return /^i\/lf +w\/(crlf|mixed) +attr\/ *\t/m.test(files);
}

/** Lets git work in folders of another owner. Never fails: the user may not need it. */
export async function gitAddSafeDirectory(pattern: string): Promise<void> {
  const path = toGitPath(pattern);
  const run = (...args: string[]) => runGit(["config", "--global", ...args], process.cwd());
  try {
    const listed = await run("--get-all", "safe.directory");
    if (listed.stdout.split("\n").some((line) => toGitPath(line.trim()) === path)) {
      log.debug(`Safe directory already exists: ${path}`);
      return;
    }
    const added = await run("--add", "safe.directory", path);
    if (added.exitCode === 0) log.info(`Added safe directory: ${path}`);
    else log.warn(`Failed to add safe directory '${path}': ${detailOf(added)}`);
  } catch (error) {
    log.warn(`Failed to add safe directory '${path}': ${errorMessage(error)}`);
  }
}
