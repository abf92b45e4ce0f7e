import { copyFile, stat, utimes } from "node:fs/promises";
import { join, resolve } from "node:path";
import { isMissing } from "#host/base/safe-paths.ts";
import { isSecretPath, privateKeyMark } from "#host/base/secret-files.ts";
import { isGeneratedFile } from "#host/base/generated-files.ts";
import { decodeText } from "#host/base/text-encoding.ts";
import { withTemporaryFolder } from "#host/base/temporary-folder.ts";
import { findEmptyTree } from "../refs.ts";
import { ignoreInsideSubmodules, runGit, runGitReadOnly } from "../run.ts";
import { checkOptionalPath, inspect, splitRecords } from "./inspect.ts";

const maxPaths = 500;
/** The names go onto a command line. */
const maxNameBytes = 24 * 1024;
const maxPatchBytes = 1024 * 1024;
const plainDiff = [
  "--no-ext-diff",
  "--no-textconv",
  "--find-renames",
  "--submodule=short",
  ignoreInsideSubmodules,
];

export interface ChangedFile {
  /** As git writes it: "A", "M", "D", "R" and others. */
  status: string;
  path: string;
  /** The old path of a renamed file. */
  from?: string;
  /** Null for a binary file. */
  lines: { added: number; removed: number } | null;
  /** Absent for a file that is not to be shown, and where there is too much. */
  patch?: string;
}

interface DiffOptions {
  path: string;
  filePath?: string;
  contextLines?: number;
}

/** Every uncommitted change, with new files as well. */
export async function readGitDiff(options: DiffOptions): Promise<ChangedFile[]> {
  const { path } = options;
  const head = await runGitReadOnly(["rev-parse", "--verify", "--quiet", "HEAD^{commit}"], path);
  const base = head.exitCode === 0 ? "HEAD" : await findEmptyTree(path);
  return withNewFilesInIndex(path, (env) => listChangedFiles([base], options, env));
}

type IndexEnvironment = { GIT_INDEX_FILE: string } | undefined;

/** Git compares only files that its index knows, so it gets a copy that knows the new ones too. */
function withNewFilesInIndex<T>(
  repo: string,
  work: (env: IndexEnvironment) => Promise<T>,
): Promise<T> {
  return withTemporaryFolder("git-diff", async (folder) => {
    const { stdout } = await runGitReadOnly(["rev-parse", "--git-path", "index"], repo);
    const env = { GIT_INDEX_FILE: join(folder, "index") };
    const index = resolve(repo, stdout.trim());
    try {
      await copyFile(index, env.GIT_INDEX_FILE);
      // By it, git knows the files that may have changed in the second in which it looked at them.
      const { atime, mtime } = await stat(index);
      await utimes(env.GIT_INDEX_FILE, atime, mtime);
    } catch (error) {
      if (!isMissing(error)) throw error;
    }
    // One file that cannot be read, or a repository without a commit, hides no other file.
    await runGit(["add", "--intent-to-add", "--ignore-errors", "."], repo, { env });
    return work(env);
  });
}

/** Files of secrets, the application's own and generated files come without their text. */
export async function listChangedFiles(
  comparison: string[],
  { path: repo, filePath, contextLines = 3 }: DiffOptions,
  env?: IndexEnvironment,
): Promise<ChangedFile[]> {
  const wanted = checkOptionalPath(repo, filePath);
  const run = (args: string[], encoding?: "latin1") =>
    inspect(repo, ["diff", ...plainDiff, ...args], "Failed to render Git diff", {
      allowTruncation: true,
      maxBuffer: maxPatchBytes,
      encoding,
      env,
    });
  // "--" keeps a file named HEAD from making the comparison ambiguous.
  const [names, counts] = await Promise.all([
    run(["--name-status", "-z", ...comparison, "--"]),
    run(["--numstat", "-z", ...comparison, "--"]),
  ]);
  const lines = parseCounts(splitRecords(counts));
  const files = parseNames(splitRecords(names))
    .filter(({ path, from }) => [path, from].some((name) => isAt(name, wanted)))
    .map((file): ChangedFile => ({ ...file, lines: lines.get(file.path) ?? null }));

  const visible = takeFiles(
    files.filter(({ path, from = path }) => !isHidden(path) && !isHidden(from)),
  );
  const withKeys = await listKeyFiles(repo, comparison, visible, env);
  const shown = visible.filter(
    ({ path, from = path }) => ![path, from].some(withKeys.has, withKeys),
  );
  if (shown.length === 0) return files;
  const paths = shown.flatMap(({ path, from }) => (from ? [from, path] : [path]));
  // Each file has an encoding of its own, so for now every byte is a character.
  const args = [`--unified=${contextLines}`, ...comparison, "--", ...paths];
  const patches = await run(args, "latin1");
  const texts = patches.stdout.split(/^(?=diff --git )/m);
  // What the limit has cut is no whole patch.
  if (patches.truncated) texts.pop();
  for (const file of shown) {
    // Where a link has taken the place of a file, one text removes the file and one adds the link.
    const ownTexts = texts.splice(0, file.status === "T" ? 2 : 1);
    const bytes = Buffer.from(ownTexts.join(""), "latin1");
    if (ownTexts.length > 0) file.patch = (decodeText(bytes)?.text ?? bytes.toString()).trimEnd();
  }
  return files;
}

/** The lines of a private key could not be told from others in a part of the file. */
async function listKeyFiles(
  repo: string,
  [base, other]: string[],
  files: ChangedFile[],
  env?: IndexEnvironment,
): Promise<Set<string>> {
  if (files.length === 0) return new Set();
  const paths = files.flatMap(({ path, from }) => (from ? [from, path] : [path]));
  const search = ["grep", "-l", "-z", "--fixed-strings", "-e", privateKeyMark];
  const found = [base, other].map(async (tree) => {
    const args = [...search, ...(tree ? [tree] : []), "--", ...paths];
    const { stdout } = await runGitReadOnly(args, repo, { env });
    return stdout.split("\0").map((name) => (tree ? name.slice(tree.length + 1) : name));
  });
  return new Set((await Promise.all(found)).flat());
}

function isAt(path: string | undefined, wanted: string | undefined): boolean {
  return !wanted || path === wanted || path?.startsWith(`${wanted}/`) === true;
}

function isHidden(path: string): boolean {
  return isSecretPath(path) || path.startsWith(".velkrinStudio/") || isGeneratedFile(path);
}

type NamedChange = Omit<ChangedFile, "lines" | "patch">;

/** The status is followed by one path, or by the old and the new one of a rename or copy. */
function parseNames(records: string[]): NamedChange[] {
  const changes: NamedChange[] = [];
  const rest = records.values();
  for (const record of rest) {
    const status = record.slice(0, 1);
    const from = /^[RC]/.test(record) ? rest.next().value : undefined;
    const path = rest.next().value;
    if (path === undefined) break;
    changes.push({ status, path, ...(from && { from }) });
  }
  return changes;
}

/** By path. "-" stands for a binary file, and an empty path for two that follow. */
function parseCounts(records: string[]): Map<string, NonNullable<ChangedFile["lines"]>> {
  const counts = new Map<string, NonNullable<ChangedFile["lines"]>>();
  const rest = records.values();
  for (const record of rest) {
    const [added = "-", removed = "-", ...name] = record.split("\t");
    let path = name.join("\t");
    if (path === "") {
      rest.next();
      path = rest.next().value ?? "";
    }
    if (added !== "-") counts.set(path, { added: Number(added), removed: Number(removed) });
  }
  return counts;
}

function takeFiles(files: ChangedFile[]): ChangedFile[] {
  let bytes = maxNameBytes;
  return files.slice(0, maxPaths).filter(({ path, from = "" }) => {
    const cost = Buffer.byteLength(path + from) + 2;
    if (cost > bytes) return false;
    bytes -= cost;
    return true;
  });
}
