import { toGitPath } from "../arguments.ts";
import { ignoreInsideSubmodules } from "../run.ts";
import { isUserVisiblePath } from "../status-lines.ts";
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
  const format = ["--porcelain=v2", "--branch", "-z", "--untracked-files=all"];
  const args = ["status", ignoreInsideSubmodules, ...format];
  const run = await inspect(path, args, "Failed to inspect Git status", { allowTruncation: true });
  const records = splitRecords(run);
  const header = (name: string) =>
    records.find((record) => record.startsWith(`# branch.${name} `))?.split(" ")[2] ?? null;
  const [head, branch] = [header("oid"), header("head")];
  const detached = branch === "(detached)";
  const { lists, isCut } = fitIntoBudget(collectPaths(records));
  return {
    branch: detached ? null : branch,
    head: head === "(initial)" ? null : head,
    detached,
    ...lists,
    truncated: isCut || run.truncated,
  };
}

const emptyLists = (): PathLists => ({ conflicted: [], staged: [], unstaged: [], untracked: [] });

function collectPaths(records: string[]): PathLists {
  const lists = emptyLists();
  const remaining = records.values();
  for (const record of remaining) {
    const fields = record.split(" ");
    const [type, status = ".."] = fields;
    const pathFrom = (field: number) => toGitPath(fields.slice(field).join(" "));
    if (type === "?") lists.untracked.push(pathFrom(1));
    if (type === "u") lists.conflicted.push(pathFrom(10));
    if (type !== "1" && type !== "2") continue;
    const path = pathFrom(type === "1" ? 8 : 9);
    if (status[0] !== ".") lists.staged.push(path);
    if (status[1] !== ".") lists.unstaged.push(path);
    // A rename or copy is followed by the path that it came from.
    if (type === "2") remaining.next();
  }
  return lists;
}

function fitIntoBudget(all: PathLists): { lists: PathLists; isCut: boolean } {
  const lists = emptyLists();
  let [entries, bytes, isCut] = [maxEntries, maxBytes, false];
  for (const name of listNames) {
    for (const path of all[name].filter(isUserVisiblePath).toSorted()) {
      const cost = Buffer.byteLength(JSON.stringify(path)) + 2;
      if (entries === 0 || cost > bytes) {
        isCut = true;
        continue;
      }
      lists[name].push(path);
      entries--;
      bytes -= cost;
    }
  }
  return { lists, isCut };
}
