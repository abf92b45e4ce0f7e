import { lstatSync, readdirSync, type Stats } from "node:fs";
import { join } from "node:path";

/** With more of them, git itself is quicker. */
const maxEntries = 1_000;
/** A file that was written this shortly ago may change again without getting another time. */
const settledAfterMs = 1_000;
/** What tells of a commit, of staged files and of other rules. */
const stateFiles = ["HEAD", "config", "index", "info/exclude", "logs/HEAD", "packed-refs"];

/**
 * Has `read` ask git again only once something has changed in the folder. Windows ask for the same after
 * each key or every few seconds, and mostly nothing has changed.
 */
export function untilChanged<Answer>(read: (folder: string) => Promise<Answer>) {
  const last = new Map<string, { stamp: string; answer: Answer }>();
  return async (folder: string): Promise<Answer> => {
    const stamp = readRepositoryStamp(folder);
    const known = last.get(folder);
    if (stamp !== null && known?.stamp === stamp) return known.answer;
    last.delete(folder);
    const answer = await read(folder);
    if (stamp !== null) last.set(folder, { stamp, answer });
    return answer;
  };
}

/**
 * Stays the same as long as git would find the same changes in a folder. It costs far less than
 * starting git. Null where it cannot tell: in a large folder, one with a repository inside, or one
 * whose own repository is elsewhere.
 */
function readRepositoryStamp(folder: string): string | null {
  const parts: string[] = [];
  let newest = 0;
  const add = (name: string, { ino, size, mode, ctimeMs }: Stats) => {
    newest = Math.max(newest, ctimeMs);
    parts.push(`${name} ${ino} ${size} ${mode} ${ctimeMs}`);
  };
  const addFolder = (path: string): boolean =>
    readdirSync(path, { withFileTypes: true }).every((entry) => {
      if (entry.name === ".git") return path === folder && entry.isDirectory();
      const place = join(path, entry.name);
      add(place, lstatSync(place));
      if (parts.length > maxEntries) return false;
      return !entry.isDirectory() || entry.name === "node_modules" || addFolder(place);
    });
  try {
    for (const name of stateFiles) {
      const stats = lstatSync(join(folder, ".git", name), { throwIfNoEntry: false });
      if (stats) add(name, stats);
    }
    const isKnown = addFolder(folder) && Date.now() - newest > settledAfterMs;
    return isKnown ? parts.join("\n") : null;
  } catch {
    // A file has gone meanwhile, or a folder can't be read.
    return null;
  }
}
