import { setTimeout as wait } from "node:timers/promises";
import { isNotNull } from "drizzle-orm";
import { createLogger } from "#host/base/logging.ts";
import { db, type TaskRow, tasks } from "#host/core/database/index.ts";
import { hasPassed, RecurringPass } from "../recurring-pass.ts";
import { findTask, updateTaskIfExists } from "./records.ts";
import { findBrokenRun, isAtWork, runTask } from "./run-task.ts";

const log = createLogger("task_scheduler");

export const schedulerIntervalMs = 60_000;

export function isTaskDue(
  { scheduleMinutes, lastRunAt }: Pick<TaskRow, "scheduleMinutes" | "lastRunAt">,
  now: number,
): boolean {
  if (scheduleMinutes === null || scheduleMinutes <= 0) return false;
  return hasPassed(scheduleMinutes * 60_000, lastRunAt, now);
}

const retryMs = 60 * 60_000;

/** Each costs money, and what has cut the others may cut this one. */
const maxCutTries = 3;

/**
 * Else a weekly run would be lost for the week, since there was no network or the user has closed his laptop. One that
 * reached no model has cost nothing; one that was cut goes on with what it has begun.
 */
function mayTryAgain(task: TaskRow): boolean {
  if (task.lastStatus !== "failed" || !hasPassed(retryMs, task.lastRunAt)) return false;
  const run = findBrokenRun(task);
  return run !== undefined && (!run.hasReachedModel || (run.wasCut && run.tries < maxCutTries));
}

/** A run that waits for its project, such as for a network drive that does not answer, holds up no others. */
const startPatienceMs = 10_000;

export const createTaskScheduler = (patienceMs = startPatienceMs): RecurringPass =>
  new RecurringPass((stopped) => runDueTasks(stopped, patienceMs), log);

async function runDueTasks(stopped: AbortSignal, patienceMs: number): Promise<void> {
  const begun = Date.now();
  const scheduled = db.select({ id: tasks.id }).from(tasks).where(isNotNull(tasks.scheduleMinutes));
  for (const { id } of scheduled.all()) {
    if (stopped.aborted) return;
    // The runs before may have waited for their apps, and the user has changed this one meanwhile.
    const task = findTask(id);
    if (!task?.enabled || isAtWork(task)) continue;
    if (!isTaskDue(task, Date.now()) && !mayTryAgain(task)) continue;
    await Promise.race([startRun(id, begun, stopped), wait(patienceMs, undefined, { ref: false })]);
  }
}

/** A task whose run fails to start stays due, so the next pass tries it again. */
async function startRun(id: number, begun: number, stopped: AbortSignal): Promise<void> {
  try {
    await runTask(id, { signal: stopped });
    // From its own start, the interval would end right after a pass, and each take a minute more.
    if (Date.now() - begun < schedulerIntervalMs)
      updateTaskIfExists(id, { lastRunAt: new Date(begun) });
  } catch (error) {
    log.error(`Scheduled task ${id} failed:`, error);
  }
}
