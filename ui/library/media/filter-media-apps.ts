import { anyCase } from "#bridge/shared/any-case.ts";
import type { AppMedia } from "#bridge/contracts/media.ts";

/** The apps whose name, or the name of one of whose files, holds the search text. */
export function filterMediaApps(apps: readonly AppMedia[], search: string): AppMedia[] {
  const wanted = anyCase(search.trim());
  const matches = (name: string) => anyCase(name).includes(wanted);
  return apps.filter(
    ({ appName, files }) => matches(appName) || files.some(({ fileName }) => matches(fileName)),
  );
}
