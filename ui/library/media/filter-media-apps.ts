import type { AppMedia } from "#bridge/contracts/media.ts";

/** The apps whose name, or the name of one of whose files, holds the search text. */
export function filterMediaApps(apps: readonly AppMedia[], search: string): AppMedia[] {
  const wanted = search.trim().toLowerCase();
  const matches = (name: string) => name.toLowerCase().includes(wanted);
  return apps.filter(
    ({ appName, files }) => matches(appName) || files.some(({ fileName }) => matches(fileName)),
  );
}
