// What answers have done to planner cards, tasks and coworkers. It is kept with the answer, so that an undo
// takes it back.
import { and, eq, getTableColumns } from "drizzle-orm";
import { isDeepStrictEqual } from "node:util";
import type { LocalAgentToolOptions } from "#host/agent/tool-set/options.ts";
import { createLogger } from "#host/base/logging.ts";
import {
  db,
  messages,
  type PlannerTaskRow,
  plannerTasks,
  type TaskRow,
  tasks,
  type WorkItemChange,
} from "#host/core/database/index.ts";
import { createCard, deleteCard, findCard, updateCard } from "./planner/cards.ts";
import { createTask, deleteTask, findTask, updateTask } from "./tasks/records.ts";
import { isAtWork } from "./tasks/run-task.ts";

const log = createLogger("automation");

type Row = Record<string, unknown>;

const kinds = {
  card: {
    columns: getTableColumns(plannerTasks),
    find: findCard,
    create: (row: Row) => createCard(row as PlannerTaskRow),
    update: updateCard,
    remove: deleteCard,
  },
  task: {
    columns: getTableColumns(tasks),
    find: findTask,
    create: (row: Row) => createTask(row as TaskRow),
    update: updateTask,
    remove: deleteTask,
  },
};

/** Columns that change while what is to be done stays the same. */
const bookkeeping = new Set([
  "allowedSites",
  "position",
  "updatedAt",
  "lastRunAt",
  "lastChatId",
  "lastStatus",
  "lastResultSummary",
]);

const cutRun = {
  lastStatus: "failed",
  lastResultSummary: "An undo ended this run.",
  lastRunAt: null,
} satisfies Partial<TaskRow>;

/** As the database keeps it with the answer. */
const toStored = (row: object): Row => JSON.parse(JSON.stringify(row)) as Row;

export function noteChange(
  { chatId, requestId }: Pick<LocalAgentToolOptions, "chatId" | "requestId">,
  kind: WorkItemChange["kind"],
  before: { id: number } | null,
  after: { id: number },
): void {
  const isAnswer = and(eq(messages.chatId, chatId), eq(messages.requestId, requestId));
  const former = db.select({ all: messages.workItems }).from(messages).where(isAnswer).get()?.all;
  const change = { kind, id: after.id, before: before && toStored(before), after: toStored(after) };
  const workItems = [...(former ?? []), change];
  db.update(messages).set({ workItems }).where(isAnswer).run();
}

/**
 * Takes back what an answer has done, or does it again. What somebody has changed since stays. Returns the
 * changes as the opposite needs them, and what the user should know.
 */
export function followWorkItems(
  type: "CARRIED_OUT" | "UNDONE",
  changes: readonly WorkItemChange[],
): { left: WorkItemChange[]; notes: string[] } {
  const notes = new Set<string>();
  const follow = (change: WorkItemChange): WorkItemChange => {
    try {
      return type === "UNDONE" ? takeBack(change, notes) : carryOutAgain(change);
    } catch (error) {
      log.warn(`Could not follow an answer's ${change.kind} ${change.id}:`, error);
      return change;
    }
  };
  const inOrder = type === "UNDONE" ? changes.toReversed() : changes;
  const followed = inOrder.map(follow);
  return { left: type === "UNDONE" ? followed.toReversed() : followed, notes: [...notes] };
}

/** Returns what a redo has to do again. What the user has taken back himself, such as a task, stays away then, too. */
function takeBack(change: WorkItemChange, notes: Set<string>): WorkItemChange {
  const { kind, id, before, after } = change;
  const present = kinds[kind].find(id);
  if (!present) return { ...change, before: {}, after: {} };
  if (before) {
    const fields = replaceFields(change, after, before);
    const isTaken = ([field]: [string, unknown]) => fields.includes(field);
    const pick = (row: Row): Row => Object.fromEntries(Object.entries(row).filter(isTaken));
    return { ...change, before: pick(before), after: pick(after) };
  }
  const row = toStored(present);
  if (Object.keys(row).some((field) => !bookkeeping.has(field) && !isSame(field, row, after))) {
    notes.add(`"${present.title}" stays, because it was changed since.`);
    return change;
  }
  // The removal ends a run in the middle. Back by a redo, the task has to go on with it.
  const isCut = "lastChatId" in present && isAtWork(present);
  kinds[kind].remove(id);
  if (row.lastChatId) notes.add(`The chat in which "${present.title}" has worked stays.`);
  return { ...change, after: isCut ? { ...row, ...cutRun } : row };
}

function carryOutAgain(change: WorkItemChange): WorkItemChange {
  const { kind, id, before, after } = change;
  if (before) replaceFields(change, before, after);
  else if (!kinds[kind].find(id)) kinds[kind].create(revive(kind, after));
  return change;
}

/** Gives a row these fields, where it still has the former ones. Returns their names. */
function replaceFields({ kind, id }: WorkItemChange, from: Row, to: Row): string[] {
  const present = kinds[kind].find(id);
  if (!present) return [];
  const row = toStored(present);
  const changed = Object.keys(to).filter(
    (field) => !isSame(field, from, to) && isSame(field, row, from) && field !== "updatedAt",
  );
  const fields = Object.fromEntries(changed.map((field) => [field, to[field]]));
  if (changed.length > 0) kinds[kind].update(id, revive(kind, fields));
  return changed;
}

const isSame = (field: string, a: Row, b: Row) => isDeepStrictEqual(a[field], b[field]);

/** JSON keeps times as texts. */
function revive(kind: WorkItemChange["kind"], row: Row): Row {
  const columns: Record<string, { dataType: string } | undefined> = kinds[kind].columns;
  const entries = Object.entries(row).map(([field, value]) => [
    field,
    typeof value === "string" && columns[field]?.dataType === "date" ? new Date(value) : value,
  ]);
  return Object.fromEntries(entries) as Row;
}
