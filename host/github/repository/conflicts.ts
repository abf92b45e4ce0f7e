// The caller of each of these holds the app's repository in the operation coordinator.
import { lstat, readFile } from "node:fs/promises";
import { join } from "node:path";
import {
  commitAuthorArgs,
  gitConflictedFiles,
  gitMergeAbort,
  gitReadIndexEntries,
  gitStagePaths,
  isMergeInProgress,
  isRebaseInProgress,
  runGit,
  runGitChecked,
} from "#host/git/index.ts";

/**
 * Tells git about the conflicts that were resolved by editing their files, as the agent does: it
 * never stages or commits. With none left, a merge is committed and a rebase can be continued.
 */
export async function acceptResolvedConflicts(path: string): Promise<void> {
  const conflicted = await gitConflictedFiles({ path });
  const resolved: string[] = [];
  for (const file of conflicted) if (await isResolvedInPlace(path, file)) resolved.push(file);
  await gitStagePaths({ path, filepaths: resolved });
  if (resolved.length < conflicted.length) return;
  // A rebase begins with a clean tree, and does not continue while any change is unstaged.
  if (isRebaseInProgress({ path }))
    await runGitChecked(["add", "--update"], path, "Failed to stage the resolved files");
  else await concludeResolvedMerge(path);
}

/** Commits a merge that is in progress and has no conflicts left. */
export async function concludeResolvedMerge(path: string): Promise<void> {
  if (!isMergeInProgress({ path }) || (await gitConflictedFiles({ path })).length > 0) return;
  // Without an editor, git would keep its comment lines in the message.
  const args = await commitAuthorArgs(["commit", "--no-edit", "--cleanup=strip"]);
  await runGitChecked(args, path, "Failed to conclude the merge");
}

/** A merge that has been concluded already stays: only the push that would follow is cancelled. */
export async function cancelMerge(path: string): Promise<void> {
  if (isMergeInProgress({ path })) await gitMergeAbort({ path });
}

const ourStage = 2;
const theirStage = 3;

/** Only text that both sides have gets markers; their absence says nothing about other files. */
async function isResolvedInPlace(path: string, filepath: string): Promise<boolean> {
  const entries = await gitReadIndexEntries({ path, filepath });
  const sides = entries.filter(
    ({ stage, mode }) => (stage === ourStage || stage === theirStage) && mode.startsWith("100"),
  );
  const file = join(path, filepath);
  if (sides.length < 2 || !(await lstat(file).catch(() => null))?.isFile()) return false;

  const blobs = await Promise.all(sides.map(({ oid }) => runGit(["cat-file", "blob", oid], path)));
  const originals = blobs.map(({ stdout }) => stdout);
  if (originals.some((text) => text.includes("\0"))) return false;
  // Such as the "=======" under a heading.
  const ownLines = new Set(originals.flatMap(markerLinesOf));
  return markerLinesOf(await readFile(file, "utf8")).every((line) => ownLines.has(line));
}

function markerLinesOf(text: string): string[] {
  return text.match(/^(?:={7}|(?:<{7}|>{7}|\|{7})(?: .*)?)$/gm) ?? [];
}
