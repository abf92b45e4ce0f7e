/*
 * Summarises the state of a Git working tree in a bounded size. The status output becomes entries,
 * their two-character codes decide which lists a path joins, and the lists are then cut to one
 * common budget of entries and bytes. If the output itself was cut off, the conflicts are asked
 * for separately.
 */
import { gitConflictedFiles } from "../merges.ts";
import { gitCurrentBranch, gitResolveRef } from "../refs.ts";
import { ignoreInsideSubmodules } from "../run.ts";
import { isUserVisiblePath, parseStatus, type StatusEntry } from "../status-entries.ts";
import { inspect, splitRecords } from "./inspect.ts";

const maxEntries = 500;
const maxBytes = 60 * 1024;
/** In the order in which they use up the shared budget. */
const listNames = ["conflicted", "staged", "unstaged", "untracked"] as const;
type PathLists = Record<(typeof listNames)[number], string[]>;

export interface GitStatusSummary extends PathLists {
  branch: string | null;
  /** Null before the first commit. */
  head: string | null;
  detached: boolean;
  truncated: boolean;
}

export async function readGitStatus({ path }: { path: string }): Promise<GitStatusSummary> {
  const args = ["status", ignoreInsideSubmodules, "--porcelain", "-z", "--untracked-files=all"];
  const run = await inspect(path, args, "Failed to inspect Git status", { allowTruncation: true });
  const branch = await gitCurrentBranch({ path });
  const head = await gitResolveRef({ path }).catch(() => null);
  const paths = sortPaths(parseStatus(splitRecords(run)));
  // A merge may change thousands of files, and its conflicts lie anywhere among them.
  if (run.truncated) paths.conflicted = await gitConflictedFiles({ path });
  const { lists, isCut } = fitIntoBudget(paths);
  return { branch, head, detached: branch === null, ...lists, truncated: isCut || run.truncated };
}

/**
 * A function, since both callers push into the arrays they get.
 */
const emptyLists = (): PathLists => ({ conflicted: [], staged: [], unstaged: [], untracked: [] });

function sortPaths(entries: StatusEntry[]): PathLists {
  const lists = emptyLists();
  for (const { code, path } of entries) {
    // Has to come first: neither character is a space, so the last branch would list a new file as
    // staged and unstaged.
    if (code === "??") lists.untracked.push(path);
    else if (/U|AA|DD/.test(code)) lists.conflicted.push(path);
    else {
      // "M " is staged only, " M" unstaged only, and "MM" goes into both lists and later uses up
      // two entries.
      if (code[0] !== " ") lists.staged.push(path);
      if (code[1] !== " ") lists.unstaged.push(path);
    }
  }
  return lists;
}

function fitIntoBudget(all: PathLists): { lists: PathLists; isCut: boolean } {
  const lists = emptyLists();
  let [entries, bytes, isCut] = [maxEntries, maxBytes, false];
  for (const name of listNames) {
    for (const path of all[name].filter(isUserVisiblePath).toSorted()) {
      // JSON quotes and escapes count too: a.txt costs 7 bytes as a string and 2 more, so 9.
      const cost = Buffer.byteLength(JSON.stringify(path)) + 2;
      if (entries === 0 || cost > bytes) {
        isCut = true;
        // Goes on, as a shorter path may still fit into the remaining bytes.
        continue;
      }
      lists[name].push(path);
      entries--;
      bytes -= cost;
    }
  }
  return { lists, isCut };
}
