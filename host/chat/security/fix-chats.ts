import { and, eq } from "drizzle-orm";
import { db, securityFixChats } from "#host/core/database/index.ts";

/** The fix chats of one review, by the key of their findings. */
export function fixChatsOf(appId: number, reviewChatId: number): Map<string, number> {
  const rows = db
    .select()
    .from(securityFixChats)
    .where(and(eq(securityFixChats.appId, appId), eq(securityFixChats.reviewChatId, reviewChatId)))
    .all();
  return new Map(rows.map(({ findingKey, fixChatId }) => [findingKey, fixChatId]));
}
