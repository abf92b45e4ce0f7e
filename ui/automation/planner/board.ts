/*
 * Holds the rules of the planner board that need no component: its columns, its filter, when a
 * card is late and where a column ends. The functions change nothing and take the current time as
 * an argument, so a caller can use one moment for a whole render. The filter and the badges share
 * one test for lateness and therefore agree.
 */
import { anyCase } from "#bridge/shared/any-case.ts";
import {
  type PlannerTask,
  type PlannerTaskPriority,
  type PlannerTaskStatus,
  plannerTaskStatusSchema,
} from "#bridge/contracts/planner.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase } from "#ui/base/translations/translator.ts";

export const priorityTexts: Record<PlannerTaskPriority, Phrase> = {
  low: phrase("home:automation.planner.low"),
  medium: phrase("home:automation.planner.medium"),
  high: phrase("home:automation.planner.high"),
};

export interface PlannerColumn {
  value: PlannerTaskStatus;
  label: Phrase;
  description: Phrase;
}

/**
 * Typed as a record over the statuses, so a new status does not compile until it has its texts
 * here.
 */
const columnTexts: Record<PlannerTaskStatus, Omit<PlannerColumn, "value">> = {
  backlog: {
    label: phrase("home:automation.planner.backlog"),
    description: phrase("home:automation.planner.ideasWaitingDecision"),
  },
  todo: {
    label: phrase("home:automation.planner.toDo"),
    description: phrase("home:automation.planner.readyPickedUp"),
  },
  in_progress: {
    label: phrase("home:automation.planner.inProgress"),
    description: phrase("home:automation.planner.workHappeningNow"),
  },
  done: {
    label: phrase("home:automation.planner.done"),
    description: phrase("home:automation.planner.completedWork"),
  },
};

/**
 * The columns stand in the order in which the schema lists the statuses.
 */
export const plannerColumns: PlannerColumn[] = plannerTaskStatusSchema.options.map((value) => ({
  value,
  ...columnTexts[value],
}));

/** The type under which a dragged card carries its id. */
export const cardDragType = "text/planner-task";

export interface BoardFilter {
  search: string;
  priority: PlannerTaskPriority | "all";
  deadline: "all" | "open" | "overdue";
}

export const noFilter: BoardFilter = { search: "", priority: "all", deadline: "all" };

/**
 * A deadline that equals `now` is not late yet, and a done card is never late, however old its
 * deadline.
 */
export function isOverdue({ dueAt, status }: PlannerTask, now: number): boolean {
  return dueAt !== null && dueAt.getTime() < now && status !== "done";
}

export function filterCards(cards: PlannerTask[], filter: BoardFilter, now: number): PlannerTask[] {
  // A search of nothing but spaces becomes empty and lets every card through.
  const search = anyCase(filter.search.trim());
  // The test is picked once per call rather than per card. "open" includes late cards: one that
  // was due yesterday and is not done passes both "open" and "overdue".
  const hasWantedDeadline = {
    all: () => true,
    open: (card: PlannerTask) => card.dueAt !== null && card.status !== "done",
    overdue: (card: PlannerTask) => isOverdue(card, now),
  }[filter.deadline];
  // A card must pass all three tests; those that do keep their order.
  return cards.filter(
    (card) =>
      (!search || anyCase(`${card.title} ${card.description}`).includes(search)) &&
      (filter.priority === "all" || card.priority === filter.priority) &&
      hasWantedDeadline(card),
  );
}

/** Past the last card: positions have gaps, so the number of cards may fall among them. */
export function endOfColumn(cards: PlannerTask[], status: PlannerTaskStatus): number {
  // Needs the unfiltered cards, or a hidden card may already hold the position that is returned.
  // Positions 0 and 7 give 8; a column without cards gives 0.
  return cards.reduce(
    (end, card) => (card.status === status ? Math.max(end, card.position + 1) : end),
    0,
  );
}

/** The year is shown where it is not this one, or a mistyped one would look right. */
export const deadlineParts = (dueAt: Date, now: number): Intl.DateTimeFormatOptions => ({
  ...(dueAt.getFullYear() !== new Date(now).getFullYear() && { year: "numeric" }),
  month: "short",
  day: "numeric",
  hour: "numeric",
  minute: "2-digit",
});
