/*
 * Describes proposed runs and the requests to list, approve and reject them. A proposal has a
 * pending, approved or rejected status, and approving one answers with the run and chat that were
 * started, in the same shape as other squad runs.
 */
import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { startedSquadRunSchema } from "./worker.ts";

/**
 * The list is closed: a proposal with a type outside it fails the schema, so "other" is the value
 * for work that fits none of the rest.
 */
export const workerProposalTypeSchema = z.enum([
  "design",
  "research",
  "social",
  "dev",
  "content",
  "admin",
  "other",
]);

/** What a planning run wants to do next, for the user to approve. */
export const workerProposalSchema = z.object({
  id: z.number(),
  projectId: z.number().nullable(),
  projectName: z.string().nullable(),
  runId: z.number().nullable(),
  /** The objective of the run that an approval starts. */
  summary: z.string(),
  name: z.string().nullable(),
  steps: z.array(z.string()),
  rationale: z.string().nullable(),
  type: workerProposalTypeSchema,
  target: z.string().nullable(),
  tool: z.string().nullable(),
  scopeFiles: z.array(z.string()),
  personas: z.array(z.string()),
  estimatedToolCalls: z.number().nullable(),
  status: z.enum(["pending", "approved", "rejected"]),
  feedback: z.string().nullable(),
  /** The guardrails that the plan may touch. */
  guardrailFlags: z.array(z.string()),
  consensusDiff: z.string().nullable(),
  createdAt: z.date(),
  resolvedAt: z.date().nullable(),
  executionOutcome: z.record(z.string(), z.unknown()).nullable(),
});
/**
 * Many fields are nullable rather than optional, so whoever builds a proposal must set them to
 * null explicitly instead of leaving them out.
 */
export type WorkerProposal = z.infer<typeof workerProposalSchema>;

/**
 * The project filter of the list may be omitted. An approval can carry an edited summary, while a
 * rejection must carry feedback, though an empty string satisfies the schema.
 */
export const workerProposalContracts = {
  list: defineContract({
    channel: "worker-proposal-list",
    input: z.object({ projectId: z.number().optional() }),
    output: z.array(workerProposalSchema),
  }),
  approve: defineContract({
    channel: "worker-proposal-approve",
    input: z.object({ proposalId: z.number(), editedSummary: z.string().optional() }),
    output: startedSquadRunSchema,
  }),
  reject: defineContract({
    channel: "worker-proposal-reject",
    input: z.object({ proposalId: z.number(), feedback: z.string() }),
    output: z.void(),
  }),
};
