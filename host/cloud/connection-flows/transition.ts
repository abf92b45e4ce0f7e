/*
 * Computes the next state of a connection flow from its present state and one event. The event is
 * checked against invocation and status; a refused one is reported as ignored with the old state
 * and a reason, an accepted one gives a new state. A sign-in passes through starting,
 * awaiting-return and exchanging-token to connected, and acknowledging the result leads back to
 * disconnected.
 */
import type {
  ConnectionFlowFailureReason,
  ConnectionFlowInvocationRef,
  ConnectionFlowState,
} from "#bridge/contracts/connection-flow.ts";
import { isConnectionFlowActive } from "#bridge/contracts/connection-flow.ts";
import { isSameInvocationRef } from "#bridge/shared/invocation-ref.ts";
import {
  appliedTransition,
  ignoredTransition,
  type TransitionResult,
} from "#bridge/shared/state/transition.ts";

/** What the user types where, in a device-code sign-in. */
export interface DeviceCodePrompt {
  userCode?: string;
  verificationUri?: string;
}

export type ConnectionFlowEvent = { invocationRef: ConnectionFlowInvocationRef } & (
  | { type: "start" | "return-received" | "token-exchanged" | "timeout" | "cancel" | "acknowledge" }
  | ({ type: "prepared" } & DeviceCodePrompt)
  | { type: "fail"; reason: ConnectionFlowFailureReason; message: string }
);

/**
 * Timeout is absent from exchanging-token, so a late timer cannot fail a flow whose return has
 * arrived; cancel and fail still can.
 */
const acceptedIn: Record<ConnectionFlowEvent["type"], ConnectionFlowState["status"][]> = {
  start: ["disconnected", "connected", "failed", "cancelled"],
  prepared: ["starting"],
  "return-received": ["awaiting-return"],
  "token-exchanged": ["exchanging-token"],
  timeout: ["starting", "awaiting-return"],
  cancel: ["starting", "awaiting-return", "exchanging-token"],
  fail: ["starting", "awaiting-return", "exchanging-token"],
  acknowledge: ["connected", "failed", "cancelled"],
};

export function reduceConnectionFlow(
  state: ConnectionFlowState,
  event: ConnectionFlowEvent,
): TransitionResult<ConnectionFlowState> {
  // Only an applied event raises the revision, say from 7 to 8; an ignored one leaves it.
  const reason = reasonToIgnore(state, event);
  return reason
    ? ignoredTransition(state, reason)
    : appliedTransition(stateAfter(event, state.revision + 1));
}

function reasonToIgnore(state: ConnectionFlowState, event: ConnectionFlowEvent): string | null {
  if (event.type === "start") return isConnectionFlowActive(state) ? "flow-already-active" : null;
  // A disconnected state has no invocationRef, so this must precede the comparison below.
  if (state.status === "disconnected") return "no-active-flow";
  // Drops late events of an earlier flow, even when their type would suit the present status.
  if (!isSameInvocationRef(state.invocationRef, event.invocationRef)) return "invocation-mismatch";
  return acceptedIn[event.type].includes(state.status) ? null : "invalid-in-current-state";
}

function stateAfter(event: ConnectionFlowEvent, revision: number): ConnectionFlowState {
  const { invocationRef } = event;
  // Nothing else is carried over from the old state, so the user code disappears once
  // return-received is applied.
  const flow = { revision, invocationRef, provider: invocationRef.entityKey };
  switch (event.type) {
    case "start":
      return { ...flow, status: "starting" };
    case "prepared": {
      const { userCode, verificationUri } = event;
      return { ...flow, status: "awaiting-return", userCode, verificationUri };
    }
    case "return-received":
      return { ...flow, status: "exchanging-token" };
    case "token-exchanged":
      return { ...flow, status: "connected" };
    case "timeout":
      return { ...flow, status: "failed", reason: "timeout" };
    case "cancel":
      return { ...flow, status: "cancelled" };
    case "fail":
      return { ...flow, status: "failed", reason: event.reason, message: event.message };
    default:
      // Fails to compile if an event type is added without a case above.
      event.type satisfies "acknowledge";
      return { status: "disconnected", revision };
  }
}
