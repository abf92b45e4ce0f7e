import type { UncommittedFile } from "#bridge/contracts/git.ts";

/** What `git status` says of a file. */
export interface StatusEntry {
  /** How it has changed in the index, and how on the disk since. */
  code: string;
  path: string;
  /** Where a renamed file was before. */
  oldPath?: string;
}

/** False for what the system keeps in an app for itself. */
export const isUserVisiblePath = (path: string): boolean => !path.startsWith(".velkrinStudio/");

/** Reads the records of `git status --porcelain -z`. */
export function parseStatus(records: string[]): StatusEntry[] {
  const entries: StatusEntry[] = [];
  const rest = records.values();
  for (const record of rest) {
    const [code, path] = [record.slice(0, 2), record.slice(3)];
    const oldPath = /[RC]/.test(code) ? rest.next().value : undefined;
    if (path) entries.push({ code, path, ...(oldPath && { oldPath }) });
  }
  return entries;
}

export function statusOf(code: string): UncommittedFile["status"] {
  if (code.includes("R")) return "renamed";
  if (code.includes("D")) return "deleted";
  return code === "??" || code.includes("A") ? "added" : "modified";
}
