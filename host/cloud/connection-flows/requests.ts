/*
 * Registers the handlers for the connection-flow contracts, which pass each request on to the
 * shared controller, the flow starter or the sign-in pages. Starting and acknowledging first
 * compare the revision the caller expects with the current one, so a request based on an outdated
 * state is refused. Cancelling carries no revision and names its invocation instead.
 */
import {
  connectionFlowContracts,
  type ConnectionFlowProvider,
} from "#bridge/contracts/connection-flow.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { signInPage } from "../oauth-relay.ts";
import { connectionFlowController, startConnectionFlow } from "./flows.ts";

export function registerConnectionFlowHandlers(): void {
  const { start, cancel, acknowledge, getStates, getSignInPages } = connectionFlowContracts;

  registerContractHandler(start, (_event, { provider, appId, expectedRevision }) => {
    assertCurrent(provider, expectedRevision, "start");
    return startConnectionFlow(provider, appId ?? null);
  });
  registerContractHandler(cancel, (_event, { provider, invocationRef }) => {
    connectionFlowController.cancel(provider, invocationRef);
  });
  registerContractHandler(acknowledge, (_event, { provider, invocationRef, expectedRevision }) => {
    assertCurrent(provider, expectedRevision, "acknowledgement");
    connectionFlowController.acknowledge(provider, invocationRef);
  });
  registerContractHandler(getStates, () => connectionFlowController.getSnapshot());
  registerContractHandler(getSignInPages, () => ({
    supabase: signInPage("supabase"),
    neon: signInPage("neon"),
  }));
}

/**
 * Must run before the flow is touched: the Conflict error leaves the handler, so a stale request
 * neither starts nor acknowledges anything.
 */
function assertCurrent(provider: ConnectionFlowProvider, revision: number, step: string): void {
  if (connectionFlowController.isCurrent(provider, revision)) return;
  throw new VelkrinStudioError(
    `Connection flow changed before ${provider} ${step} was admitted.`,
    ErrorKind.Conflict,
  );
}
