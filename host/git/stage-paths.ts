import { posix } from "node:path";
import { ensureRepoConfig } from "./repo-config.ts";
import { readGit, runGitChecked } from "./run.ts";
import { openEmptyRepositories } from "./temporary-index.ts";

interface PathsOfRepository {
  path: string;
  /** Files or folders, with forward slashes; "." for all. */
  filepaths: Iterable<string>;
}

/** Stages what changed at these paths, except ignored files, in two runs however many they are. */
export async function gitStagePaths({ path, filepaths }: PathsOfRepository): Promise<void> {
  await ensureRepoConfig({ path });
  const files = await listFiles(path, ["--modified", "--others", "--exclude-standard"], filepaths);
  await updateIndex(path, ["--add", "--remove", "--replace"], files);
}

/** The same, and takes everything else out of the index. */
export async function gitStageOnly({ path, filepaths }: PathsOfRepository): Promise<void> {
  await runGitChecked(["reset", "--quiet", "--", "."], path, "Failed to unstage files");
  await gitStagePaths({ path, filepaths });
}

/** Takes these paths out of the index and leaves the disk alone. */
export async function gitUntrackPaths({ path, filepaths }: PathsOfRepository): Promise<void> {
  await updateIndex(path, ["--force-remove"], await listFiles(path, ["--cached"], filepaths));
}

/** Filters here: git compares every file with every pathspec, which is slow for thousands. */
async function listFiles(
  path: string,
  options: string[],
  filepaths: Iterable<string>,
): Promise<string[]> {
  const wanted = new Set(Array.from(filepaths, withoutSlash));
  if (wanted.size === 0) return [];
  const isWanted = (file: string): boolean =>
    wanted.has(file) || (file !== "." && isWanted(posix.dirname(file)));
  const listed = await readGit(
    ["ls-files", "-z", "--deduplicate", ...options],
    path,
    "Failed to list files",
  );
  const files = await openEmptyRepositories(path, listed.split("\0").filter(Boolean));
  return files.filter((file) => isWanted(withoutSlash(file)));
}

/** Git lists a new folder, and a repository, with a slash at its end. */
const withoutSlash = (file: string) => file.replace(/\/$/, "");

async function updateIndex(path: string, options: string[], files: string[]): Promise<void> {
  if (files.length === 0) return;
  const args = ["update-index", ...options, "-z", "--stdin"];
  const stdin = files.map((file) => `${withoutSlash(file)}\0`).join("");
  await runGitChecked(args, path, "Failed to stage files", { stdin });
}
