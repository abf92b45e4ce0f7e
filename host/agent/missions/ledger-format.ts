// What the reader and the writer of a ledger agree on.
import type { HitlPolicy } from "#bridge/contracts/mission.ts";

export const defaultManager = "Lead-Strategist";

export const policyHeaderKeys = {
  enabled: "HITL_ENABLED",
  blockExternalCommunication: "HITL_EXTERNAL_COMMUNICATION",
  blockGitPush: "HITL_GIT_PUSH",
  blockFinancialSpend: "HITL_FINANCIAL_SPEND",
  blockDestructiveFs: "HITL_DESTRUCTIVE_FS",
} satisfies Record<keyof HitlPolicy, string>;

/** The file holds no ids: a milestone is known by its position. */
export const milestoneIdAt = (index: number): string => `milestone-${index + 1}`;

export function historyEntry(actor: string, text: string): string {
  return `[${new Date().toISOString()}] [${actor}] ${text}`;
}
