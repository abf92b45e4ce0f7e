/*
 * Declares the requests behind the planner board: listing, creating, changing, moving and deleting
 * cards. The input schemas trim, limit and fill in what a caller sends, and the writing requests
 * name the planner queries to refresh. Creation can narrow that to one app; the other writes
 * refresh the whole family.
 */
import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";

const id = z.int().positive();

/** The columns of the board, in their order. */
export const plannerTaskStatusSchema = z.enum(["backlog", "todo", "in_progress", "done"]);
export type PlannerTaskStatus = z.infer<typeof plannerTaskStatusSchema>;

export const plannerTaskPrioritySchema = z.enum(["low", "medium", "high"]);
export type PlannerTaskPriority = z.infer<typeof plannerTaskPrioritySchema>;

/** A card of the board. */
const plannerTaskSchema = z.object({
  id: z.number(),
  appId: z.number().nullable(),
  title: z.string(),
  description: z.string(),
  status: plannerTaskStatusSchema,
  priority: plannerTaskPrioritySchema,
  dueAt: z.date().nullable(),
  /** Order within the column; gaps are allowed. */
  position: z.number(),
  botName: z.string().nullable(),
  missionSlug: z.string().nullable(),
  missionMilestoneId: z.string().nullable(),
  createdAt: z.date(),
  updatedAt: z.date(),
});
/**
 * Times are `Date` objects here, and `z.date()` refuses ISO texts, so they must reach the parse as
 * dates.
 */
export type PlannerTask = z.infer<typeof plannerTaskSchema>;

/**
 * Trimming runs first, so "   " fails `min(1)` and " Ship it " is kept as "Ship it".
 */
const title = z.string().trim().min(1).max(180);
const description = z.string().max(8000);
/**
 * Shared by creation and update. `nullish` lets an update tell null, an explicit empty value, from
 * a missing key, which leaves the field alone.
 */
const links = {
  dueAt: z.date().nullish(),
  botName: z.string().nullish(),
  missionSlug: z.string().nullish(),
  missionMilestoneId: z.string().nullish(),
  appId: id.nullish(),
};

/**
 * Names no app, since moving and deleting are told only the card's id, and an update may change
 * the app it belongs to.
 */
const invalidates = (): QueryInvalidationScope[] => [{ family: "planner" }];

/**
 * `position` is accepted by `moveTask` alone, as a whole number from 0 and always together with
 * the column.
 */
export const plannerContracts = {
  listTasks: defineContract({
    channel: "planner:list-tasks",
    /** Without an app: the cards of all apps and those without one. */
    input: z.object({ appId: id.optional() }),
    output: z.array(plannerTaskSchema),
  }),
  createTask: defineContract({
    channel: "planner:create-task",
    input: z.object({
      title,
      description: description.default(""),
      status: plannerTaskStatusSchema.default("todo"),
      priority: plannerTaskPrioritySchema.default("medium"),
      ...links,
    }),
    output: plannerTaskSchema,
    // `appId` 3 gives `{ family: "planner", appId: 3 }`; null or a missing one spreads `false`,
    // which adds no key, and leaves the whole family.
    invalidates: ({ appId }) => [{ family: "planner", ...(appId != null && { appId }) }],
  }),
  /** What is absent stays as it is. */
  updateTask: defineContract({
    channel: "planner:update-task",
    input: z.object({
      taskId: id,
      title: title.optional(),
      description: description.optional(),
      status: plannerTaskStatusSchema.optional(),
      priority: plannerTaskPrioritySchema.optional(),
      ...links,
    }),
    output: plannerTaskSchema,
    invalidates,
  }),
  moveTask: defineContract({
    channel: "planner:move-task",
    input: z.object({
      taskId: id,
      status: plannerTaskStatusSchema,
      position: z.int().nonnegative(),
    }),
    output: plannerTaskSchema,
    invalidates,
  }),
  deleteTask: defineContract({
    channel: "planner:delete-task",
    input: id,
    output: z.void(),
    invalidates,
  }),
};
