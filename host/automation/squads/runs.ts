// A squad run hands one objective to the planner persona: one step, one turn in a new chat.
import { eq } from "drizzle-orm";
import type { SquadRunMode, StartedSquadRun } from "#bridge/contracts/worker.ts";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { dispatchScheduledTaskTurn, waitForChatActorIdle } from "#host/chat/turns/dispatch.ts";
import {
  db,
  type WorkerRunRow,
  workerRuns,
  type WorkerRunStepRow,
  workerRunSteps,
} from "#host/core/database/index.ts";
import { requireProject } from "../projects.ts";
import { createRunChat, waitForAnswer } from "../run-chat.ts";
import { finalizeExecuteRun, finalizeProposeRun } from "./finalize-run.ts";

const log = createLogger("worker_runs");

const maxSummaryLength = 480;

const autonomousPlannerPersona = {
  name: "Planner",
  role: "Autonomous Planner",
  systemPrompt:
    "You are the project's autonomous planner. Read the project state and the .workers/consensus.md file (which defines the team's roles and methodology), then carry out the objective with approval-gated actions.",
};

const modes = {
  propose: {
    chatTitle: "Planning run",
    task: "Read the current project state and the .workers/consensus.md file, then produce a plan only — do NOT edit files or make commits. End by outputting a single JSON object (no markdown fences) with keys: name (a short title), steps (array of concrete bullet points describing what it will do), type (design/research/social/dev/content/admin/other), target, why, tool, estimatedToolCalls.",
    finalize: finalizeProposeRun,
  },
  execute: {
    chatTitle: "Squad run",
    task: "Carry out the objective — make real edits/commits as needed — then close with a concise Markdown standup report of what you accomplished.",
    finalize: finalizeExecuteRun,
  },
};

type Turn = Parameters<typeof dispatchScheduledTaskTurn>[0];

/** Returns as soon as the run has its chat. */
export async function dispatchSquadRun({
  projectId,
  goal,
  mode = "execute",
}: {
  projectId: number;
  goal: string;
  mode?: SquadRunMode;
}): Promise<StartedSquadRun> {
  const editingMode = requireProject(projectId).type === "chat" ? "local-agent" : "build";
  const chatMode = mode === "propose" ? "ask" : editingMode;
  const chatId = await createRunChat({
    appId: projectId,
    title: `${modes[mode].chatTitle}: ${goal.slice(0, 60)}`,
    initialChatMode: chatMode,
  });
  const { name, role, systemPrompt } = autonomousPlannerPersona;
  const prompt = `[${name} — ${role}]\n${systemPrompt}\n\nObjective: ${goal}\n\n${modes[mode].task}`;
  const run = db
    .insert(workerRuns)
    .values({ projectId, goal, mode, chatId, totalSteps: 1 })
    .returning()
    .get();
  db.insert(workerRunSteps)
    .values({
      runId: run.id,
      stepIndex: 0,
      personaName: name,
      personaRole: role,
      instructions: prompt,
    })
    .run();
  executeSquadRun(run, { chatId, appId: projectId, prompt, requestedChatMode: chatMode }).catch(
    (error: unknown) => log.error(`Squad run ${run.id} crashed:`, error),
  );
  return { runId: run.id, chatId };
}

/** Returns once the run's turn has stopped. */
export async function cancelRun(runId: number): Promise<void> {
  const run = findRun(runId);
  if (!run) throw new VelkrinStudioError("Run not found", ErrorKind.NotFound);
  if (run.status !== "running") return;
  updateRun(runId, { cancelRequested: true });
  if (run.chatId !== null) await waitForChatActorIdle(run.chatId, { cancelActive: true });
}

async function executeSquadRun(run: WorkerRunRow, turn: Turn): Promise<void> {
  let report: string;
  try {
    report = await runStep(run.id, turn);
  } catch (error) {
    recordFailure(run.id, error);
    return;
  }
  try {
    modes[run.mode].finalize(run, report);
  } catch (error) {
    log.error(`Finalize step for run ${run.id} failed:`, error);
  }
  updateRun(run.id, { status: "completed", completedAt: new Date() });
}

function recordFailure(runId: number, error: unknown): void {
  const completedAt = new Date();
  updateStep(runId, { status: "failed", completedAt });
  if (findRun(runId)?.cancelRequested) {
    updateRun(runId, { status: "cancelled", completedAt });
  } else {
    log.error(`Squad run ${runId} step 0 failed:`, error);
    updateRun(runId, { status: "failed", errorMessage: errorMessage(error), completedAt });
  }
}

/** Returns the reply. */
async function runStep(runId: number, turn: Turn): Promise<string> {
  updateStep(runId, { status: "running", startedAt: new Date() });
  if ((await dispatchScheduledTaskTurn(turn)) === "rejected")
    throw new Error("Turn was rejected (app busy or locked)");
  const { messageId, text } = await waitForAnswer(turn.chatId);
  const report = text || "(no reply)";
  const summary =
    report.length > maxSummaryLength ? `${report.slice(0, maxSummaryLength)}…` : report;
  updateStep(runId, { status: "completed", messageId, summary, completedAt: new Date() });
  updateRun(runId, { currentStepIndex: 1, report });
  return report;
}

function findRun(runId: number): WorkerRunRow | undefined {
  return db.select().from(workerRuns).where(eq(workerRuns.id, runId)).get();
}

function updateRun(runId: number, changes: Partial<WorkerRunRow>): void {
  db.update(workerRuns).set(changes).where(eq(workerRuns.id, runId)).run();
}

function updateStep(runId: number, changes: Partial<WorkerRunStepRow>): void {
  db.update(workerRunSteps).set(changes).where(eq(workerRunSteps.runId, runId)).run();
}
