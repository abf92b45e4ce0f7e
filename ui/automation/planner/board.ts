import {
  type PlannerTask,
  type PlannerTaskPriority,
  type PlannerTaskStatus,
  plannerTaskStatusSchema,
} from "#bridge/contracts/planner.ts";

export interface PlannerColumn {
  value: PlannerTaskStatus;
  label: string;
  description: string;
}

const columnTexts: Record<PlannerTaskStatus, Omit<PlannerColumn, "value">> = {
  backlog: { label: "Backlog", description: "Ideas waiting for a decision" },
  todo: { label: "To do", description: "Ready to be picked up" },
  in_progress: { label: "In progress", description: "Work happening now" },
  done: { label: "Done", description: "Completed work" },
};

export const plannerColumns: PlannerColumn[] = plannerTaskStatusSchema.options.map((value) => ({
  value,
  ...columnTexts[value],
}));

export const priorityOptions: { value: PlannerTaskPriority; label: string }[] = [
  { value: "low", label: "Low" },
  { value: "medium", label: "Medium" },
  { value: "high", label: "High" },
];

/** The type under which a dragged card carries its id. */
export const cardDragType = "text/planner-task";

export interface BoardFilter {
  search: string;
  priority: PlannerTaskPriority | "all";
  deadline: "all" | "open" | "overdue";
}

export const noFilter: BoardFilter = { search: "", priority: "all", deadline: "all" };

export function isOverdue({ dueAt, status }: PlannerTask, now: number): boolean {
  return dueAt !== null && dueAt.getTime() < now && status !== "done";
}

export function filterCards(cards: PlannerTask[], filter: BoardFilter, now: number): PlannerTask[] {
  const search = filter.search.trim().toLowerCase();
  const hasWantedDeadline = {
    all: () => true,
    open: (card: PlannerTask) => card.dueAt !== null && card.status !== "done",
    overdue: (card: PlannerTask) => isOverdue(card, now),
  }[filter.deadline];
  return cards.filter(
    (card) =>
      (!search || `${card.title} ${card.description}`.toLowerCase().includes(search)) &&
      (filter.priority === "all" || card.priority === filter.priority) &&
      hasWantedDeadline(card),
  );
}

/** Past the last card: positions have gaps, so the number of cards may fall among them. */
export function endOfColumn(cards: PlannerTask[], status: PlannerTaskStatus): number {
  return cards.reduce(
    (end, card) => (card.status === status ? Math.max(end, card.position + 1) : end),
    0,
  );
}

const shortDateTime = new Intl.DateTimeFormat([], {
  month: "short",
  day: "numeric",
  hour: "numeric",
  minute: "2-digit",
});

export const formatShortDateTime = (date: Date): string => shortDateTime.format(date);
