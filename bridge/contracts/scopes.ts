import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";

/** For requests after which an app has other versions, or shows them differently. */
export const versionsOf = ({ appId }: { appId: number }): QueryInvalidationScope[] => [
  { family: "versions", appId },
];
