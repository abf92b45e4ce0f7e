import { existsSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { readProjectText } from "#host/base/project-folder.ts";
import { gitFolderOf } from "./git-folder.ts";
import { readHead } from "./head.ts";
import { findSubmodules, mayHoldRepositories } from "./repository-programs.ts";
import { ignoreInsideSubmodules, readGit, runGit } from "./run.ts";

const failure = "Failed to list submodules";

export async function gitListSubmodules(path: string): Promise<string[]> {
  if (!(await mayHoldRepositories(gitFolderOf(path)))) return [];
  return findSubmodules(await readGit(["ls-files", "--stage", "-z"], path, failure));
}

/** Those that are at another commit than the one that the app has recorded, with that one. */
export async function listMovedSubmodules(path: string): Promise<Map<string, string>> {
  if (!(await mayHoldRepositories(gitFolderOf(path)))) return new Map();
  const { stdout } = await runGit(["diff-files", "--raw", "-z", ignoreInsideSubmodules], path);
  const found = stdout.matchAll(/:160000 160000 (\w+) \w+ M\0([^\0]+)/g);
  return new Map(Array.from(found, ([, commit = "", folder = ""]) => [folder, commit]));
}

/** A step after which HEAD is elsewhere, with its time in seconds. */
interface Step {
  commit: string;
  time: number;
  action: string;
}

/** The last one first. */
async function listSteps(path: string, ...options: string[]): Promise<Step[]> {
  const format = ["--date=unix", "--format=%H %gd %gs", "--max-count=1000"];
  const args = ["log", "--walk-reflogs", ...format, ...options, "HEAD", "--"];
  const { stdout } = await runGit(args, path);
  const steps = stdout.matchAll(/^(\w+) HEAD@\{(\d+)\} (.*)$/gm);
  return Array.from(steps, ([, commit = "", time, action = ""]) => {
    return { commit, time: Number(time), action };
  });
}

/** A merge that has stopped halfway, which git will note as a step once it is committed. */
async function findOpenMerge(path: string): Promise<Step[]> {
  const folder = gitFolderOf(path);
  const heads = await readProjectText(folder, "MERGE_HEAD").catch(() => null);
  const [commit] = heads?.split("\n") ?? [];
  if (!commit) return [];
  const { mtimeMs } = await stat(join(folder, "MERGE_HEAD"));
  return [{ commit, time: Math.floor(mtimeMs / 1000), action: "merge" }];
}

/** Those that bring the files of another version. A reset may have been to commit the same ones anew. */
const versionStep =
  /^(checkout|cherry-pick|merge|pull|rebase|revert|commit \((merge|cherry-pick)\))\b/;

/**
 * Those that nobody has moved since the app had them where they are: it has gone on to another version without
 * them, as a pull at a terminal does. Git calls that a change, which would take the new version's commit back.
 */
export async function listOutdatedSubmodules(
  path: string,
  moved?: ReadonlyMap<string, string>,
): Promise<Set<string>> {
  const folders = [...(moved ?? (await listMovedSubmodules(path))).keys()];
  if (folders.length === 0) return new Set();
  const steps = [...(await findOpenMerge(path)), ...(await listSteps(path))];
  const isOutdated = await Promise.all(
    folders.map(async (folder) => {
      const place = join(path, folder);
      const [head, [last]] = await Promise.all([readHead(place), listSteps(place, "-1")]);
      if (!head || !last) return false;
      const pairs = steps.flatMap(({ commit, time, action }, index) => {
        const former = steps[index + 1]?.commit;
        const isLater = time > last.time && versionStep.test(action);
        return former && isLater ? `${commit} ${former}\n` : [];
      });
      const compare = ["diff-tree", "--stdin", "-r", "--raw", "--no-abbrev", "--", folder];
      const options = { stdin: pairs.join("") };
      const { stdout } = await runGit(["--literal-pathspecs", ...compare], path, options);
      return stdout.includes(`:160000 160000 ${head.commit} `);
    }),
  );
  return new Set(folders.filter((_, index) => isOutdated[index]));
}

/**
 * The submodules in which something has changed, or was committed and not pushed from there: no version of
 * the app holds that, so no push sends it.
 */
export async function gitListLeftBehind(path: string): Promise<string[]> {
  const submodules = await gitListSubmodules(path);
  if (submodules.length === 0) return [];
  const args = ["diff-files", "--name-only", "-z", "--diff-filter=M", "--ignore-submodules=none"];
  const changed = new Set((await readGit(args, path, failure)).split("\0"));
  const outdated = await listOutdatedSubmodules(path);
  const isLeft = await Promise.all(
    submodules.map(async (folder) => {
      const isOutdated = outdated.has(folder) && (await isUnchanged(join(path, folder)));
      if (changed.has(folder) && !isOutdated) return true;
      // One that was never fetched counts as unchanged for git, whatever lies there.
      const names = await readdir(join(path, folder)).catch((): string[] => []);
      if (!names.includes(".git")) return names.length > 0;
      return hasOwnCommits(join(path, folder));
    }),
  );
  return submodules.filter((_, index) => isLeft[index]);
}

async function isUnchanged(path: string): Promise<boolean> {
  return (await readGit(["status", "--porcelain"], path, failure)) === "";
}

async function hasOwnCommits(path: string): Promise<boolean> {
  // One that was fetched without its history may be on no branch that is known here.
  if (existsSync(join(gitFolderOf(path), "shallow"))) return false;
  const args = ["rev-list", "--max-count=1", "HEAD", "--not", "--remotes", "--tags", "--"];
  return (await runGit(args, path)).stdout !== "";
}
