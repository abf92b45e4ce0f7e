import { eq } from "drizzle-orm";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import type { EntityRef } from "#bridge/shared/window-sessions.ts";
import { apps, chats, db } from "../../database/index.ts";

/** The app that a chat belongs to, or the app itself; absent once the entity is deleted. */
export function findAppIdOf({ kind, id }: EntityRef): number | undefined {
  const row =
    kind === "chat"
      ? db.select({ appId: chats.appId }).from(chats).where(eq(chats.id, id)).get()
      : db.select({ appId: apps.id }).from(apps).where(eq(apps.id, id)).get();
  return row?.appId;
}

export function requireAppIdOf(entity: EntityRef): number {
  const appId = findAppIdOf(entity);
  if (appId !== undefined) return appId;
  const what = entity.kind === "chat" ? "Chat" : "App";
  throw new VelkrinStudioError(`${what} not found`, ErrorKind.NotFound);
}
