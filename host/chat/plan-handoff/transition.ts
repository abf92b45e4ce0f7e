/*
 * Decides, without side effects, how a hand-off moves from acceptance to its end. ACCEPT asks for
 * the begin command, the elapsed display for the run command, and the checkpoints of that run then
 * set the phase. Events of a run carry its handoffId and count only while it is the current one.
 */
import type {
  PlanHandoffIntent,
  PlanHandoffRequest,
  PlanHandoffSnapshot,
  PlanHandoffWindowTypes,
} from "#bridge/shared/machines/plan-handoff.ts";
import {
  appliedTransition,
  changeOrIgnore,
  ignoredTransition,
  type TransitionResult,
} from "#bridge/shared/state/transition.ts";

export type PlanHandoffPhase = PlanHandoffSnapshot["phase"];

export interface PlanHandoffState {
  intent: PlanHandoffRequest | null;
  /** The chat that carries the plan out. */
  targetChatId: number | null;
  phase: PlanHandoffPhase;
  failure: string | null;
}

type PlanHandoffHostEvent =
  /** What has become of the turn that carried the plan out. */
  | { type: "UNDONE" }
  | { type: "CARRIED_OUT" }
  | { type: "DISPLAY_ELAPSED"; handoffId: string }
  | { type: "CHECKPOINT"; handoffId: string; phase: PlanHandoffPhase; targetChatId?: number }
  | { type: "FAILED"; handoffId: string; error: string };

interface PlanHandoffCommand {
  type: "begin-handoff" | "run-handoff";
  intent: PlanHandoffRequest;
}

export interface PlanHandoffTypes extends PlanHandoffWindowTypes {
  state: PlanHandoffState;
  event: PlanHandoffIntent | PlanHandoffHostEvent;
  command: PlanHandoffCommand;
  outcome: never;
}

/**
 * In these phases no work is under way, so a new plan may be accepted and an undo or redo may
 * change the phase.
 */
const settledPhases: readonly PlanHandoffPhase[] = ["idle", "started", "failed", "cancelled"];

export function planHandoffTransition(
  state: PlanHandoffState,
  event: PlanHandoffTypes["event"],
): TransitionResult<PlanHandoffState, PlanHandoffCommand> {
  if (event.type === "ACCEPT") {
    const { intent } = event;
    // A repeated handoffId is ignored even after it has settled, so the same acceptance can't run
    // twice.
    if (state.intent?.handoffId === intent.handoffId || !settledPhases.includes(state.phase))
      return ignoredTransition(state, "already-running");
    return appliedTransition({ intent, targetChatId: null, phase: "accepted", failure: null }, [
      { type: "begin-handoff", intent },
    ]);
  }

  // While a hand-off runs, its own checkpoints decide the phase; afterwards an undo makes it
  // cancelled and a carried-out turn started.
  if (event.type === "UNDONE" || event.type === "CARRIED_OUT")
    return settledPhases.includes(state.phase)
      ? changeOrIgnore("already-known", state, {
          phase: event.type === "UNDONE" ? "cancelled" : "started",
        })
      : ignoredTransition(state, "already-running");

  const { intent } = state;
  if (intent?.handoffId !== event.handoffId) return ignoredTransition(state, "stale-handoff");
  if (event.type === "FAILED")
    return appliedTransition({ ...state, phase: "failed", failure: event.error });
  if (event.type === "CHECKPOINT") {
    // A checkpoint without a target keeps the known one: after awaiting-stream-idle with chat 7,
    // submitting still has 7.
    const { phase, targetChatId = state.targetChatId } = event;
    return appliedTransition({ intent, phase, targetChatId, failure: null });
  }
  // The phase stays accepted here; the first checkpoint of the run moves it on.
  return state.phase === "accepted"
    ? appliedTransition(state, [{ type: "run-handoff", intent }])
    : ignoredTransition(state, "stale-handoff");
}
