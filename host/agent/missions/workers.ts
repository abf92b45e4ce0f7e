import { and, eq, inArray, isNotNull } from "drizzle-orm";
import { db, messages, taskChats, tasks } from "#host/core/database/index.ts";

/**
 * Who works on a mission in this chat. He and his sub-agents meet its gates in any case, also when the user has
 * stopped the mission and lets him go on there, or in a fork of that chat.
 */
export function findMissionWorker(chatId: number) {
  const workers = db
    .select({
      missionSlug: tasks.missionSlug,
      botName: tasks.botName,
      chatId: taskChats.chatId,
    })
    .from(tasks)
    .innerJoin(taskChats, eq(taskChats.taskId, tasks.id))
    .where(isNotNull(tasks.missionSlug))
    .all();
  const worker = workers.find((one) => one.chatId === chatId);
  if (worker || workers.length === 0) return worker;
  // A fork has copies of his answers.
  const { requestId } = messages;
  const turns = db.select({ requestId }).from(messages).where(eq(messages.chatId, chatId));
  const chatsOfWorkers = workers.map((one) => one.chatId);
  const original = db
    .select({ chatId: messages.chatId })
    .from(messages)
    .where(and(inArray(messages.chatId, chatsOfWorkers), inArray(requestId, turns)))
    .get();
  return workers.find((one) => one.chatId === original?.chatId);
}
