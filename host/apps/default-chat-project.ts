import { eq } from "drizzle-orm";
import { type AppRecord, apps, db } from "#host/core/database/index.ts";

/** The project of all chats that belong to no other one; made when it is missing. */
export function ensureDefaultChatProject(): AppRecord {
  return (
    db.select().from(apps).where(eq(apps.isDefaultChatProject, true)).get() ??
    db
      .insert(apps)
      .values({ name: "Chats", type: "chat", path: "", isDefaultChatProject: true })
      .returning()
      .get()
  );
}
