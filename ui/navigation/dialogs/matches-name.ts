import { anyCase } from "#bridge/shared/any-case.ts";

/** A filter for what one searches by name. */
export function matchesName(search: string): (item: { name: string }) => boolean {
  const wanted = anyCase(search.trim());
  return ({ name }) => anyCase(name).includes(wanted);
}
