// Projects that plan their next actions by themselves, daily or weekly.
import { eq } from "drizzle-orm";
import type { WorkerPlanningSettings } from "#bridge/contracts/worker-planning.ts";
import type { StartedSquadRun } from "#bridge/contracts/worker.ts";
import { createLogger } from "#host/base/logging.ts";
import { apps, db, workerPlanning } from "#host/core/database/index.ts";
import { hasPassed, RecurringPass } from "../recurring-pass.ts";
import { dispatchSquadRun } from "./runs.ts";

const log = createLogger("worker_planning_scheduler");

/**
 * One hour, which the automation subsystem hands to the scheduler as its interval. A pass only
 * asks which projects are due, so a daily plan may begin up to about an hour after its day is
 * over.
 */
export const planningIntervalMs = 3_600_000;
const cadenceMs = { daily: 86_400_000, weekly: 604_800_000 };

const planningObjective =
  "Review this project's current state and its .workers/consensus.md file, then propose the next set of actions (1–3, typed, each naming the tool that would execute it).";

const { projectId: projectColumn, enabled, cadence, lastPlannedAt } = workerPlanning;
const settingsColumns = { projectId: projectColumn, enabled, cadence, lastPlannedAt };

export function findPlanningSettings(projectId: number): WorkerPlanningSettings | undefined {
  return db.select(settingsColumns).from(workerPlanning).where(eq(projectColumn, projectId)).get();
}

/**
 * Creates the project's row or changes the one it has. Drizzle leaves undefined fields out of an
 * update, so a call without a cadence keeps the stored one. lastPlannedAt is not touched, so
 * switching planning off and on does not make a project due again.
 */
export function savePlanningSettings(
  settings: Pick<typeof workerPlanning.$inferInsert, "projectId" | "enabled" | "cadence">,
): WorkerPlanningSettings {
  return db
    .insert(workerPlanning)
    .values(settings)
    .onConflictDoUpdate({ target: projectColumn, set: { ...settings, updatedAt: new Date() } })
    .returning(settingsColumns)
    .get();
}

/**
 * The inner join leaves out settings whose app has no row.
 */
export function listPlanningProjects() {
  return db
    .select({ projectId: projectColumn, name: apps.name, enabled, cadence })
    .from(workerPlanning)
    .innerJoin(apps, eq(apps.id, projectColumn))
    .orderBy(workerPlanning.id)
    .all();
}

/**
 * Plans whether or not the project has planning enabled. The time is written only once the
 * dispatch has succeeded, so a project whose dispatch threw stays due for the next pass. The
 * dispatch does not wait for the reply, though: a run that fails later still counts as planned.
 */
export async function planNow(projectId: number): Promise<StartedSquadRun> {
  const run = await dispatchSquadRun({ projectId, goal: planningObjective, mode: "propose" });
  const now = new Date();
  db.update(workerPlanning)
    .set({ lastPlannedAt: now, updatedAt: now })
    .where(eq(projectColumn, projectId))
    .run();
  return run;
}

export const createPlanningScheduler = (): RecurringPass => new RecurringPass(planDueProjects, log);

async function planDueProjects(stopped: AbortSignal): Promise<void> {
  const planned = db.select(settingsColumns).from(workerPlanning).where(eq(enabled, true)).all();
  // One project after another, with a look at the signal before each. A failed dispatch is logged
  // instead of thrown, or it would cost the remaining projects their turn.
  for (const { projectId } of planned.filter(isPlanningDue)) {
    if (stopped.aborted) return;
    await planNow(projectId).catch((error: unknown) =>
      log.error(`Planning cycle for project ${projectId} failed:`, error),
    );
  }
}

function isPlanningDue(settings: WorkerPlanningSettings): boolean {
  return hasPassed(cadenceMs[settings.cadence], settings.lastPlannedAt);
}
