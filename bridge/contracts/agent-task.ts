import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";

/** A task that the agent handed to a sub-agent, with the figures of its latest result. */
const agentTaskSummarySchema = z.object({
  id: z.string(),
  role: z.string(),
  description: z.string(),
  status: z.enum(["pending", "running", "completed", "failed", "partial", "blocked"]),
  /** The tasks that it waits for. */
  dependencies: z.array(z.string()),
  model: z.string().nullable(),
  inputTokens: z.number().nullable(),
  outputTokens: z.number().nullable(),
  costUsd: z.number().nullable(),
  resultStatus: z.string().nullable(),
  notes: z.string().nullable(),
  cached: z.boolean().nullable(),
  createdAt: z.date(),
  updatedAt: z.date(),
});
export type AgentTaskSummary = z.infer<typeof agentTaskSummarySchema>;

export const agentTaskContracts = {
  listForChat: defineContract({
    channel: "agent-task-list-for-chat",
    input: z.object({ chatId: z.number() }),
    output: z.array(agentTaskSummarySchema),
  }),
};
