/*
 * Supplies the project choices for the planner board and the name to show for a stored project id.
 */
import { useApps } from "#ui/base/data/use-apps.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { projectOption, useProjects } from "../use-projects.ts";

/** The default chat project has no board of its own. */
export function useBoardProjectOptions() {
  return useProjects()
    .filter((project) => !project.isDefaultChatProject)
    .map(projectOption);
}

export function useProjectLabel(appId: number | null): string {
  const { t } = useTranslator("home");
  const app = useApps().apps.find(({ id }) => id === appId);
  // Null means that no project is set; an id that isn't in the list, or that belongs to the
  // default chat project, reads as unknown instead.
  if (appId === null) return t("automation.planner.noProject");
  return app && !app.isDefaultChatProject ? app.name : t("automation.planner.unknownProject");
}
