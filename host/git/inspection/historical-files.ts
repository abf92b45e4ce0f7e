import { externalError, notFoundError, validationError } from "#bridge/shared/errors.ts";
import { locateEntry, removeProjectEntry, writeProjectFile } from "#host/base/project-folder.ts";
import { findEntry as findOnDisk } from "#host/base/safe-paths.ts";
import { maskSecrets } from "#host/base/secret-files.ts";
import { decodeText } from "#host/base/text-encoding.ts";
import { toGitPath } from "../arguments.ts";
import { GitExecutionError } from "../run.ts";
import { type BoundedGitOutput, boundOutput } from "./bounded-output.ts";
import { checkPath, inspect, resolveRevision, splitRecords } from "./inspect.ts";

const maxFileBytes = 20 * 1024 * 1024;
const permissionsByMode: Record<string, number> = { "100644": 0o644, "100755": 0o755 };

interface FileAtRevision {
  path: string;
  revision: string;
  filePath: string;
}

interface TreeEntry {
  commit: string;
  mode: string;
  type: string;
  oid: string;
  file: string;
}

/** Lines count from 1. */
interface Lines {
  startLine?: number | undefined;
  endLineInclusive?: number | undefined;
}

export async function showGitFile({
  startLine,
  endLineInclusive,
  ...wanted
}: FileAtRevision & Lines): Promise<BoundedGitOutput> {
  const entry = await findEntry(wanted);
  const { file } = entry;
  if (entry.type !== "blob") throw validationError(`Historical Git path is not a file: ${file}`);
  const bytes = await readBlob(wanted.path, entry, "read");
  return showHistoricalText(bytes, file, { startLine, endLineInclusive });
}

/** Secrets are masked. */
export function showHistoricalText(
  bytes: Buffer,
  file: string,
  { startLine = 1, endLineInclusive = Infinity }: Lines,
): BoundedGitOutput {
  const decoded = decodeText(bytes);
  if (!decoded) throw validationError(`Cannot display binary file from Git history: ${file}`);

  const text = maskSecrets(decoded.text, file);
  const lines = text.match(/[^\r\n]*(?:\r\n|\r|\n)|[^\r\n]+/g) ?? [];
  const selected = lines.slice(Math.max(startLine, 1) - 1, Math.max(endLineInclusive, 0)).join("");
  const endsEarly = endLineInclusive < lines.length;
  return boundOutput(endsEarly ? selected.replace(/(\r\n|\r|\n)$/, "") : selected);
}

/** Puts an earlier version of a file into the working tree; neither stages nor commits it. */
export async function restoreGitFile(
  wanted: FileAtRevision,
): Promise<{ oid: string; mode: string; path: string }> {
  const entry = await findEntry(wanted);
  const { file, mode } = entry;
  const permissions = permissionsByMode[mode];
  if (permissions === undefined)
    throw validationError(`Only regular files can be restored: ${file}`);
  const bytes = await readBlob(wanted.path, entry, "restore");

  const target = await locateEntry(wanted.path, file, { followFinalSymlink: false });
  const existing = await findOnDisk(target.fullPath);
  if (existing?.isDirectory())
    throw validationError(`Cannot restore a file over a directory: ${file}`);
  // Not what it leads to.
  if (existing?.isSymbolicLink()) await removeProjectEntry(wanted.path, file);
  await writeProjectFile(wanted.path, file, bytes, { mode: permissions });
  return { oid: entry.commit, mode, path: file };
}

async function findEntry({ path: repo, revision, filePath }: FileAtRevision): Promise<TreeEntry> {
  const commit = await resolveRevision(repo, revision);
  const file = checkPath(repo, filePath);
  const args = ["ls-tree", "-z", "--end-of-options", commit, "--", file];
  const [record] = splitRecords(await inspect(repo, args, "Failed to inspect historical Git path"));
  if (record === undefined) throw notFoundError(`File does not exist at commit ${commit}: ${file}`);
  const [, mode = "", type = "", oid = "", found = ""] =
    /^(\d+) (\w+) (\w+)\t(.*)$/s.exec(record) ?? [];
  if (toGitPath(found) !== file)
    throw validationError(`Historical Git path is not an exact file match: ${file}`);
  return { commit, mode, type, oid, file };
}

async function readBlob(
  repo: string,
  { oid, file }: TreeEntry,
  purpose: "read" | "restore",
): Promise<Buffer> {
  const sizeRun = await inspect(
    repo,
    ["cat-file", "-s", oid],
    "Failed to inspect historical file size",
  );
  const size = sizeRun.stdout.trim();
  if (!/^\d+$/.test(size))
    throw externalError(`Git returned an invalid size for historical file: ${file}`);
  const tooLarge = (found: string) =>
    validationError(
      `Historical file is too large to ${purpose} safely: ${file} (${found} bytes; ${maxFileBytes} byte limit)`,
    );
  if (Number(size) > maxFileBytes) throw tooLarge(size);
  const failure = `Failed to read ${purpose === "read" ? "historical Git file" : file}`;
  // A commit may hold another encoding than the file, or only a pointer to it.
  const form = purpose === "read" ? ["blob"] : ["--filters", `--path=${file}`];
  const { stdout } = await inspect(repo, ["cat-file", ...form, oid], failure, {
    encoding: "latin1",
    maxBuffer: maxFileBytes + 1024,
  }).catch((error: unknown) => {
    throw error instanceof GitExecutionError && error.isStdoutOverflow ? tooLarge("more") : error;
  });
  return Buffer.from(stdout, "latin1");
}
