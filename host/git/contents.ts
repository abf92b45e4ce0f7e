import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { ignoreInsideSubmodules, readGit, readGitPlain, runGit } from "./run.ts";
import { listFilesOf } from "./temporary-index.ts";

/**
 * The files that are exactly as the repository holds them, with the names and sizes of their
 * contents. None where git names contents in another way than by SHA-1.
 */
export async function gitListUnchanged({
  path,
}: {
  path: string;
}): Promise<Map<string, { blob: string; size: number }>> {
  // Git compares by their contents all files whose times it does not know, and so learns them. Unlike
  // `update-index`, this locks the index only then: a rebase in the user's terminal would stop at the lock.
  await runGit(["diff", "--no-ext-diff", "--name-only", ignoreInsideSubmodules], path);
  // What a filter stores is not what the file holds, though it may be as long.
  const unfiltered = ":(attr:!filter)";
  const listed = await runGit(["ls-files", "-v", "--stage", "-z", "--", unfiltered], path);
  // "H" leaves out those that git was told to overlook, and "0" those with a conflict.
  const entries = Array.from(
    listed.stdout.matchAll(/(?:^|\0)H 100\d+ ([0-9a-f]{40}) 0\t([^\0]+)/g),
    ([, blob = "", file = ""]) => ({ blob, file }),
  );
  if (entries.length === 0) return new Map();
  const blobs = [...new Set(entries.map(({ blob }) => blob))];
  const [changed, sizes] = await Promise.all([
    readGitPlain(["diff-files", "--name-only", "-z"], path),
    readSizes(path, blobs),
  ]);
  const isChanged = new Set(changed.split("\0"));
  const sizeOf = new Map(
    Array.from(sizes.matchAll(/^(\w+) (\d+)$/gm), ([, blob = "", size]) => [blob, Number(size)]),
  );
  return new Map(
    entries.flatMap(({ blob, file }) => {
      const size = sizeOf.get(blob);
      return size === undefined || isChanged.has(file) ? [] : [[file, { blob, size }]];
    }),
  );
}

const sizesAtOnce = 4000;

/** Git opens each object that is not packed yet, which takes long for tens of thousands. */
async function readSizes(path: string, blobs: string[]): Promise<string> {
  const parts: string[] = [];
  for (let start = 0; start < blobs.length; start += sizesAtOnce)
    parts.push(blobs.slice(start, start + sizesAtOnce).join("\n"));
  const args = ["cat-file", "--buffer", "--batch-check=%(objectname) %(objectsize)"];
  const read = (stdin: string) => readGitPlain(args, path, { stdin });
  return (await mapConcurrently(parts, 8, read)).join("");
}

/** By file, the name of its content in a version, by default the last one. */
export async function gitListCommitted({
  path,
  commit = "HEAD",
}: {
  path: string;
  commit?: string;
}): Promise<Map<string, string>> {
  const files = await listFilesOf(path, commit);
  return new Map(files.map(({ file, state }) => [file, state.split(" ").at(-1)!]));
}

/** The names of all contents that files have had in the newest versions up to a commit. */
export async function gitListFormerContents({
  path,
  commit,
  files,
}: {
  path: string;
  commit: string;
  files: readonly string[];
}): Promise<Set<string>> {
  // Else git leaves out the side of a merge whose files were not taken.
  const options = ["--objects", "--full-history", "--max-count=1000", "--stdin"];
  const args = ["--literal-pathspecs", "rev-list", ...options];
  const stdin = [commit, "--", ...files].join("\n");
  const listed = await readGit(args, path, "Failed to list former contents", { stdin });
  return new Set(Array.from(listed.matchAll(/^(\w+) ./gm), ([, name]) => name!));
}

/** The ignored files and folders of a project. One that is ignored as a whole ends with a slash. */
export async function gitListIgnored({ path }: { path: string }): Promise<string[]> {
  const options = ["-z", "--others", "--ignored", "--exclude-standard", "--directory"];
  const listed = await readGit(["ls-files", ...options], path, "Failed to list ignored files");
  return listed.split("\0").filter(Boolean);
}

/** The ignored files among these files and folders, without installed packages. */
export async function gitListIgnoredFiles({
  path,
  entries,
}: {
  path: string;
  entries: string[];
}): Promise<string[]> {
  const options = ["-z", "--others", "--ignored", "--exclude-standard"];
  const args = ["--literal-pathspecs", "ls-files", ...options, "--", ...entries];
  const files = (await readGit(args, path, "Failed to list ignored files")).split("\0");
  return files.filter((file) => !/^$|\/$|(^|\/)node_modules\//.test(file));
}
