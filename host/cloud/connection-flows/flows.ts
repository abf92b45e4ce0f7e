import {
  connectionFlowEvents,
  type ConnectionFlowFailureReason,
  type ConnectionFlowInvocationRef,
  type ConnectionFlowProvider,
  isConnectionFlowActive,
} from "#bridge/contracts/connection-flow.ts";
import { broadcastToWindows } from "#bridge/host/broadcast.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { ConnectionFlowController } from "./controller.ts";

const logger = createLogger("connection_flow");

/**
 * Drives the sign-in of a provider in the background. It moves the flow on with the controller's
 * `markPrepared`, reports failures with `fail`, and stops when `signal` aborts: the flow has ended
 * then, or the host quits.
 */
export type ConnectionFlowStarter = (flow: {
  invocationRef: ConnectionFlowInvocationRef;
  appId: number | null;
  signal: AbortSignal;
}) => void;

const starters = new Map<ConnectionFlowProvider, ConnectionFlowStarter>();
const runningStarters = new Map<ConnectionFlowProvider, AbortController>();

export const connectionFlowController = new ConnectionFlowController((provider, state) => {
  if (!isConnectionFlowActive(state)) runningStarters.get(provider)?.abort();
  broadcastToWindows(connectionFlowEvents.stateChanged.channel, { provider, state });
});

export function registerConnectionFlowStarter(
  provider: ConnectionFlowProvider,
  starter: ConnectionFlowStarter,
): void {
  starters.set(provider, starter);
}

/** Without a starter, the window opens the provider's page and a deep link brings the tokens. */
export function startConnectionFlow(provider: ConnectionFlowProvider, appId: number | null) {
  const { invocationRef, started } = connectionFlowController.start(provider);
  const starter = starters.get(provider);
  if (started && starter) {
    const running = new AbortController();
    runningStarters.set(provider, running);
    starter({ invocationRef, appId, signal: running.signal });
  } else if (started) connectionFlowController.markPrepared(provider, invocationRef);
  return { invocationRef, started, state: connectionFlowController.getState(provider) };
}

/** Any web page can send a return: only the one that a sign-in waits for counts by itself. */
export function isReturnExpected(
  provider: ConnectionFlowProvider,
  returnedState: string | null,
): boolean {
  const flow = connectionFlowController.getState(provider);
  if (flow.status !== "awaiting-return") return false;
  return returnedState === null || returnedState === flow.invocationRef.operationId;
}

/**
 * Saves a provider's tokens, also when no flow waits for them. A claimed failure is in the flow's
 * state; any other is for the caller to report.
 */
export async function finishConnectionFlowReturn(
  provider: ConnectionFlowProvider,
  saveTokens: () => Promise<void> | void,
  {
    failureReason = "token_invalid",
    expectedInvocationRef,
  }: {
    failureReason?: ConnectionFlowFailureReason;
    expectedInvocationRef?: ConnectionFlowInvocationRef;
  } = {},
): Promise<{ ok: true; claimed: boolean } | { ok: false; claimed: boolean; error: unknown }> {
  const flow = connectionFlowController.claimReturn(provider, expectedInvocationRef);
  const claimed = flow !== undefined;
  try {
    await saveTokens();
  } catch (error) {
    if (flow) connectionFlowController.fail(provider, flow, failureReason, errorMessage(error));
    return { ok: false, claimed, error };
  }
  if (flow) connectionFlowController.completeTokenExchange(provider, flow);
  else {
    logger.info(`[${provider}] unsolicited OAuth return processed (no active flow)`);
    broadcastToWindows(connectionFlowEvents.unsolicitedReturn.channel, { provider });
  }
  publishInvalidations([{ family: "provider-status", provider }]);
  return { ok: true, claimed };
}

export function disposeConnectionFlows(): void {
  connectionFlowController.dispose();
  for (const running of runningStarters.values()) running.abort();
}
