import { useMemo } from "react";
import type { AppListItem } from "#bridge/contracts/app.ts";
import { useApps } from "#ui/base/data/use-apps.ts";

const byName = (a: AppListItem, b: AppListItem) =>
  a.name.localeCompare(b.name, undefined, { numeric: true });

/** Apps and chat projects, by name. */
export function useProjects(): AppListItem[] {
  const { apps } = useApps();
  return useMemo(() => apps.toSorted(byName), [apps]);
}

/** A select's value for "no project": null would mean that nothing is chosen, and ids begin at 1. */
export const noProject = 0;

export const projectOption = ({ id, name }: AppListItem) => ({ value: id, label: name });
