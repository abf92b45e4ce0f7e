/*
 * Carries a mission from its first open milestone to DONE, one worker's turn after another. The
 * ledger on disk is the shared state: it is read again before each milestone and after the last,
 * and changes to it go through writeMission. A milestone runs from dispatch through the worker's
 * turn to a judgement of the answer, and on success ledger, task and planner card are all brought
 * in line. A failure leaves as an exception, and nothing here marks the mission as blocked.
 */
import type { Mission, MissionMilestone } from "#bridge/contracts/mission.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { withoutLostApprovals } from "#host/agent/missions/approvals.ts";
import { historyEntry } from "#host/agent/missions/ledger-format.ts";
import {
  isMissionHalted,
  readMissionLedger,
  writeMissionLedger,
} from "#host/agent/missions/ledger.ts";
import type { TaskRow } from "#host/core/database/index.ts";
import { setMilestoneCardStatus } from "../planner/cards.ts";
import { resolveMissionProject } from "../projects.ts";
import { updateTaskIfExists } from "../tasks/records.ts";
import { describeRefusals, runTask, type TaskRun } from "../tasks/run-task.ts";
import { loadMissionTasks } from "./mission-tasks.ts";
import { askForVerdict, findVerdict, withoutVerdict } from "./verdict.ts";

export interface MissionRef {
  projectId: number | null;
  slug: string;
}

// The folder is looked up each time: an app can be renamed or moved while its mission runs.

export function readMission({ projectId, slug }: MissionRef): Mission {
  return readMissionLedger(resolveMissionProject(projectId).projectPath, slug);
}

export function writeMission(
  { projectId, slug }: MissionRef,
  change: Parameters<typeof writeMissionLedger>[2],
): Mission {
  return writeMissionLedger(resolveMissionProject(projectId).projectPath, slug, change);
}

/** Runs the open milestones in turn, and throws when one fails. */
export async function executeMission(ref: MissionRef, signal: AbortSignal): Promise<void> {
  // The tasks are loaded once, in the order of their creation; whether a milestone is still open
  // comes from the ledger each time.
  for (const [milestoneId, task] of loadMissionTasks(ref.projectId, ref.slug)) {
    signal.throwIfAborted();
    // The user, the planner board and the agents all change the ledger meanwhile.
    const mission = readMission(ref);
    if (isMissionHalted(mission)) return;
    const milestone = mission.milestones.find(({ id }) => id === milestoneId);
    if (milestone && milestone.status !== "done") await runMilestone(ref, milestone, task, signal);
  }
  // Checked again because the user may have paused or aborted during the last turn, and DONE must
  // not overwrite that.
  signal.throwIfAborted();
  const mission = readMission(ref);
  if (isMissionHalted(mission)) return;
  const { milestones, manager } = mission;
  // As in a copied project, which has the ledger and no workers, or after a card was reopened.
  const open = milestones.find(({ status }) => status !== "done");
  if (open) {
    const message = `The milestone '${open.title}' is still open, and nobody works on it.`;
    throw new VelkrinStudioError(message, ErrorKind.Precondition);
  }
  writeMission(ref, {
    status: "DONE",
    activeBot: null,
    nextMilestoneId: null,
    lastError: null,
    history: [historyEntry(manager, "QA passed and all mission milestones are complete.")],
  });
}

async function runMilestone(
  ref: MissionRef,
  { id, title }: MissionMilestone,
  task: TaskRow,
  signal: AbortSignal,
): Promise<void> {
  const bot = task.botName ?? task.title;
  const card = { appId: ref.projectId, missionSlug: ref.slug, missionMilestoneId: id };
  // Works on the ledger that is passed to the change, so what happened to other milestones during
  // the turn is kept.
  const withStatus = (mission: Mission, status: MissionMilestone["status"]) =>
    mission.milestones.map((other) => (other.id === id ? { ...other, status } : other));

  // The returned ledger is the baseline against which rejections are counted after the turn.
  const dispatched = writeMission(ref, (mission) => ({
    status: "IN PROGRESS",
    approvalsPending: withoutLostApprovals(mission.approvalsPending),
    activeBot: bot,
    nextMilestoneId: id,
    lastError: null,
    milestones: withStatus(mission, "in_progress"),
    history: [historyEntry(mission.manager, `Dispatched '${title}' to ${bot}.`)],
  }));
  setMilestoneCardStatus(card, "in_progress");

  const run = await runTask(task.id, {
    waitForCompletion: true,
    signal,
    followUp: askForVerdict,
  });
  const failure = describeFailure(run, newRefusals(dispatched, readMission(ref)));
  // The milestone and its card keep in_progress, so the next start takes this one up again.
  if (failure) {
    updateTaskIfExists(task.id, { lastStatus: "failed", lastResultSummary: failure });
    throw new VelkrinStudioError(`${bot}: ${failure}`, ErrorKind.Precondition);
  }

  const summary = withoutVerdict(run.summary);
  updateTaskIfExists(task.id, { lastResultSummary: summary || null });
  writeMission(ref, (mission) => {
    const milestones = withStatus(mission, "done");
    // Searched from the beginning, so an earlier milestone that was reopened meanwhile is named
    // before later ones.
    const next = milestones.find(({ status }) => status !== "done");
    const verdict = next ? `Accepted output; next is '${next.title}'.` : "Accepted final output.";
    return {
      milestones,
      activeBot: mission.manager,
      nextMilestoneId: next?.id ?? null,
      history: [
        historyEntry(bot, `Completed '${title}'. Evidence: ${summary || `chat #${run.chatId}`}`),
        historyEntry(mission.manager, verdict),
      ],
    };
  });
  setMilestoneCardStatus(card, "done");
}

/** The tools whose calls the user has rejected in the mission since it was read first. */
function newRefusals(before: Mission, after: Mission): string[] {
  // Ids known at dispatch are left out, whatever their status, so a rejection from an earlier
  // attempt does not fail this one.
  const known = new Set(before.approvalsPending.map(({ id }) => id));
  return after.approvalsPending
    .filter(({ id, status }) => status === "rejected" && !known.has(id))
    .map(({ tool }) => tool);
}

/** Why a milestone is not done although its turn has ended. */
function describeFailure({ answer = "", refusedTools }: TaskRun, rejected: string[]) {
  // Refusals come before the verdict: a worker who was denied a tool and still answers "passed"
  // has not finished.
  const refused = [...refusedTools, ...rejected];
  if (refused.length > 0) return `${describeRefusals(refused)}, so this milestone is not done.`;
  const verdict = findVerdict(answer);
  if (!verdict) return "The answer does not say whether the work passed.";
  return verdict.passed ? undefined : verdict.reason;
}
