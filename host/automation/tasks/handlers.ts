/*
 * Answers the windows' requests about tasks by passing them to the task records and the task
 * runner, and shapes the rows for display. Token totals are not stored with a task but summed from
 * the messages of its last chat, so replies about a single task carry the sum and the list leaves
 * it out.
 */
import { taskContracts, type TaskReport } from "#bridge/contracts/task.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { findLastAnswer } from "#host/chat/records/last-answer.ts";
import { type TaskRow } from "#host/core/database/index.ts";
import {
  countTasks,
  createTask,
  deleteTask,
  findTask,
  listNewestTasks,
  sumChatTokens,
  updateTask,
} from "./records.ts";
import { runTaskNow } from "./run-task.ts";

export function registerTaskHandlers(): void {
  // Pages count from 1: page 3 with 20 items skips 40. The totals are null here, which spares a
  // sum over messages for each row; getTaskTokenTotal gives them one by one.
  registerContractHandler(taskContracts.listTasks, (_event, { page, pageSize }) => ({
    items: listNewestTasks(pageSize, (page - 1) * pageSize).map((task) => ({
      ...task,
      totalTokens: null,
    })),
    totalCount: countTasks(),
    page,
    pageSize,
  }));
  // An unknown task, or one without a chat, gives 0 instead of an error.
  registerContractHandler(taskContracts.getTaskTokenTotal, (_event, taskId) =>
    sumChatTokens(findTask(taskId)?.lastChatId ?? null),
  );
  registerContractHandler(taskContracts.getTaskReport, (_event, taskId) => {
    const task = findTask(taskId);
    return task ? reportOf(task) : null;
  });
  // An empty model choice is left out entirely, because createTask picks its default only when the
  // field is undefined; a null would be stored as it is.
  registerContractHandler(taskContracts.createTask, (_event, { modelSelection, ...fields }) =>
    withTokens(createTask({ ...fields, ...(modelSelection && { modelSelection }) })),
  );
  registerContractHandler(taskContracts.updateTask, (_event, { taskId, ...changes }) =>
    withTokens(updateTask(taskId, changes)),
  );
  registerContractHandler(taskContracts.deleteTask, (_event, taskId) => deleteTask(taskId));
  registerContractHandler(taskContracts.runTaskNow, async (_event, taskId) => {
    const { chatId, appId } = await runTaskNow(taskId);
    return { chatId, appId };
  });
}

const withTokens = (task: TaskRow) => ({ ...task, totalTokens: sumChatTokens(task.lastChatId) });

/**
 * An empty summary counts as missing, and lastRunAt then decides between "Completed run." and
 * "Never run yet."
 */
function reportOf(task: TaskRow): TaskReport {
  const { lastRunAt, lastChatId } = task;
  return {
    taskId: task.id,
    title: task.title,
    botType: task.botType,
    status: task.lastStatus,
    lastRunAt,
    totalTokens: sumChatTokens(lastChatId),
    lastChatId,
    summary: task.lastResultSummary || (lastRunAt ? "Completed run." : "Never run yet."),
    outputPreview: findLastAnswer(lastChatId)?.content ?? "No output recorded yet.",
  };
}
