import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";

/** For requests after which an app has other versions, or shows them differently. */
export const versionsOf = ({ appId }: { appId: number }): QueryInvalidationScope[] => [
  { family: "versions", appId },
];

/** For requests that write to files which the app has already. */
export const editedFilesOf = ({ appId }: { appId: number }): QueryInvalidationScope[] => [
  ...versionsOf({ appId }),
  { family: "uncommitted-files", appId },
];

/** For requests after which an app may also have other files. */
export const workingTreeOf = ({ appId }: { appId: number }): QueryInvalidationScope[] => [
  ...editedFilesOf({ appId }),
  { family: "app", appId },
];

/** For requests that may find a missing folder again: that of one app, or those of all. */
export const foundFoldersOf = (app: { appId?: number }): QueryInvalidationScope[] =>
  (["versions", "branches", "problems", "uncommitted-files"] as const).map((family) => ({
    family,
    ...app,
  }));

/** What lists every project with its name and folder, or with something that lies in its folder. */
export const projectLists: QueryInvalidationScope[] = [
  { family: "apps" },
  { family: "media" },
  { family: "missions" },
];

/** Families that are fetched again as a whole. */
type WholeFamily = {
  [F in QueryInvalidationScope["family"]]: { family: F } extends Extract<
    QueryInvalidationScope,
    { family: F }
  >
    ? F
    : never;
}[QueryInvalidationScope["family"]];

/**
 * For the contract of a change: every window fetches these again, and the calling one does so by
 * itself.
 */
export function refreshes(...families: WholeFamily[]) {
  const scopes = (): QueryInvalidationScope[] => families.map((family) => ({ family }));
  return { invalidates: scopes, originHandles: scopes };
}
