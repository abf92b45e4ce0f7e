import { atom, useAtomValue } from "jotai";
import { useEffect, useEffectEvent, useSyncExternalStore } from "react";
import {
  type ConnectionFlowProvider,
  isConnectionFlowActive,
} from "#bridge/contracts/connection-flow.ts";
import { ConnectionFlowStore } from "./connection-flow-store.ts";

const connectionFlowStoreAtom = atom(() => new ConnectionFlowStore());

/** The sign-in with one provider; `flows` starts, cancels and acknowledges it. */
export function useConnectionFlow(provider: ConnectionFlowProvider) {
  const flows = useAtomValue(connectionFlowStoreAtom);
  const flowState = useSyncExternalStore(flows.subscribe, () => flows.getState(provider));
  return { flowState, isFlowActive: isConnectionFlowActive(flowState), flows };
}

/** Calls `handler` when a sign-in completes that no flow was waiting for. */
export function useConnectionFlowReturn(provider: ConnectionFlowProvider, handler: () => void) {
  const flows = useAtomValue(connectionFlowStoreAtom);
  const onReturn = useEffectEvent(handler);
  useEffect(() => flows.onUnsolicitedReturn(provider, () => onReturn()), [flows, provider]);
}
