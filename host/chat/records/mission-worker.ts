import { and, eq, isNotNull, or } from "drizzle-orm";
import { chats, db, taskChats, tasks } from "#host/core/database/index.ts";

/**
 * Who works on a mission in this chat. He and his sub-agents meet its gates in any case, also when the user has
 * stopped the mission and lets him go on there, or in a chat that comes out of that one.
 */
export const findMissionWorker = (chatId: number) =>
  db
    .select({ taskId: tasks.id, missionSlug: tasks.missionSlug, botName: tasks.botName })
    .from(chats)
    .leftJoin(taskChats, eq(taskChats.chatId, chats.id))
    .innerJoin(tasks, or(eq(tasks.id, taskChats.taskId), eq(tasks.id, chats.missionTaskId)))
    .where(and(eq(chats.id, chatId), isNotNull(tasks.missionSlug)))
    .get();
