import { and, eq, isNotNull } from "drizzle-orm";
import { db, taskChats, tasks } from "#host/core/database/index.ts";

/**
 * Who works on a mission in this chat. He and his sub-agents meet its gates in any case, also when the user has
 * stopped the mission and lets him go on there.
 */
export const findMissionWorker = (chatId: number) =>
  db
    .select({ missionSlug: tasks.missionSlug, botName: tasks.botName })
    .from(tasks)
    .innerJoin(taskChats, eq(taskChats.taskId, tasks.id))
    .where(and(eq(taskChats.chatId, chatId), isNotNull(tasks.missionSlug)))
    .get();
