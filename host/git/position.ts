import { readProjectText } from "#host/base/project-folder.ts";
import { gitFolderOf } from "./git-folder.ts";
import { readHead } from "./head.ts";
import { isMergeOrRebaseInProgress } from "./merges.ts";
import { gitCompare } from "./revert-commit.ts";
import { readGit } from "./run.ts";

/** What git has last given to the files of a project. */
export interface Position {
  branch: string | null;
  commit: string;
  isUnfinished: boolean;
  /** That of the commit, or what a merge or rebase has left where it stopped, markers included. */
  tree: string;
}

/** Null in a project that git doesn't know. */
export async function readPosition(path: string): Promise<Position | null> {
  const head = await readHead(path);
  if (!head) return null;
  const isUnfinished = isMergeOrRebaseInProgress({ path });
  const stopped = isUnfinished && (await readProjectText(gitFolderOf(path), "AUTO_MERGE"));
  return { ...head, isUnfinished, tree: (stopped || head.commit).trim() };
}

/**
 * The files that differ because a program has moved the project to other commits, as by a pull or a
 * checkout. Commits that it has made itself don't count: they hold its own edits.
 */
export async function gitListMoved({
  path,
  from,
  since,
}: {
  path: string;
  from: Position;
  /** When the program began. */
  since: number;
}): ReturnType<typeof gitCompare> {
  const to = await readPosition(path);
  if (!to || to.tree === from.tree) return new Map();
  if (to.branch === from.branch && !to.isUnfinished && !from.isUnfinished) {
    // Git knows only whole seconds.
    const earlier = `--min-age=${Math.floor(since / 1000) - 1}`;
    const args = ["rev-list", "-n", "1", earlier, to.commit, `^${from.commit}`, "--"];
    if ((await readGit(args, path, "Failed to list commits")).trim() === "") return new Map();
  }
  return gitCompare({ path, from: from.tree, to: to.tree });
}
