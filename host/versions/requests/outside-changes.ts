import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";

const lastSeen = new Map<string, string>();

/**
 * Other programs change files, commit and change branches, too, and none of them announces it. Windows
 * ask every few seconds for a part of it: when that differs from what was found before, the scopes are
 * out of date.
 */
export function noticeChange(name: string, state: string, scopes: QueryInvalidationScope[]): void {
  const former = lastSeen.get(name);
  lastSeen.set(name, state);
  if (former !== undefined && former !== state) publishInvalidations(scopes);
}
