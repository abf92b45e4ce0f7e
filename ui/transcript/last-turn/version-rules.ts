import type { VersionRecord } from "#bridge/contracts/version.ts";

/** The first line of a commit message. */
export const versionRowTitle = (message: string): string =>
  message.split("\n", 1)[0] || "Untitled commit";

/**
 * The versions that a restore to `targetOid` reverts besides the given ones; null when the list,
 * which is newest first, does not hold the target.
 */
export function listInterveningVersions({
  versions,
  targetOid,
  ownCommitHashes,
}: {
  versions: readonly VersionRecord[];
  targetOid: string;
  ownCommitHashes: readonly string[];
}): VersionRecord[] | null {
  const target = versions.findIndex(({ oid }) => oid === targetOid);
  if (target < 0) return null;
  return versions.slice(0, target).filter(({ oid }) => !ownCommitHashes.includes(oid));
}
