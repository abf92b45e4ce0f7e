import { z } from "zod";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { validationError } from "#bridge/shared/errors.ts";
import { findApp } from "#host/apps/app-records.ts";
import { projectOfWork } from "#host/apps/default-chat-project.ts";
import {
  createCard,
  deleteCard,
  dueDateOf,
  findCard,
  nextCardPosition,
  writeCard,
} from "#host/automation/planner/cards.ts";
import { type PlannerTaskRow, plannerTasks } from "#host/core/database/index.ts";
import { optional, optionalText, rowNumber } from "./ids.ts";

const cardSchema = z.object({
  title: optionalText,
  description: optionalText,
  workspaceId: z.string().nullish(),
  status: optional(z.enum(plannerTasks.status.enumValues, "Invalid planner status")),
  priority: optional(z.enum(plannerTasks.priority.enumValues, "Invalid planner priority")),
  dueAt: z.string().nullish(),
  position: optional(z.int()),
});

export function toMobileCard(card: PlannerTaskRow) {
  return {
    id: card.id,
    workspaceId: card.appId === null ? null : `app_${card.appId}`,
    title: card.title,
    description: card.description,
    status: card.status,
    priority: card.priority,
    dueAt: card.dueAt?.toISOString() ?? null,
    position: card.position,
    updatedAt: card.updatedAt.toISOString(),
  };
}

export function createPlannerTask(payload: object) {
  const { description = "", workspaceId, status, priority, dueAt, ...fields } = readCard(payload);
  const title = fields.title?.trim();
  if (!title || title.length > 180) throw validationError("Task title must be 1–180 characters");
  if (description.length > 8_000) throw validationError("Task details are too long");
  return toMobileCard(
    createCard({
      title,
      description: description.trim(),
      appId: readProject(workspaceId || null),
      status,
      priority,
      dueAt: readDeadline(dueAt),
    }),
  );
}

/** Without a position the card goes to the end of its column. A mission's ledger is left alone. */
export function updatePlannerTask(payload: Record<string, unknown>) {
  const cardId = z.int().safeParse(payload.taskId).data;
  if (!cardId) throw validationError("Invalid planner task id");
  const card = findCard(cardId);
  if (!card) throw validationError("Planner task not found");
  const { workspaceId, status = card.status, dueAt, ...fields } = readCard(payload);
  const appId = workspaceId === undefined ? card.appId : readProject(workspaceId);
  const updated = writeCard(cardId, {
    appId,
    status,
    title: fields.title?.trim() || card.title,
    description: fields.description?.trim(),
    priority: fields.priority,
    dueAt: dueAt === undefined ? card.dueAt : readDeadline(dueAt),
    position: fields.position ?? nextCardPosition(appId, status),
  });
  publishInvalidations([{ family: "planner" }]);
  return toMobileCard(updated);
}

export function deletePlannerTask(payload: Record<string, unknown>) {
  const taskId = rowNumber(payload.taskId, "");
  if (!taskId) throw validationError("Invalid planner task id");
  deleteCard(taskId);
  return { taskId, success: true };
}

function readCard(payload: object) {
  const { data, error } = cardSchema.safeParse(payload);
  if (!data) throw validationError(error.issues.map(({ message }) => message).join("; "));
  return data;
}

function readProject(workspaceId: string | null): number | null {
  if (workspaceId === null) return null;
  if (!/^app_\d+$/.test(workspaceId)) throw validationError("Invalid planner project");
  const app = findApp(rowNumber(workspaceId, "app_") ?? 0);
  if (!app) throw validationError("Planner project not found");
  return projectOfWork(app.id);
}

function readDeadline(text: string | null | undefined): Date | null {
  if (!text) return null;
  const date = dueDateOf(text);
  if (Number.isNaN(date.getTime())) throw validationError("Invalid planner deadline");
  return date;
}
