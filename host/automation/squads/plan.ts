// What can be read from the report of a planning run.
import { z } from "zod";
import { workerProposalTypeSchema } from "#bridge/contracts/worker-proposal.ts";
import { extractJsonObject } from "#bridge/shared/extract-json-object.ts";
import { parseJson } from "#bridge/shared/json.ts";

const texts = z.array(z.string());

const proposalPlanSchema = z
  .object({
    name: z.string(),
    target: z.string(),
    proposedAction: z.string(),
    why: z.string(),
    tool: z.string(),
    summary: z.string(),
    rationale: z.string(),
    steps: texts,
    scopeFiles: texts,
    personas: texts,
    type: workerProposalTypeSchema,
    estimatedToolCalls: z.int().nonnegative(),
  })
  .partial();

/** By the word with which each is looked up among the user's guardrails. */
const guardrailPatterns = {
  force: /force[- ]push/i,
  delete: /\bdelete\b[^.]*(?:project|app)/i,
  credential: /credential|secret|api[ -]?key|password|\.env|token/i,
};

/** A report without a usable plan still gives a proposal: its own beginning. */
export function parseProposalFromReport(report: string) {
  const plan = proposalPlanSchema.safeParse(parseJson(extractJsonObject(report) ?? "")).data;
  const name = plan?.name || plan?.proposedAction || plan?.summary || report.slice(0, 120);
  return {
    name,
    summary: plan ? name : report.slice(0, 300),
    steps: plan?.steps ?? [],
    type: plan?.type ?? "dev",
    target: plan?.target ?? null,
    rationale: plan?.why || plan?.rationale || null,
    tool: plan?.tool ?? null,
    scopeFiles: plan?.scopeFiles ?? [],
    personas: plan?.personas ?? [],
    estimatedToolCalls: plan?.estimatedToolCalls ?? null,
  };
}

/** The guardrails that a report may touch. */
export function flagGuardrails(report: string, guardrails: readonly string[]): string[] {
  return Object.entries(guardrailPatterns)
    .filter(([, pattern]) => pattern.test(report))
    .map(
      ([word]) =>
        guardrails.find((rule) => rule.toLowerCase().includes(word)) ?? `Guardrail: ${word}`,
    );
}
