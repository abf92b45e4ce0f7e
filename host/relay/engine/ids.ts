// The phone knows rows by prefixed ids, such as "app_3" and "chat_12".
import { eq } from "drizzle-orm";
import { z } from "zod";
import { validationError } from "#bridge/shared/errors.ts";
import { findApp } from "#host/apps/app-records.ts";
import { type AppRecord, apps, db } from "#host/core/database/index.ts";

/** Phones send null for a field that they leave out. */
export const optional = <T>(schema: z.ZodType<T>) =>
  schema.nullish().transform((value) => value ?? undefined);
export const optionalText = optional(z.string());

/** The row number of an id, with or without its prefix. */
export function rowNumber(
  id: unknown,
  prefix: "app_" | "chat_" | "task_" | "",
): number | undefined {
  const text = String(id);
  const digits = text.startsWith(prefix) ? text.slice(prefix.length) : text;
  return /^\d+$/.test(digits) && Number(digits) > 0 ? Number(digits) : undefined;
}

/**
 * By its id, or else by its name. The phone may still show a project that has been deleted here: what
 * it asks for there must not happen to another one.
 */
export function findWorkspace(workspaceId: string | undefined): AppRecord | undefined {
  if (!workspaceId) return undefined;
  const appId = rowNumber(workspaceId, "app_");
  if (appId) {
    const app = findApp(appId);
    if (!app) throw validationError("Workspace not found");
    return app;
  }
  return db.select().from(apps).where(eq(apps.name, workspaceId)).get();
}
