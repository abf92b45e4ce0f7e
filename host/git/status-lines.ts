import type { UncommittedFile } from "#bridge/contracts/git.ts";

export type StatusEntry = Omit<UncommittedFile, "additions" | "deletions">;

/** False for what the system keeps in an app for itself. */
export const isUserVisiblePath = (path: string): boolean => !path.startsWith(".velkrinStudio/");

/** Reads one line of `git status --porcelain`. */
export function parseStatusEntry(line: string): StatusEntry | null {
  if (line.trim() === "") return null;
  const status = statusOf(line.slice(0, 2));
  const [path = "", newPath] = parseStatusPaths(line);
  return newPath === undefined ? { path, status } : { path: newPath, status, oldPath: path };
}

function statusOf(code: string): StatusEntry["status"] {
  if (code.includes("R")) return "renamed";
  if (code.includes("D")) return "deleted";
  return code === "??" || code.includes("A") ? "added" : "modified";
}

/** Every path that a line names: one, or the old and the new one of a rename. */
export function parseStatusPaths(line: string): string[] {
  const text = line.slice(3).trim();
  // Git quotes names that hold blanks: an arrow outside of quotes is always its own.
  const sides = /^("(?:[^"\\]|\\.)*"|[^"].*?) -> (.*)$/s.exec(text)?.slice(1) ?? [text];
  return sides.map(unquoteGitPath);
}

const escapedBytes: Record<string, number> = { a: 7, b: 8, t: 9, n: 10, v: 11, f: 12, r: 13 };

/** Decodes a path that git has put in quotes because of the characters in it. */
export function unquoteGitPath(path: string): string {
  if (path.length < 2 || !path.startsWith('"') || !path.endsWith('"')) return path;
  const pieces = path.slice(1, -1).matchAll(/\\([0-7]{1,3})|\\(.?)|[^\\]+/gsu);
  return Buffer.concat(
    Array.from(pieces, ([piece, octal, escaped]) => {
      if (octal !== undefined) return Buffer.of(Number.parseInt(octal, 8));
      if (escaped === undefined) return Buffer.from(piece);
      const byte = escapedBytes[escaped];
      return byte === undefined ? Buffer.from(escaped) : Buffer.of(byte);
    }),
  ).toString();
}
