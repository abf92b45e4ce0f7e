// Every writer of tasks goes through here, so that all windows learn of each change.
import { and, count, desc, eq, isNotNull, isNull, type SQL, sum } from "drizzle-orm";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { isOwnProvider } from "#bridge/shared/models/providers.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { findApp } from "#host/apps/app-records.ts";
import { isUnattended, waitForChatActorIdle } from "#host/chat/turns/dispatch.ts";
import {
  chats,
  db,
  type McpServerRow,
  messages,
  taskChats,
  type TaskRow,
  tasks,
} from "#host/core/database/index.ts";

export type NewTask = Omit<typeof tasks.$inferInsert, "id">;

const notFound = () => new VelkrinStudioError("Task not found", ErrorKind.NotFound);
const announce = () => publishInvalidations([{ family: "tasks" }]);

export function findTask(taskId: number): TaskRow | undefined {
  return db.select().from(tasks).where(eq(tasks.id, taskId)).get();
}

export function loadTask(taskId: number): TaskRow {
  const task = findTask(taskId);
  if (!task) throw notFound();
  return task;
}

/** The workers of missions are none of the user's tasks. */
const isUsers = isNull(tasks.missionSlug);

export const countTasks = (): number =>
  db.select({ total: count() }).from(tasks).where(isUsers).get()?.total ?? 0;

export function listNewestTasks(limit: number, offset = 0): TaskRow[] {
  return db
    .select()
    .from(tasks)
    .where(isUsers)
    .orderBy(desc(tasks.createdAt), desc(tasks.id))
    .limit(limit)
    .offset(offset)
    .all();
}

/**
 * Without a choice, a task keeps the model of the chat beside which it is made, or else the default one, if that is
 * one of the user's own. A later default could be in the cloud, and read there what he shows only to his own.
 */
export function createTask(fields: NewTask, fromChatId?: number): TaskRow {
  const { modelSelection = findOwnModel(fromChatId) } = fields;
  const row = withSoundSchedule({ ...fields, modelSelection });
  const task = db.insert(tasks).values(row).returning().get();
  announce();
  return task;
}

function findOwnModel(chatId: number | undefined): NewTask["modelSelection"] {
  const chat = chatId && db.select().from(chats).where(eq(chats.id, chatId)).get();
  const ofChat = chat ? chat.modelSelection : null;
  const model = ofChat ?? { effortLevel: "medium", ...readSettings().selectedModel };
  return isOwnProvider(model.provider) ? model : null;
}

/** What is undefined stays as it is. */
export function updateTask(taskId: number, changes: Partial<NewTask>): TaskRow {
  const task = updateTaskIfExists(taskId, changes);
  if (!task) throw notFound();
  return task;
}

export function updateTaskIfExists(taskId: number, changes: Partial<NewTask>): TaskRow | undefined {
  const task = db
    .update(tasks)
    .set({ ...withSoundSchedule(changes), updatedAt: new Date() })
    .where(eq(tasks.id, taskId))
    .returning()
    .get();
  announce();
  return task;
}

/** To be called right before each run. It throws for a task that was deleted meanwhile. */
export function noteTaskChat(taskId: number, chatId: number): void {
  loadTask(taskId);
  db.insert(taskChats).values({ taskId, chatId }).onConflictDoNothing().run();
}

/** The newest chat in which the task has run, also when that run was cut off or has failed. */
export const findTaskChat = (taskId: number): number | undefined =>
  db
    .select({ chatId: taskChats.chatId })
    .from(taskChats)
    .where(eq(taskChats.taskId, taskId))
    .orderBy(desc(taskChats.chatId))
    .get()?.chatId;

/** A run of the task ends, too: once the task is gone, no list leads to that run any more. */
export function deleteTask(taskId: number): void {
  const itsChats = db.select().from(taskChats).where(eq(taskChats.taskId, taskId)).all();
  db.delete(tasks).where(eq(tasks.id, taskId)).run();
  announce();
  for (const { chatId } of itsChats)
    if (isUnattended(chatId)) void waitForChatActorIdle(chatId, { cancelActive: true });
}

/**
 * To be called as an app is deleted. What a mission had to do in it goes too; any other task would
 * run on in the default project, so it waits until the user has decided.
 */
export function releaseTasksOf(appId: number): void {
  const ofApp = eq(tasks.projectId, appId);
  db.delete(tasks)
    .where(and(ofApp, isNotNull(tasks.missionSlug)))
    .run();
  pauseTasks(ofApp, `its project "${findApp(appId)?.name}" was deleted`);
}

/** Without it they could only say that they can't work. */
export function releaseTasksOfServer({ id, name }: Pick<McpServerRow, "id" | "name">): void {
  for (const task of db.select().from(tasks).all()) {
    if (!task.mcpServerIds?.includes(id)) continue;
    updateTask(task.id, { mcpServerIds: task.mcpServerIds.filter((other) => other !== id) });
    if (task.scheduleMinutes !== null)
      pauseTasks(eq(tasks.id, task.id), `its plugin "${name}" was deleted`);
  }
}

function pauseTasks(which: SQL, reason: string): void {
  db.update(tasks)
    .set({
      enabled: false,
      lastStatus: "needs_approval",
      lastResultSummary: `Paused, because ${reason}.`,
      updatedAt: new Date(),
    })
    .where(which)
    .run();
  announce();
}

export function sumChatTokens(chatId: number | null): number {
  if (chatId === null) return 0;
  const row = db
    .select({ total: sum(messages.maxTokensUsed) })
    .from(messages)
    .where(eq(messages.chatId, chatId))
    .get();
  return Number(row?.total ?? 0);
}

/** An interval of 0 or less would be due at every pass; it means "on demand". */
export function withSoundSchedule<Fields extends Partial<NewTask>>(fields: Fields): Fields {
  const minutes = fields.scheduleMinutes;
  const isSound = minutes == null || (Number.isSafeInteger(minutes) && minutes > 0);
  return isSound ? fields : { ...fields, scheduleMinutes: null };
}
