import { deepEqual } from "#bridge/shared/state/transition.ts";

/** What a form is to save: the agent or another window may have changed the other fields meanwhile. */
export function changedFields<Fields extends object>(
  opened: Record<keyof Fields, unknown>,
  fields: Fields,
): Partial<Fields> {
  const entries = Object.entries(fields) as [keyof Fields, unknown][];
  return Object.fromEntries(
    entries.filter(([name, value]) => !deepEqual(value, opened[name])),
  ) as Partial<Fields>;
}
