/*
 * Declares the requests for reading and changing a project's planning settings, starting a
 * planning run at once, and reading the consensus of a project. Settings and run results are
 * described by schemas, so the answers to different requests share one shape.
 */
import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { startedSquadRunSchema, workerConsensusSchema } from "./worker.ts";

/**
 * Any number passes, including 0 and fractions; whether the project exists is not a matter for the
 * schema.
 */
const projectRef = z.object({ projectId: z.number() });

/**
 * Shared by the settings, the input of a change and the project list, so a new cadence is added in
 * this one place.
 */
const planningCadenceSchema = z.enum(["daily", "weekly"]);

/** Whether and how often a project plans its next actions by itself. */
const workerPlanningSettingsSchema = z.object({
  projectId: z.number(),
  enabled: z.boolean(),
  cadence: planningCadenceSchema,
  lastPlannedAt: z.date().nullable(),
});
/**
 * A null lastPlannedAt is a legal value that users of this type must handle.
 */
export type WorkerPlanningSettings = z.infer<typeof workerPlanningSettingsSchema>;

/**
 * Reading may answer null, but a change must answer with full settings. Since a change may leave
 * out the cadence and the answer may not, the handler has to supply one.
 */
export const workerPlanningContracts = {
  get: defineContract({
    channel: "worker-planning-get",
    input: projectRef,
    output: workerPlanningSettingsSchema.nullable(),
  }),
  set: defineContract({
    channel: "worker-planning-set",
    input: z.object({
      projectId: z.number(),
      enabled: z.boolean(),
      cadence: planningCadenceSchema.optional(),
    }),
    output: workerPlanningSettingsSchema,
  }),
  planNow: defineContract({
    channel: "worker-planning-plan-now",
    input: projectRef,
    output: startedSquadRunSchema,
  }),
  getConsensus: defineContract({
    channel: "worker-planning-get-consensus",
    input: projectRef,
    output: workerConsensusSchema,
  }),
  listProjects: defineContract({
    channel: "worker-planning-list-projects",
    input: z.void(),
    output: z.array(
      z.object({
        projectId: z.number(),
        name: z.string(),
        enabled: z.boolean(),
        cadence: planningCadenceSchema,
      }),
    ),
  }),
};
