/*
 * Turns the raw version list into numbered entries, and narrows those by search text and
 * favorites. Numbering has to come first, on the full list, because the numbers follow from
 * positions and the filter searches them.
 */
import { anyCase } from "#bridge/shared/any-case.ts";
import type { VersionRecord } from "#bridge/contracts/version.ts";
import { restoreMessagePrefix } from "#bridge/shared/git-ref.ts";

export interface VersionEntry extends VersionRecord {
  /** The oldest version is 1. */
  number: number;
}

/** Numbers a list that is newest first; a restore names the version that it went back to. */
export function numberVersions(versions: readonly VersionRecord[]): VersionEntry[] {
  // Of 3 versions, index 0 gets 3 - 0 = 3 and index 2 gets 3 - 2 = 1.
  const numbers = new Map(versions.map(({ oid }, index) => [oid, versions.length - index]));
  return versions.map((version, index) => {
    // In a restore message the first hash of 40 to 64 hex digits becomes the version's number. A
    // hash that is not in the list stays as it is.
    let message = version.message.trim();
    if (message.includes(restoreMessagePrefix))
      message = message.replace(/[0-9a-f]{40,64}/, (oid) => String(numbers.get(oid) ?? oid));
    return { ...version, message, number: versions.length - index };
  });
}

export function filterVersions(
  entries: readonly VersionEntry[],
  { query, favoritesOnly }: { query: string; favoritesOnly: boolean },
): VersionEntry[] {
  const wanted = anyCase(query);
  // A part of a text is enough, so "1" finds version 1 and also version 10, or a message that
  // names version 1.
  return entries.filter(
    ({ oid, message, note, number, isFavorite }) =>
      (isFavorite || !favoritesOnly) &&
      [oid, message, note ?? "", String(number)].some((text) => anyCase(text).includes(wanted)),
  );
}
