import { eq } from "drizzle-orm";
import { authError } from "#bridge/shared/errors.ts";
import { apps, chats, db } from "#host/core/database/index.ts";

/** Denies with kind `auth`; an error of another kind would fail the window's request instead. */
export function requireApp(appId: number): void {
  const app = db.select({ id: apps.id }).from(apps).where(eq(apps.id, appId)).get();
  if (!app) throw authError("App not found");
}

/** The app that owns the chat, if there is such a chat. */
export function findChatAppId(chatId: number): number | undefined {
  return db.select({ appId: chats.appId }).from(chats).where(eq(chats.id, chatId)).get()?.appId;
}

export function requireChatAppId(chatId: number): number {
  const appId = findChatAppId(chatId);
  if (appId === undefined) throw authError(`Chat not found: ${chatId}`);
  return appId;
}
