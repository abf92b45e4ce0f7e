/*
 * Compares two commits and checks out the differing files of each side into a temporary folder.
 * `keepContent` stores their contents from there, and the two sides are then joined by path into
 * changes.
 */
import { lstat } from "node:fs/promises";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { withTemporaryFolder } from "#host/base/temporary-folder.ts";
import { gitCompare } from "#host/git/revert-commit.ts";
import { checkOutInto } from "#host/git/temporary-index.ts";
import { type EntryChange, type EntryStates, keepContent, locate } from "./entries.ts";

/** What differs between two commits, in the form of a record: as the files are on the disk. */
export async function changesBetween(
  path: string,
  from: string,
  to: string,
): Promise<EntryChange[]> {
  const differences = await gitCompare({ path, from, to });
  // Git could not find a name again that is not valid UTF-8.
  for (const file of differences.keys()) if (file.includes("\uFFFD")) differences.delete(file);
  const keepSide = (commit: string, side: "before" | "after") =>
    withTemporaryFolder("git-files", async (folder): Promise<EntryStates> => {
      // The mode is octal text: "100644" becomes 0o100644, whose type bits `isFile` and `isFolder`
      // can test.
      const entries = [...differences].flatMap(([file, { [side]: entry }]) =>
        entry ? { file, mode: Number.parseInt(entry.mode, 8) } : [],
      );
      await checkOutInto(folder, { path, commit, files: entries.map(({ file }) => file) });
      // `lstat` does not follow a link, so the content kept for one is the path it leads to.
      const states = await mapConcurrently(entries, 32, async ({ file, mode }) => {
        const place = locate(folder, file);
        return [file, { mode, id: await keepContent(place, await lstat(place)) }] as const;
      });
      return new Map(states);
    });
  const before = await keepSide(from, "before");
  const after = await keepSide(to, "after");
  // An added file has no entry in `before`, a deleted one none in `after`: that side becomes null.
  return Array.from(differences.keys(), (file) => ({
    path: file,
    before: before.get(file) ?? null,
    after: after.get(file) ?? null,
  }));
}
