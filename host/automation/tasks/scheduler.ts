import { eq } from "drizzle-orm";
import { createLogger } from "#host/base/logging.ts";
import { db, type TaskRow, tasks } from "#host/core/database/index.ts";
import { hasPassed, RecurringPass } from "../recurring-pass.ts";
import { runTask } from "./run-task.ts";

const log = createLogger("task_scheduler");

export const schedulerIntervalMs = 60_000;

export function isTaskDue(
  { scheduleMinutes, lastRunAt }: Pick<TaskRow, "scheduleMinutes" | "lastRunAt">,
  now: number,
): boolean {
  if (scheduleMinutes === null || scheduleMinutes <= 0) return false;
  return hasPassed(scheduleMinutes * 60_000, lastRunAt, now);
}

export const createTaskScheduler = (): RecurringPass => new RecurringPass(runDueTasks, log);

/** A task whose run fails stays due, so the next pass tries it again. */
async function runDueTasks(stopped: AbortSignal): Promise<void> {
  const now = Date.now();
  const enabled = db
    .select({ id: tasks.id, scheduleMinutes: tasks.scheduleMinutes, lastRunAt: tasks.lastRunAt })
    .from(tasks)
    .where(eq(tasks.enabled, true))
    .all();
  for (const { id } of enabled.filter((task) => isTaskDue(task, now))) {
    if (stopped.aborted) return;
    await runTask(id, { signal: stopped }).catch((error: unknown) =>
      log.error(`Scheduled task ${id} failed:`, error),
    );
  }
}
