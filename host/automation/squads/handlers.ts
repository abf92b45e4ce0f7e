/*
 * Answers the requests of the windows about squad runs, proposals and planning. Runs are read
 * here, by one query that serves both the list and the single run. Changes to runs, proposals and
 * planning settings go to the functions of the neighbouring modules, whose results are the
 * answers.
 */
import { existsSync } from "node:fs";
import { asc, desc, eq, type SQL } from "drizzle-orm";
import { workerPlanningContracts } from "#bridge/contracts/worker-planning.ts";
import { workerProposalContracts } from "#bridge/contracts/worker-proposal.ts";
import { workerContracts, type WorkerRun } from "#bridge/contracts/worker.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { db, workerRuns, workerRunSteps } from "#host/core/database/index.ts";
import { findProjectFolder } from "../projects.ts";
import { defaultWorkerConsensus, readWorkerConsensus } from "./consensus.ts";
import {
  findPlanningSettings,
  listPlanningProjects,
  planNow,
  savePlanningSettings,
} from "./planning.ts";
import { approveProposal, listProposals, rejectProposal } from "./proposals.ts";
import { cancelRun, dispatchSquadRun } from "./runs.ts";

export function registerSquadHandlers(): void {
  registerContractHandler(workerContracts.listRuns, () => listRuns());
  // Uses the query of the list, so a single run comes with its steps, too. An id that no run has
  // gives null.
  registerContractHandler(
    workerContracts.getRun,
    (_event, runId) => listRuns(eq(workerRuns.id, runId))[0] ?? null,
  );
  registerContractHandler(workerContracts.dispatchSquadRun, (_event, run) => dispatchSquadRun(run));
  registerContractHandler(workerContracts.cancelRun, (_event, runId) => cancelRun(runId));

  registerContractHandler(workerProposalContracts.list, (_event, { projectId }) =>
    listProposals(projectId),
  );
  registerContractHandler(workerProposalContracts.approve, (_event, input) =>
    approveProposal(input.proposalId, input.editedSummary),
  );
  registerContractHandler(workerProposalContracts.reject, (_event, { proposalId, feedback }) =>
    rejectProposal(proposalId, feedback),
  );

  registerContractHandler(
    workerPlanningContracts.get,
    (_event, { projectId }) => findPlanningSettings(projectId) ?? null,
  );
  registerContractHandler(workerPlanningContracts.set, (_event, settings) =>
    savePlanningSettings(settings),
  );
  registerContractHandler(workerPlanningContracts.planNow, (_event, { projectId }) =>
    planNow(projectId),
  );
  registerContractHandler(workerPlanningContracts.getConsensus, (_event, { projectId }) => {
    const folder = findProjectFolder(projectId);
    // A project can have a path whose folder is gone. Reading the consensus creates a missing
    // file, so the folder is checked first, and the defaults stand in for it.
    return folder && existsSync(folder) ? readWorkerConsensus(folder) : defaultWorkerConsensus;
  });
  registerContractHandler(workerPlanningContracts.listProjects, listPlanningProjects);
}

/**
 * Without a condition it returns all runs, newest first; the id settles the order of runs with the
 * same creation time. Steps come in the order of their index.
 */
function listRuns(where?: SQL): WorkerRun[] {
  return db.query.workerRuns
    .findMany({
      where,
      with: { steps: { orderBy: asc(workerRunSteps.stepIndex) } },
      orderBy: [desc(workerRuns.createdAt), desc(workerRuns.id)],
    })
    .sync();
}
