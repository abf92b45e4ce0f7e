/*
 * Lists what planning runs have proposed and carries out the user's decision on it. Approving and
 * rejecting both pass through one locked check that the proposal is still pending and has a
 * project. An approval then starts a run in the default execute mode and links it to the row,
 * while a rejection goes into the project's consensus file and removes the row.
 */
import { desc, eq } from "drizzle-orm";
import { type WorkerProposal, workerProposalSchema } from "#bridge/contracts/worker-proposal.ts";
import type { StartedSquadRun } from "#bridge/contracts/worker.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { apps, db, workerProposals } from "#host/core/database/index.ts";
import { findProjectFolder } from "../projects.ts";
import { updateWorkerConsensus } from "./consensus.ts";
import { dispatchSquadRun } from "./runs.ts";

/**
 * Without a project id the condition is undefined, which Drizzle takes as no filter. The left join
 * keeps proposals whose project has no row, with a null name. The id settles the order of
 * proposals created at the same time.
 */
export function listProposals(projectId?: number): WorkerProposal[] {
  return db
    .select({ proposal: workerProposals, projectName: apps.name })
    .from(workerProposals)
    .leftJoin(apps, eq(apps.id, workerProposals.projectId))
    .where(projectId === undefined ? undefined : eq(workerProposals.projectId, projectId))
    .orderBy(desc(workerProposals.createdAt), desc(workerProposals.id))
    .all()
    .map(({ proposal, projectName }) => workerProposalSchema.parse({ ...proposal, projectName }));
}

export function approveProposal(id: number, editedSummary?: string): Promise<StartedSquadRun> {
  return decide(id, async (projectId, summary) => {
    // The run is dispatched before the row changes, so a dispatch that throws leaves the proposal
    // pending and open to another try. An empty edited summary falls back to the stored one.
    const run = await dispatchSquadRun({ projectId, goal: editedSummary || summary });
    db.update(workerProposals)
      .set({ status: "approved", executionRunId: run.runId, resolvedAt: new Date() })
      .where(eq(workerProposals.id, id))
      .run();
    return run;
  });
}

/** Only the consensus file remembers it, for the next planning run to read. */
export function rejectProposal(id: number, feedback: string): Promise<void> {
  return decide(id, (projectId) => {
    const folder = findProjectFolder(projectId);
    const change = { nextAction: `Rejected: ${feedback}`, event: `rejected: ${feedback}` };
    // Written before the row is deleted: if this throws, the proposal is still there to be
    // decided. A project without a folder just loses the row.
    if (folder) updateWorkerConsensus(folder, change);
    db.delete(workerProposals).where(eq(workerProposals.id, id)).run();
  });
}

/** Under a lock: two approvals at once would start two runs. */
function decide<T>(
  id: number,
  work: (projectId: number, summary: string) => Promise<T> | T,
): Promise<T> {
  // The row must be read inside the lock. A second decision waits for the first and then sees
  // "approved", or no row at all after a rejection.
  return withKeyedLock(`worker-proposal:${id}`, () => {
    const proposal = db.select().from(workerProposals).where(eq(workerProposals.id, id)).get();
    if (!proposal) throw new VelkrinStudioError("Proposal not found", ErrorKind.NotFound);
    if (proposal.status !== "pending")
      throw new VelkrinStudioError("Proposal is not pending", ErrorKind.Precondition);
    if (proposal.projectId === null)
      throw new VelkrinStudioError("Proposal has no project", ErrorKind.Precondition);
    return work(proposal.projectId, proposal.summary);
  });
}
