import type { Mission, MissionMilestone, MissionStatus } from "#bridge/contracts/mission.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { historyEntry } from "#host/agent/missions/ledger-format.ts";
import { isMissionHalted, writeMissionLedger } from "#host/agent/missions/ledger.ts";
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

function statusAfterChange(
  { status, activeBot }: Mission,
  milestones: MissionMilestone[],
): MissionStatus {
  if (milestones.every((milestone) => milestone.status === "done")) return "DONE";
  if (status === "BLOCKED" || isMissionHalted({ status })) return status;
  // Nobody works on a mission that was done: the user starts it again.
  if (activeBot === null) return "PAUSED";
  return milestones.some((milestone) => milestone.status !== "todo") ? "IN PROGRESS" : "PLANNING";
}
