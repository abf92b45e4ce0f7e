/*
 * Drives a sign-in that takes place outside the app. The start mutation registers a flow, then
 * opens the provider's page with that flow's id as state; the outcome comes back through
 * useConnectionFlow as a new flowState. Once the flow is no longer active, an effect reports that
 * state and acknowledges it. The buttons render from the returned flags and callbacks.
 */
import { useMutation, useQuery } from "@tanstack/react-query";
import { useEffect, useEffectEvent, useRef } from "react";
import type { ConnectionFlowState } from "#bridge/contracts/connection-flow.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useConnectionFlow, useConnectionFlowReturn } from "../use-connection-flow.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import type { DatabaseProvider } from "#ui/base/state/integrations.ts";
import { showError, showWarning } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

export type SignIn = ReturnType<typeof useSignIn>;

/** Signs in on the provider's page in the system's browser, and reports how that ends. */
export function useSignIn(
  provider: DatabaseProvider,
  steps: {
    /** Stands in for the page in test mode. */
    fakeConnect(): Promise<unknown>;
    /** The flow is acknowledged only after this. */
    onConnected(): Promise<unknown>;
  },
) {
  const { t } = useTranslator("home");
  const isTestMode = useSettings().settings?.isTestMode;
  const { flowState, isFlowActive, flows } = useConnectionFlow(provider);
  // data stays undefined until the pages have loaded, which is neither null nor a usable page:
  // until then the sign-in can't start outside test mode, yet isn't called unavailable.
  const page = useQuery({
    queryKey: queryKeys.signInPages,
    queryFn: () => ipcClient.connectionFlow.getSignInPages(),
  }).data?.[provider];

  const start = useMutation({
    async mutationFn() {
      const { invocationRef, started } = await flows.start(provider);
      // Without a started flow there is nothing to wait for, so no page opens.
      if (!started) return;
      // A relay that gives the state back proves that the tokens belong to this sign-in.
      const url = `${page}?${new URLSearchParams({ state: invocationRef.operationId }).toString()}`;
      try {
        await (isTestMode ? steps.fakeConnect() : ipcClient.system.openExternalUrl(url));
      } catch (error) {
        // With no page open the flow could not finish, so it is cancelled before the error goes on
        // to onError for the toast.
        await flows.cancel(provider, invocationRef);
        throw error;
      }
    },
    onError: (error) => showError(errorMessage(error)),
  });

  const reportedRevision = useRef(0);
  const reportOutcome = useEffectEvent(async (state: ConnectionFlowState) => {
    if (state.status === "disconnected" || reportedRevision.current === state.revision) return;
    // Noted before the first await, so another run of the effect for the same revision returns
    // early instead of reporting twice.
    reportedRevision.current = state.revision;
    try {
      if (state.status === "connected") await steps.onConnected();
      // Returning here still runs the finally block, so a connected or cancelled flow is
      // acknowledged too, as is one whose onConnected throws.
      if (state.status !== "failed" || state.reason === "user_cancelled") return;
      if (state.reason === "timeout") showWarning(t(`integrations.${provider}.signInTimedOut`));
      else showError(state.message ?? t(`integrations.${provider}.connectFailed`));
    } finally {
      await flows.acknowledge(provider, state.invocationRef);
    }
  });
  useEffect(() => {
    if (!isFlowActive) reportOutcome(flowState).catch(console.error);
  }, [flowState, isFlowActive]);
  useConnectionFlowReturn(provider, () => void steps.onConnected());

  return {
    provider,
    isActive: isFlowActive,
    canStart: Boolean(isTestMode || page) && !isFlowActive,
    /** This installation has no OAuth relay. */
    isUnavailable: page === null && !isTestMode,
    start: () => start.mutate(),
    cancel: () => {
      if (flowState.status !== "disconnected")
        flows.cancel(provider, flowState.invocationRef).catch(showError);
    },
  };
}
