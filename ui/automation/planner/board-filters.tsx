/*
 * Renders the controls that narrow the board: search, priority, deadline and project. It keeps no
 * choice of its own; each control shows a value from the props and reports the new one. Search,
 * priority and deadline belong to one filter that is applied to loaded cards, while the project
 * has its own callback, because the page puts it in the address and loads another list for it.
 */
import { SearchField } from "#ui/kit/search-field.tsx";
import { Select } from "#ui/kit/select.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { noProject } from "../use-projects.ts";
import type { BoardFilter } from "./board.ts";
import { priorityOptions } from "./priority-options.ts";
import { useBoardProjectOptions } from "./use-board-projects.ts";

interface BoardFiltersProps {
  filter: BoardFilter;
  /**
   * Gets a whole new filter: the changed field together with copies of the others.
   */
  onFilterChange: (filter: BoardFilter) => void;
  /**
   * Undefined means the tasks of all projects.
   */
  appId: number | undefined;
  onAppIdChange: (appId: number | undefined) => void;
}

export function BoardFilters({ filter, onFilterChange, appId, onAppIdChange }: BoardFiltersProps) {
  const { t } = useTranslator("home");
  const projects = useBoardProjectOptions();
  // The project select uses `noProject` where the props use undefined. `??` translates on the way
  // in and `||` on the way out, which relies on `noProject` being falsy and on no real project
  // having a falsy id.
  return (
    <>
      <SearchField
        placeholder={t("automation.planner.searchTasks")}
        aria-label={t("automation.planner.searchPlannerTasks")}
        className="w-sm"
        value={filter.search}
        onValueChange={(search) => onFilterChange({ ...filter, search })}
      />
      <Select<BoardFilter["priority"]>
        aria-label={t("automation.planner.filterByPriority")}
        className="w-auto"
        value={filter.priority}
        onValueChange={(priority) => onFilterChange({ ...filter, priority })}
        options={[
          { value: "all", label: t("automation.planner.allPriority") },
          ...priorityOptions(t),
        ]}
      />
      <Select<BoardFilter["deadline"]>
        aria-label={t("automation.planner.filterByDeadline")}
        className="w-auto"
        value={filter.deadline}
        onValueChange={(deadline) => onFilterChange({ ...filter, deadline })}
        options={[
          { value: "all", label: t("automation.planner.anyDeadline") },
          { value: "open", label: t("automation.planner.hasDeadline") },
          { value: "overdue", label: t("automation.planner.overdue") },
        ]}
      />
      <Select
        aria-label={t("automation.planner.project")}
        placeholder={t("automation.planner.unknownProject")}
        className="w-auto max-w-sm"
        value={appId ?? noProject}
        onValueChange={(next) => onAppIdChange(next || undefined)}
        options={[{ value: noProject, label: t("automation.planner.allTasks") }, ...projects]}
      />
    </>
  );
}
