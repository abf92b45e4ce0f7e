import { stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { binaryExtensions } from "#bridge/shared/mime-types.ts";
import { createLogger } from "#host/base/logging.ts";
import { toGitPath } from "./arguments.ts";
import { excludePackagesAndData, LocalExcludes } from "./local-excludes.ts";
import { detailOf, runGit, runGitChecked } from "./run.ts";

const log = createLogger("git_utils");

const defaultAttributes = `# Normalize text files to LF so Velkrin Studio commits are stable across platforms.
* text=auto eol=lf
`;

/**
 * For an app that is made here, so that commits from every platform are alike. Whose repository it is
 * otherwise has chosen his line endings himself.
 */
const lineEndings = [
  // Git on Windows checks out CRLF, and each edited file would be committed with it. Elsewhere a file
  // has it on purpose, and must come back with it.
  ["core.autocrlf", process.platform === "win32" ? "input" : "false"],
  ["core.eol", "lf"],
  ["core.safecrlf", "warn"],
] as const;

/**
 * With "* text", as many projects have it, git would take line ends out of photos, too: a version would hold
 * a broken one, and bring that back. These rules go before the project's own.
 */
const binaryFiles = [
  ...binaryExtensions,
  ..."accdb bin blend db dng epub fig glb icns jar jks keystore mdb numbers p12 pages parquet pfx psd sketch sqlite sqlite3 ttc"
    .split(" ")
    .map((name) => `.${name}`),
].map(
  (extension) =>
    `*${extension.replaceAll(/[a-z]/g, (letter) => `[${letter}${letter.toUpperCase()}]`)} -text`,
);

/**
 * Keeps packages and our own data out of the commits, and what is no text as it is; does nothing in a folder
 * without a repository.
 */
export async function ensureRepoConfig({
  path,
  isNew = false,
}: {
  path: string;
  isNew?: boolean;
}): Promise<void> {
  if (!(await stat(join(path, ".git")).catch(() => null))) return;
  await excludePackagesAndData(path);
  await new LocalExcludes(path, "Files that are no text", "info/attributes").write(binaryFiles);
  if (!isNew) return;
  await createGitattributes(path);
  for (const [name, value] of lineEndings) {
    const message = `Failed to configure git line ending ${name}`;
    await runGitChecked(["config", "--local", name, value], path, message);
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
