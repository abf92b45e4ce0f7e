import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";

/** "propose" only plans; "execute" carries the goal out. */
const squadRunModeSchema = z.enum(["propose", "execute"]);
export type SquadRunMode = z.infer<typeof squadRunModeSchema>;

const workerRunStepSchema = z.object({
  id: z.number(),
  runId: z.number(),
  stepIndex: z.number(),
  personaId: z.number().nullable(),
  personaName: z.string(),
  personaRole: z.string(),
  /** The whole prompt of the step. */
  instructions: z.string(),
  status: z.enum(["pending", "running", "completed", "failed"]),
  /** The answer that holds the step's reply. */
  messageId: z.number().nullable(),
  summary: z.string().nullable(),
  startedAt: z.date().nullable(),
  completedAt: z.date().nullable(),
});

/** One objective handed to the planner persona, with what came of it. */
const workerRunSchema = z.object({
  id: z.number(),
  projectId: z.number().nullable(),
  goal: z.string(),
  mode: squadRunModeSchema,
  status: z.enum(["running", "completed", "failed", "cancelled"]),
  chatId: z.number().nullable(),
  /** Steps completed so far. */
  currentStepIndex: z.number(),
  totalSteps: z.number(),
  cancelRequested: z.boolean(),
  report: z.string().nullable(),
  errorMessage: z.string().nullable(),
  createdAt: z.date(),
  completedAt: z.date().nullable(),
  steps: z.array(workerRunStepSchema),
});
export type WorkerRun = z.infer<typeof workerRunSchema>;

/** The memory that the squad runs of a project share. */
export const workerConsensusSchema = z.object({
  /** An ISO 8601 time, or empty. */
  lastUpdated: z.string(),
  phase: z.string(),
  nextAction: z.string(),
  activeProjects: z.array(z.string()),
  whatWeDid: z.array(z.string()),
  keyDecisions: z.array(z.string()),
  openQuestions: z.array(z.string()),
  /** Newest first. */
  history: z.array(z.string()),
});
export type WorkerConsensus = z.infer<typeof workerConsensusSchema>;

/** A run that has just begun, and its chat. */
export const startedSquadRunSchema = z.object({ runId: z.number(), chatId: z.number() });
export type StartedSquadRun = z.infer<typeof startedSquadRunSchema>;

export const workerContracts = {
  listRuns: defineContract({
    channel: "worker-list-runs",
    input: z.void(),
    output: z.array(workerRunSchema),
  }),
  getRun: defineContract({
    channel: "worker-get-run",
    input: z.number(),
    output: workerRunSchema.nullable(),
  }),
  dispatchSquadRun: defineContract({
    channel: "worker-dispatch-squad-run",
    input: z.object({
      projectId: z.number(),
      goal: z.string().min(1),
      mode: squadRunModeSchema.optional(),
    }),
    output: startedSquadRunSchema,
  }),
  cancelRun: defineContract({ channel: "worker-cancel-run", input: z.number(), output: z.void() }),
};
