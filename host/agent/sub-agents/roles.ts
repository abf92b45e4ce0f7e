const subAgentRoles = [
  "explorer",
  "executor",
  "tester",
  "debugger",
  "reviewer",
  "architect",
  "verifier",
] as const;
export type SubAgentRole = (typeof subAgentRoles)[number];

export interface SubAgentRoleBudget {
  /** In tokens. */
  contextBudget: number;
  /** The limit of one answer, reasoning and written files included. */
  outputBudget: number;
  /** In model steps. */
  executionBudget: number;
}

export const subAgentRoleBudgets: Record<SubAgentRole, SubAgentRoleBudget> = {
  explorer: { contextBudget: 6000, outputBudget: 4000, executionBudget: 8 },
  executor: { contextBudget: 16000, outputBudget: 16000, executionBudget: 20 },
  tester: { contextBudget: 8000, outputBudget: 4000, executionBudget: 10 },
  debugger: { contextBudget: 16000, outputBudget: 16000, executionBudget: 20 },
  reviewer: { contextBudget: 8000, outputBudget: 6000, executionBudget: 8 },
  architect: { contextBudget: 12000, outputBudget: 8000, executionBudget: 8 },
  verifier: { contextBudget: 6000, outputBudget: 4000, executionBudget: 8 },
};

/** A missing or unknown role runs as executor. */
export function toSubAgentRole(name: string | undefined): SubAgentRole {
  return subAgentRoles.find((role) => role === name) ?? "executor";
}

export function isEditingSubAgentRole(role: SubAgentRole): boolean {
  return role === "executor" || role === "debugger";
}

export function isCommandSubAgentRole(role: SubAgentRole): boolean {
  return isEditingSubAgentRole(role) || role === "tester" || role === "verifier";
}

export type SubAgentModelTier = "fast" | "strong";

export function subAgentModelTier(role: SubAgentRole): SubAgentModelTier {
  return isEditingSubAgentRole(role) || role === "architect" ? "strong" : "fast";
}

/** The characters of one tool result: a quarter of the context, at four characters a token. */
export function subAgentTextCap(contextBudget: number): number {
  return Math.max(800, Math.floor(contextBudget * 4 * 0.25));
}
