import { gitReadBlobs } from "#host/git/blobs.ts";
import { gitCompare } from "#host/git/revert-commit.ts";
import { keepBytes } from "./contents.ts";
import type { EntryChange } from "./entries.ts";

/** What differs between two commits, in the form of a record. */
export async function changesBetween(
  path: string,
  from: string,
  to: string,
): Promise<EntryChange[]> {
  const differences = await gitCompare({ path, from, to });
  const blobs = [...differences.values()].flatMap(({ before, after }) =>
    [before, after].flatMap((entry) => entry?.blob ?? []),
  );
  const contents = await gitReadBlobs({ path, blobs: [...new Set(blobs)], maxBytes: Infinity });
  const ids = new Map<string, string>();
  for (const [blob, bytes] of contents) if (bytes) ids.set(blob, await keepBytes(bytes));
  const stateOf = (entry: { mode: string; blob: string } | undefined) =>
    entry ? { mode: Number.parseInt(entry.mode, 8), id: ids.get(entry.blob) ?? "" } : null;
  return Array.from(differences, ([file, { before, after }]) => ({
    path: file,
    before: stateOf(before),
    after: stateOf(after),
  }));
}
