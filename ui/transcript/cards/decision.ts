import { createContext } from "react";
import type { ChatMessage } from "#bridge/contracts/chat.ts";

/** Nobody can approve what is "passed": the chat has gone on, or the answer is still being carried out. */
type Decision = "approved" | "rejected" | "waits" | "passed";

/** What became of the changes that the answer of a card proposes. */
export const DecisionContext = createContext<Decision | null>(null);

/** Without its end nothing of it is carried out. */
const change =
  /<(velkrin-studio-(?:write|search-replace|rename|delete|copy|add-dependency|execute-sql))[\s>][^]*?<\/\1>/;

/** Null for an answer that proposes nothing: the agent makes its changes itself, and a plan has its own buttons. */
export function decisionOf(
  { approvalState, commitHash, content }: ChatMessage,
  canApprove: boolean,
): Decision | null {
  if (!change.test(content)) return null;
  // Old answers have a version, but no state.
  if (approvalState || commitHash) return approvalState ?? null;
  return canApprove ? "waits" : "passed";
}
