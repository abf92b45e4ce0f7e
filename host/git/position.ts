import { existsSync } from "node:fs";
import { isDeepStrictEqual } from "node:util";
import { readProjectText } from "#host/base/project-folder.ts";
import { gitFolderOf } from "./git-folder.ts";
import { readHead } from "./head.ts";
import { isMergeOrRebaseInProgress } from "./merges.ts";
import { gitCurrentBranch, gitResolveRef } from "./refs.ts";
import { gitCompare } from "./revert-commit.ts";
import { readGit, runGit } from "./run.ts";

const failure = "Failed to list commits";

/** What git has last given to the files of a project. */
export interface Position {
  branch: string | null;
  commit: string;
  isUnfinished: boolean;
  /** That of the commit, or what a merge or rebase has left where it stopped, markers included. */
  tree: string;
  /** How long git's log of its own steps was. */
  logLength?: number;
}

/** Null in a project that git doesn't know. */
export async function readPosition(path: string): Promise<Position | null> {
  if (!existsSync(gitFolderOf(path))) return null;
  const head = (await readHead(path)) ?? {
    branch: await gitCurrentBranch({ path }),
    commit: await gitResolveRef({ path }),
  };
  const isUnfinished = isMergeOrRebaseInProgress({ path });
  const stopped = isUnfinished && (await readProjectText(gitFolderOf(path), "AUTO_MERGE"));
  const logLength = (await readLog(path)).length;
  return { ...head, isUnfinished, tree: (stopped || head.commit).trim(), logLength };
}

const readLog = async (path: string) =>
  (await readProjectText(gitFolderOf(path), "logs/HEAD").catch(() => null)) ?? "";

/** What git notes of commits that are made here, and not only come to. */
const makes =
  /^(commit|cherry-pick|revert|am)\b|\((pick|reword|squash|fixup|edit|continue|merge)\):|: Merge made by /;
/** Of these, all that is new in the files belongs to whoever has run git. */
const makesOwn = /^(commit(?! \(merge\))|cherry-pick|revert)\b/;

/**
 * The files that differ because a program has moved the project to other commits, as by a pull or a
 * checkout. Commits that it has made itself don't count: they hold its own edits.
 */
export async function gitListMoved({
  path,
  from,
}: {
  path: string;
  from: Position;
}): ReturnType<typeof gitCompare> {
  const to = await readPosition(path);
  if (!to || to.tree === from.tree) return new Map();
  const steps = await listSteps(path, from);
  const isSameBranch = to.branch === from.branch && !to.isUnfinished && !from.isUnfinished;
  if (isSameBranch) {
    const made = new Set(steps.flatMap((step) => (makes.test(step.action) ? step.to : [])));
    const args = ["rev-list", `--max-count=${made.size + 1}`, to.commit, `^${from.commit}`, "--"];
    const added = (await readGit(args, path, failure)).split("\n").filter(Boolean);
    if (added.every((commit) => made.has(commit))) return new Map();
  }
  const moved = await gitCompare({ path, from: from.tree, to: to.tree });
  for (const step of steps.filter(({ action }) => makesOwn.test(action)))
    for (const [file, own] of await gitCompare({ path, from: step.from, to: step.to }))
      if (isDeepStrictEqual(moved.get(file), own)) moved.delete(file);
  if (!isSameBranch) return moved;
  // What only the branch itself had, a reset has taken from it: no commit of others has changed that.
  const { stdout } = await runGit(["merge-base", from.commit, to.commit], path);
  const base = stdout.trim() || from.commit;
  const brought = await gitCompare({ path, from: base, to: to.commit });
  return new Map([...moved].filter(([file]) => brought.has(file)));
}

/**
 * The files that git has replaced since then, also those that are as before again. A commit finds them
 * as they are, and so does that of an undo.
 */
export async function gitListReplaced({
  path,
  from,
}: {
  path: string;
  from: Position;
}): Promise<string[]> {
  const replaced = new Set<string>();
  for (const { from: before, to, action } of await listSteps(path, from))
    if (!makesOwn.test(action) && action !== "undo")
      for (const file of (await gitCompare({ path, from: before, to })).keys()) replaced.add(file);
  return [...replaced];
}

/**
 * How the project came from commit to commit. Their dates don't tell: they are from the clocks of those who
 * made them, and several steps may have the same second.
 */
async function listSteps(path: string, { logLength = Infinity }: Position) {
  const lines = (await readLog(path)).slice(logLength).matchAll(/^(\w+) (\w+) .*?\t(.*)$/gm);
  return Array.from(lines, ([, from = "", to = "", action = ""]) => ({ from, to, action }));
}
