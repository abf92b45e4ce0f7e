/*
 * Carries the report of a squad run into the database and into the project's consensus file. A run
 * that proposes leaves a new proposal, and its summary becomes the next action. A run that
 * executes marks the proposal it belongs to and adds to the history.
 */
import { eq } from "drizzle-orm";
import { defaultGuardrails } from "#bridge/shared/settings/defaults.ts";
import { db, workerProposals, type WorkerRunRow } from "#host/core/database/index.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { findProjectFolder } from "../projects.ts";
import { readWorkerConsensus, updateWorkerConsensus } from "./consensus.ts";
import { flagGuardrails, parseProposalFromReport } from "./plan.ts";

const maxEvidenceLength = 500;

/** Turns the run's report into a proposal. */
export function finalizeProposeRun({ id, projectId }: WorkerRunRow, report: string): void {
  const folder = findProjectFolder(projectId);
  if (!folder) return;
  const plan = parseProposalFromReport(report);
  // Has to be read before the update, which overwrites it. Reading it again afterwards gives the
  // text as the file holds it, on one line.
  const before = readWorkerConsensus(folder).nextAction || "(none)";
  updateWorkerConsensus(folder, { nextAction: plan.summary, event: `proposed: ${plan.summary}` });
  const after = readWorkerConsensus(folder).nextAction || "(none)";
  db.insert(workerProposals)
    .values({
      ...plan,
      projectId,
      runId: id,
      guardrailFlags: flagGuardrails(report, readSettings().guardrails ?? defaultGuardrails),
      consensusDiff: before === after ? "(no change)" : `- ${before}\n+ ${after}`,
    })
    .run();
}

/** Records the outcome on the proposal whose approval started the run, if one did. */
export function finalizeExecuteRun({ id, projectId }: WorkerRunRow, report: string): void {
  const evidence = report.slice(0, maxEvidenceLength);
  // A run that no proposal started matches no row, and the consensus stays as it is.
  const [proposal] = db
    .update(workerProposals)
    .set({
      executionOutcome: { attempted: true, result: "completed", evidence, toolUsed: "code-squad" },
    })
    .where(eq(workerProposals.executionRunId, id))
    .returning()
    .all();
  // Looked up after the update, so the proposal keeps its outcome even when the project has been
  // deleted.
  const folder = findProjectFolder(projectId);
  if (!proposal || !folder) return;
  const { summary } = proposal;
  updateWorkerConsensus(folder, { nextAction: summary, event: `executed: ${summary}` });
}
