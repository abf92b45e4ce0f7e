import { SearchField } from "#ui/kit/search-field.tsx";
import { Select } from "#ui/kit/select.tsx";
import { noProject } from "../use-projects.ts";
import { type BoardFilter, priorityOptions } from "./board.ts";
import { useBoardProjectOptions } from "./use-board-projects.ts";

interface BoardFiltersProps {
  filter: BoardFilter;
  onFilterChange: (filter: BoardFilter) => void;
  appId: number | undefined;
  onAppIdChange: (appId: number | undefined) => void;
}

export function BoardFilters({ filter, onFilterChange, appId, onAppIdChange }: BoardFiltersProps) {
  const projects = useBoardProjectOptions();
  return (
    <>
      <SearchField
        placeholder="Search tasks…"
        aria-label="Search planner tasks"
        className="w-sm"
        value={filter.search}
        onValueChange={(search) => onFilterChange({ ...filter, search })}
      />
      <Select<BoardFilter["priority"]>
        aria-label="Filter by priority"
        className="w-auto"
        value={filter.priority}
        onValueChange={(priority) => onFilterChange({ ...filter, priority })}
        options={[{ value: "all", label: "All priority" }, ...priorityOptions]}
      />
      <Select<BoardFilter["deadline"]>
        aria-label="Filter by deadline"
        className="w-auto"
        value={filter.deadline}
        onValueChange={(deadline) => onFilterChange({ ...filter, deadline })}
        options={[
          { value: "all", label: "Any deadline" },
          { value: "open", label: "Has deadline" },
          { value: "overdue", label: "Overdue" },
        ]}
      />
      <Select
        aria-label="Project"
        placeholder="Unknown project"
        className="w-auto max-w-sm"
        value={appId ?? noProject}
        onValueChange={(next) => onAppIdChange(next || undefined)}
        options={[{ value: noProject, label: "All tasks" }, ...projects]}
      />
    </>
  );
}
