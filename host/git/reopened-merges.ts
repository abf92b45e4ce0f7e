import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { writeProjectFile } from "#host/base/project-folder.ts";
import type { Repository } from "./arguments.ts";
import { gitFolderOf } from "./git-folder.ts";
import { gitConflictedFiles, isMergeOrRebaseInProgress } from "./merges.ts";
import { gitParentCommits, gitResolveRef } from "./refs.ts";
import { compareWithDisk, gitCompare } from "./revert-commit.ts";
import { readGit, runGit, runGitChecked } from "./run.ts";
import { unstagePaths } from "./staged.ts";
import { writeTree } from "./temporary-index.ts";

const failure = "Failed to open the merge again";

/**
 * To be called after the undo of an answer that was given upon the version `source`. Where the answer had resolved
 * conflicts of a merge into that, takes back the commit that has concluded it, unless others may have it: the next
 * sync would publish what the user has just undone. Git gets the merge as it had left it, so it neither commits nor
 * takes back what else the commit held. Returns that commit. Git before 2.38 can't repeat a merge apart from the files.
 */
export async function gitReopenMerge({
  path,
  source,
  files,
}: Repository & { source: string; files: readonly string[] }): Promise<string | null> {
  if (isMergeOrRebaseInProgress({ path })) return null;
  const merge = await gitResolveRef({ path });
  const [ours, theirs, another] = await gitParentCommits({ path, commitHash: merge });
  if (ours !== source || !theirs || another) return null;
  const places = ["for-each-ref", `--contains=${merge}`, "refs/heads/", "refs/remotes/"];
  if ((await readGit(places, path, failure)).trim().includes("\n")) return null;

  const repeat = ["merge-tree", "--write-tree", "--no-messages", "-z", ours, theirs];
  const [tree = "", ...sides] = (await runGit(repeat, path)).stdout.split("\0").filter(Boolean);
  const conflicted = [...new Set(sides.map((side) => side.slice(side.indexOf("\t") + 1)))];
  if (!conflicted.some((file) => files.includes(file))) return null;

  const merged = await takeLabels(path, tree, conflicted);
  const nothing = `0 ${"0".repeat(merge.length)}`;
  const others = Array.from(
    await gitCompare({ path, from: merge, to: merged }),
    ([file, { after }]) => `${after ? `${after.mode} ${after.blob}` : nothing}\t${file}`,
  );
  const unmerged = conflicted.map((file) => `${nothing}\t${file}`);
  const stdin = [...others, ...unmerged, ...sides].map((line) => `${line}\0`).join("");
  await runGitChecked(["update-index", "--replace", "-z", "--index-info"], path, failure, {
    stdin,
  });
  // Else an abort takes all of these for changed. It fails for the conflicts, which it only lists.
  await runGit(["update-index", "-q", "--refresh"], path);

  const folder = gitFolderOf(path);
  const message = await readGit(["log", "-1", "--format=%B", merge], path, failure);
  await writeProjectFile(folder, "MERGE_MSG", message);
  // By it, an abort knows what somebody has changed since.
  await writeProjectFile(folder, "AUTO_MERGE", `${merged}\n`);
  await writeProjectFile(folder, "MERGE_HEAD", `${theirs}\n`);
  await runGitChecked(["update-ref", "-m", "undo", "HEAD", ours, merge], path, failure);
  return merge;
}

/** Returns the tree with those conflicts as the disk has them that differ by nothing but the names of the sides. */
async function takeLabels(path: string, tree: string, conflicted: string[]): Promise<string> {
  const changed = [...(await compareWithDisk(path, tree, conflicted))];
  const readPlain = async (blob: string) =>
    (await runGit(["cat-file", "blob", blob], path)).stdout.replaceAll(/^([<|>]{7}) .*$/gm, "$1");
  const added = await mapConcurrently(changed, 8, async ([file, { before, after }]) => {
    if (!before || !after || (await readPlain(before.blob)) !== (await readPlain(after.blob)))
      return [];
    return [{ file, state: `${after.mode} blob ${after.blob}` }];
  });
  return writeTree(path, tree, { removed: [], added: added.flat() });
}

/** To be called after a redo: once the files are again as such a merge holds them, that commit is back, too. */
export async function gitCloseMerge({ path, merge }: Repository & { merge: string }) {
  const [ours, theirs] = await gitParentCommits({ path, commitHash: merge });
  const open = await runGit(["rev-parse", "--verify", "--quiet", "MERGE_HEAD"], path);
  if (!ours || !theirs || open.stdout.trim() !== theirs) return;
  if ((await gitResolveRef({ path })) !== ours) return;
  const changed = await gitCompare({ path, from: ours, to: merge });
  const files = [...new Set([...changed.keys(), ...(await gitConflictedFiles({ path }))])];
  if ((await compareWithDisk(path, merge, files)).size > 0) return;
  await runGitChecked(["update-ref", "-m", "redo", "HEAD", merge, ours], path, failure);
  await runGitChecked(["merge", "--quit"], path, failure);
  await unstagePaths(path, files);
}
