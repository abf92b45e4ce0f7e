// At most one runner works on a mission.
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { historyEntry } from "#host/agent/missions/ledger-format.ts";
import { createLogger } from "#host/base/logging.ts";
import { db, tasks } from "#host/core/database/index.ts";
import { executeMission, type MissionRef, readMission, writeMission } from "./execute-mission.ts";

const log = createLogger("mission-runtime");

interface Runner {
  projectId: number | null;
  controller: AbortController;
  ended: Promise<void>;
}

const runningMissions = new Map<string, Runner>();

const runKey = ({ projectId, slug }: MissionRef) => `${projectId ?? "default"}:${slug}`;

/** Does nothing while a runner works; after a cancelled one it waits for that one's end. */
export function startMissionRun(ref: MissionRef): void {
  const key = runKey(ref);
  const previous = runningMissions.get(key);
  if (previous && !previous.controller.signal.aborted) return;
  const controller = new AbortController();
  const ended = Promise.resolve(previous?.ended)
    .then(() => executeMission(ref, controller.signal))
    .catch((error: unknown) => {
      if (!controller.signal.aborted) recordFailure(ref, error);
    })
    .finally(() => {
      if (runningMissions.get(key)?.controller === controller) runningMissions.delete(key);
      // One that was cancelled leaves its ledger as it is, but no chat works on it any more.
      publishInvalidations([{ family: "missions" }]);
    });
  runningMissions.set(key, { projectId: ref.projectId, controller, ended });
}

/** Cancels the worker's turn too. Its milestone stays in progress. */
export function abortMissionRun(ref: MissionRef, status: "PAUSED" | "ABORTED"): void {
  runningMissions.get(runKey(ref))?.controller.abort(new Error(`Mission ${status.toLowerCase()}`));
}

/** The missions stay in progress, so that `recoverInProgressMissions` takes them up again. */
export async function stopMissionRunners(projectId: number | "all"): Promise<void> {
  const runners = [...runningMissions.values()].filter(
    (runner) => projectId === "all" || runner.projectId === projectId,
  );
  for (const { controller } of runners) controller.abort(new Error("The application was closed"));
  await Promise.all(runners.map(({ ended }) => ended));
}

export function recoverInProgressMissions(): void {
  const known = db
    .selectDistinct({ projectId: tasks.projectId, slug: tasks.missionSlug })
    .from(tasks)
    .all();
  for (const { projectId, slug } of known) {
    if (slug === null) continue;
    try {
      const ref = { projectId, slug };
      if (readMission(ref).status === "IN PROGRESS") startMissionRun(ref);
    } catch (error) {
      log.warn(`Could not recover mission ${slug}`, error);
    }
  }
}

function recordFailure(ref: MissionRef, error: unknown): void {
  log.error(`Mission ${ref.slug} failed`, error);
  const message = errorMessage(error);
  try {
    writeMission(ref, ({ manager }) => ({
      status: "BLOCKED",
      activeBot: null,
      lastError: message,
      history: [historyEntry(manager, `Execution blocked: ${message}`)],
    }));
  } catch (writeError) {
    log.error(`Could not record the failure of mission ${ref.slug}`, writeError);
  }
}
