import { z } from "zod";
import { lacksProject } from "#bridge/contracts/task.ts";
import { validationError } from "#bridge/shared/errors.ts";
import {
  createTask,
  deleteTask,
  findTask,
  listNewestTasks,
  updateTaskIfExists,
} from "#host/automation/tasks/records.ts";
import { isAtWork, runTaskNow } from "#host/automation/tasks/run-task.ts";
import type { TaskRow } from "#host/core/database/index.ts";
import { optional, optionalText, rowNumber } from "./ids.ts";

const taskSchema = z.object({
  title: optionalText,
  prompt: optionalText,
  description: optionalText,
  scheduleMinutes: z.number().nullish(),
  enabled: optional(z.coerce.boolean()),
  workspaceId: z.coerce.string().nullish(),
});

export function listScheduledTasks() {
  return { tasks: listNewestTasks(100).map(toMobileTask) };
}

export function createScheduledTask(payload: object) {
  const { title, prompt, description, scheduleMinutes, ...fields } = taskSchema.parse(payload);
  return toMobileTask(
    createTask({
      title: title || "Scheduled Agent Task",
      prompt: prompt || description || title || "Execute scheduled tasks",
      scheduleMinutes: scheduleMinutes ?? 60,
      enabled: fields.enabled ?? true,
      projectId: readProject(fields.workspaceId),
    }),
  );
}

export function updateScheduledTask(payload: Record<string, unknown>) {
  const taskId = readTaskId(payload);
  const { prompt, description, workspaceId, ...fields } = taskSchema.parse(payload);
  const changes = {
    ...fields,
    prompt: prompt ?? description,
    ...(workspaceId !== undefined && { projectId: readProject(workspaceId) }),
  };
  const former = findTask(taskId);
  // The reply tells the phone that it is still paused.
  if (former && lacksProject(former) && !changes.projectId) changes.enabled = false;
  const task = updateTaskIfExists(taskId, changes);
  if (!task) throw validationError(`Task ${taskId} not found`);
  return toMobileTask(task);
}

export function deleteScheduledTask(payload: Record<string, unknown>) {
  const taskId = readTaskId(payload);
  deleteTask(taskId);
  return { taskId: `task_${taskId}`, id: `task_${taskId}`, success: true };
}

/** Returns once the turn is accepted; the agent works on. */
export async function runScheduledTask(payload: Record<string, unknown>) {
  const taskId = readTaskId(payload);
  const { chatId, appId } = await runTaskNow(taskId);
  return {
    taskId: `task_${taskId}`,
    chatId: `chat_${chatId}`,
    appId: `app_${appId}`,
    success: true,
  };
}

function readTaskId({ taskId, id }: Record<string, unknown>): number {
  const number = rowNumber(taskId ?? id, "task_");
  if (!number) throw validationError(`Invalid task ID: ${String(taskId ?? id)}`);
  return number;
}

function readProject(workspaceId: string | null | undefined): number | null {
  const digits = workspaceId?.match(/\d+/)?.[0];
  return digits === undefined ? null : Number(digits);
}

function toMobileTask(task: TaskRow) {
  const id = `task_${task.id}`;
  const workspaceId = task.projectId === null ? undefined : `app_${task.projectId}`;
  const lastRunAt = task.lastRunAt && inSeconds(task.lastRunAt);
  // Phones know no failed task and none at work, and must not take it for a done one.
  const completedAt = task.lastStatus === "failed" || isAtWork(task) ? null : lastRunAt;
  return {
    id,
    taskId: task.id,
    chatId: task.lastChatId === null ? (workspaceId ?? id) : `chat_${task.lastChatId}`,
    title: task.title,
    description: task.prompt,
    prompt: task.prompt,
    role: "autonomous-engineer",
    status: task.enabled && completedAt ? "completed" : "scheduled",
    enabled: task.enabled,
    scheduleMinutes: task.scheduleMinutes,
    workspaceId,
    createdAt: inSeconds(task.createdAt),
    completedAt,
    lastRunAt,
  };
}

const inSeconds = (time: Date) => Math.floor(time.getTime() / 1000);
