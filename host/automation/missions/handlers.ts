/*
 * Connects the window's mission requests to the ledger and the runners. Changes to an existing
 * mission pass through changeMission, which finds the mission's place, applies one change and
 * returns the ledger joined with that place. Where a status change starts a run, the ledger is
 * written first, because executeMission ends as soon as it reads a halted mission. Approvals have
 * two ways: one answers a call that still waits, the other settles an entry that nobody waits for.
 */
import {
  type Mission,
  missionContracts,
  type MissionStatus,
  type MissionView,
} from "#bridge/contracts/mission.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { settleLostApproval, settleMissionApproval } from "#host/agent/missions/approvals.ts";
import { historyEntry } from "#host/agent/missions/ledger-format.ts";
import { resolveMissionProject } from "../projects.ts";
import { readMissionArtifact } from "./artifacts.ts";
import { createMission } from "./create-mission.ts";
import { type MissionRef, readMission, writeMission } from "./execute-mission.ts";
import { abortMissionRun, startMissionRun } from "./runners.ts";
import { describeMission, listMissions, locateMission } from "./views.ts";

export function registerMissionHandlers(): void {
  registerContractHandler(missionContracts.listMissions, (_event, { projectId }) =>
    listMissions(projectId),
  );
  registerContractHandler(missionContracts.getMission, (_event, { projectId, slug }) => {
    const project = resolveMissionProject(projectId);
    return describeMission(project, slug, requireMission({ ...project, slug }));
  });
  registerContractHandler(missionContracts.createMission, (_event, brief) => {
    const project = resolveMissionProject(brief.projectId);
    const place = locateMission(project, createMission(project, brief).slug);
    startMissionRun(place);
    // The place comes last, so its fields win over those of the same name in the ledger.
    return { ...readMission(place), ...place };
  });
  registerContractHandler(missionContracts.updateStatus, (_event, input) =>
    changeMission(input, (place) => updateStatus(place, input.status)),
  );
  registerContractHandler(missionContracts.startMission, (_event, input) =>
    changeMission(input, startMission),
  );
  registerContractHandler(missionContracts.approveAction, (_event, input) =>
    changeMission(input, (place) => {
      const { approvalId, decision, feedback } = input;
      try {
        // A truthy result means that a waiting call has taken the decision. Otherwise the ledger
        // entry is all that is left, and it is settled there.
        return settleMissionApproval(approvalId, decision, feedback)
          ? readMission(place)
          : decideLostApproval(place, approvalId, decision);
      } catch (cause) {
        const message = `Failed to resolve approval for mission '${place.slug}'`;
        throw new VelkrinStudioError(message, ErrorKind.NotFound, { cause });
      }
    }),
  );
  registerContractHandler(
    missionContracts.readArtifact,
    (_event, { projectId, slug, relativePath }) =>
      readMissionArtifact(resolveMissionProject(projectId).projectPath, slug, relativePath),
  );
}

function changeMission(
  { projectId, slug }: { projectId?: number | null; slug: string },
  change: (place: ReturnType<typeof locateMission>) => Mission,
): MissionView {
  const place = locateMission(resolveMissionProject(projectId), slug);
  return { ...change(place), ...place };
}

/** After a crash nobody waits for the decision, so the milestone has to begin again. */
function decideLostApproval(
  place: ReturnType<typeof locateMission>,
  approvalId: string,
  decision: "approved" | "rejected",
): Mission {
  const before = readMission(place);
  const isOpen = before.approvalsPending.some(
    ({ id, status }) => id === approvalId && status === "pending",
  );
  // An unknown id or a second decision changes nothing. An approval that comes after an abort, for
  // example, finds its entry rejected already and gets the aborted mission back.
  if (!isOpen) return before;
  const mission = settleLostApproval(place.projectPath, place.slug, approvalId, decision);
  // The status after settling decides: a mission that is not in progress is neither started nor
  // blocked.
  if (mission.status !== "IN PROGRESS") return mission;
  if (decision === "approved") {
    startMissionRun(place);
    return mission;
  }
  const lastError = "An action of this milestone was declined, so it is not done.";
  // The milestone itself keeps its status, so a later start begins with it again.
  return writeMission(place, { status: "BLOCKED", activeBot: null, lastError });
}

function requireMission(ref: MissionRef): Mission {
  try {
    return readMission(ref);
  } catch (cause) {
    throw new VelkrinStudioError(`Mission '${ref.slug}' not found`, ErrorKind.NotFound, { cause });
  }
}

function updateStatus(ref: MissionRef, status: MissionStatus): Mission {
  const halts = status === "PAUSED" || status === "ABORTED";
  // Read first, so that an unknown mission fails before a run is touched.
  const current = requireMission(ref);
  // The mission may have ended while the user reached for the button.
  if (halts && current.status === "DONE") return current;
  if (halts) abortMissionRun(ref, status);
  const mission = writeMission(ref, {
    status,
    ...(halts && { activeBot: null }),
    history: [historyEntry("User", `Mission set to ${status}.`)],
  });
  if (status === "IN PROGRESS") startMissionRun(ref);
  return mission;
}

function startMission(ref: MissionRef): Mission {
  const { status } = readMission(ref);
  // PLANNING, PAUSED, BLOCKED and IN PROGRESS pass. A second start is allowed here: it writes
  // another history entry and leaves it to startMissionRun not to do the work twice.
  if (status === "DONE" || status === "ABORTED")
    throw new VelkrinStudioError(
      `Mission '${ref.slug}' cannot start from ${status}`,
      ErrorKind.Conflict,
    );
  const mission = writeMission(ref, {
    status: "IN PROGRESS",
    lastError: null,
    history: [historyEntry("User", "Mission execution started.")],
  });
  startMissionRun(ref);
  return mission;
}
