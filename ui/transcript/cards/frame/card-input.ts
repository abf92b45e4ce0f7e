import type { TagAttributes } from "#bridge/shared/response-tags/parser.ts";

export type CardState = "pending" | "finished" | "aborted" | "error" | "warning";

/**
 * Before a call begins, it is "asking" the user, or "waiting" for another one. Two ends of a call are
 * neither a success nor a failure: it was "skipped", since the user or one of his rules did not let it
 * run, or gave no answer; or it was "cut" off together with its answer.
 */
export type CallState = CardState | "asking" | "waiting" | "skipped" | "cut";

/** What every card receives of its tag. */
export interface CardInput {
  /** The tag's attributes, under their own names. */
  properties: TagAttributes;
  content: string;
  state: CardState;
}

const explicitStates = new Map<string | undefined, CardState>([
  ["pending", "pending"],
  ["in-progress", "pending"],
  ["finished", "finished"],
  ["aborted", "aborted"],
  ["error", "error"],
  ["warning", "warning"],
]);

/** A tag that was never closed runs while its answer streams, and was cut off after that. */
export function resolveCardState({
  isStreaming,
  inProgress,
  explicitState,
}: {
  isStreaming: boolean;
  inProgress: boolean;
  explicitState?: string;
}): CardState {
  const openState = isStreaming ? "pending" : "aborted";
  return explicitStates.get(explicitState) ?? (inProgress ? openState : "finished");
}
