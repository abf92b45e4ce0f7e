import { existsSync } from "node:fs";
import { eq } from "drizzle-orm";
import { type AppRecord, apps, db } from "#host/core/database/index.ts";
import { ensureDefaultWorkspace } from "#host/core/folders.ts";
import { findApp } from "./app-records.ts";
import { resolveAppDirectory } from "./names.ts";

/**
 * The project of all chats that belong to no other one; made when it is missing. It works in the
 * default workspace, so that the workers of a mission without project can reach their ledger.
 */
export function ensureDefaultChatProject(): AppRecord {
  const stored = db.select().from(apps).where(eq(apps.isDefaultChatProject, true)).get();
  // The default project of an earlier version keeps the folder that it has used.
  if (stored && (stored.directory || existsSync(resolveAppDirectory(stored)))) return stored;
  const directory = ensureDefaultWorkspace();
  if (stored)
    return db.update(apps).set({ directory }).where(eq(apps.id, stored.id)).returning().get();
  return db
    .insert(apps)
    .values({ name: "Chats", type: "chat", path: "", directory, isDefaultChatProject: true })
    .returning()
    .get();
}

/** The project of a chat's cards and tasks. What a chat without a project makes has none either. */
export const projectOfWork = (appId: number): number | null =>
  findApp(appId)?.isDefaultChatProject ? null : appId;
