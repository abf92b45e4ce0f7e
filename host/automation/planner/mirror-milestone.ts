import type { Mission, MissionMilestone, MissionStatus } from "#bridge/contracts/mission.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { historyEntry } from "#host/agent/missions/ledger-format.ts";
import { writeMissionLedger } from "#host/agent/missions/ledger.ts";
import type { PlannerTaskRow } from "#host/core/database/index.ts";
import { resolveMissionProject } from "../projects.ts";

/** Writes a card that belongs to a mission into that mission's ledger. */
export function syncMilestoneFromPlannerTask(card: PlannerTaskRow): void {
  const { missionSlug, missionMilestoneId: id, title } = card;
  if (!missionSlug || !id) return;
  const status = card.status === "backlog" ? "todo" : card.status;
  writeMissionLedger(resolveMissionProject(card.appId).projectPath, missionSlug, (mission) => {
    if (!mission.milestones.some((milestone) => milestone.id === id))
      throw new VelkrinStudioError(`Mission milestone '${id}' not found`, ErrorKind.NotFound);
    const milestones = mission.milestones.map((old) =>
      old.id === id ? { id, title, status, botName: card.botName || old.botName } : old,
    );
    const next = milestones.find((milestone) => milestone.status !== "done");
    return {
      milestones,
      status: statusAfterChange(mission, milestones),
      nextMilestoneId: next?.id ?? null,
      // The user has finished by himself what the mission had failed at.
      ...(!next && { lastError: null }),
      history: [historyEntry("Planner", `${title} moved to ${status}.`)],
    };
  });
}

/** Whether a mission is in progress, only its runner says: by a card alone, nobody begins to work. */
function statusAfterChange({ status }: Mission, milestones: MissionMilestone[]): MissionStatus {
  if (milestones.every((milestone) => milestone.status === "done")) return "DONE";
  return status === "DONE" ? "PAUSED" : status;
}
