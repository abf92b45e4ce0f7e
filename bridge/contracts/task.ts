import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";
import { resolvedModelSelectionSchema } from "#bridge/shared/settings-record.ts";

export const botTypeSchema = z.enum([
  "sentinel",
  "scout",
  "steward",
  "operator",
  "custom",
  "dot",
  "muse",
  "custodian",
]);
export type BotType = z.infer<typeof botTypeSchema>;

export const botRoleSchema = z.enum([
  "executor",
  "tester",
  "explorer",
  "debugger",
  "reviewer",
  "architect",
]);
export type BotRole = z.infer<typeof botRoleSchema>;

export const taskRunStatusSchema = z.enum([
  "idle",
  "running",
  "completed",
  "failed",
  "needs_approval",
]);

/** Work that an agent does unattended, on a schedule or on demand. */
const scheduledTaskSchema = z.object({
  id: z.number(),
  title: z.string(),
  prompt: z.string(),
  /** Null: it runs on demand only. */
  scheduleMinutes: z.number().nullable(),
  enabled: z.boolean(),
  /** Null: it runs in the default chat project. */
  projectId: z.number().nullable(),
  mcpServerIds: z.array(z.number()).nullable(),
  modelSelection: resolvedModelSelectionSchema.nullable(),
  botType: botTypeSchema,
  role: botRoleSchema,
  lastStatus: taskRunStatusSchema,
  lastResultSummary: z.string().nullable(),
  lastRunAt: z.date().nullable(),
  lastChatId: z.number().nullable(),
  missionSlug: z.string().nullable(),
  missionMilestoneId: z.string().nullable(),
  botName: z.string().nullable(),
  /** Null where it was not counted. */
  totalTokens: z.number().nullable(),
  createdAt: z.date(),
  updatedAt: z.date(),
});
export type ScheduledTask = z.infer<typeof scheduledTaskSchema>;

/**
 * Its project was deleted. It would go on in the default one, where nobody looks for what it does, so the user chooses
 * before.
 */
export const lacksProject = (
  task: Pick<ScheduledTask, "enabled" | "lastResultSummary" | "projectId">,
): boolean =>
  !task.enabled &&
  task.projectId === null &&
  // One of the default project waits, too, once a plugin of it was deleted.
  (task.lastResultSummary ?? "").startsWith("Paused, because its project ");

const taskPageSchema = z.object({
  items: z.array(scheduledTaskSchema),
  totalCount: z.number(),
  page: z.number(),
  pageSize: z.number(),
});

/** What a task's last run brought. */
const taskReportSchema = z.object({
  taskId: z.number(),
  title: z.string(),
  botType: botTypeSchema,
  status: taskRunStatusSchema,
  lastRunAt: z.date().nullable(),
  totalTokens: z.number(),
  lastChatId: z.number().nullable(),
  summary: z.string(),
  outputPreview: z.string(),
});
export type TaskReport = z.infer<typeof taskReportSchema>;

const taskId = z.number();
const title = z.string().min(1);
const prompt = z.string().min(1);
const options = {
  scheduleMinutes: z.int().positive().nullish(),
  projectId: z.number().nullish(),
  mcpServerIds: z.array(z.number()).nullish(),
  modelSelection: resolvedModelSelectionSchema.nullish(),
  botType: botTypeSchema.optional(),
  role: botRoleSchema.optional(),
};

const invalidates = (): QueryInvalidationScope[] => [{ family: "tasks" }];

export const taskContracts = {
  listTasks: defineContract({
    channel: "list-tasks",
    input: z.object({
      page: z.int().min(1).default(1),
      pageSize: z.int().min(1).max(100).default(10),
    }),
    output: taskPageSchema,
  }),
  getTaskTokenTotal: defineContract({
    channel: "get-task-token-total",
    input: taskId,
    output: z.number(),
  }),
  getTaskReport: defineContract({
    channel: "get-task-report",
    input: taskId,
    output: taskReportSchema.nullable(),
  }),
  createTask: defineContract({
    channel: "create-task",
    input: z.object({ title, prompt, ...options }),
    output: scheduledTaskSchema,
    invalidates,
  }),
  /** What is absent stays as it is. */
  updateTask: defineContract({
    channel: "update-task",
    input: z.object({
      taskId,
      title: title.optional(),
      prompt: prompt.optional(),
      ...options,
      enabled: z.boolean().optional(),
      lastStatus: taskRunStatusSchema.optional(),
      lastResultSummary: z.string().nullish(),
    }),
    output: scheduledTaskSchema,
    invalidates,
  }),
  deleteTask: defineContract({
    channel: "delete-task",
    input: taskId,
    output: z.void(),
    invalidates,
  }),
  /** Resolves as soon as the run has its chat. */
  runTaskNow: defineContract({
    channel: "run-task-now",
    input: taskId,
    output: z.object({ chatId: z.number(), appId: z.number() }),
  }),
};
