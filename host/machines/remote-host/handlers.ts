/*
 * Connects the three window requests of the remote machine contracts to one host. Every handler
 * passes the sender along with the payload, because the host needs to know which window a
 * subscription or dispatch belongs to.
 */
import { distributedMachineContracts } from "#bridge/contracts/distributed-machine.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import type { RemoteMachineHost } from "./remote-machine-host.ts";

export function registerDistributedMachineHandlers(host: RemoteMachineHost): void {
  const { subscribe, unsubscribe, dispatch } = distributedMachineContracts;
  registerContractHandler(subscribe, ({ sender }, address) => host.subscribe(sender, address));
  registerContractHandler(unsubscribe, ({ sender }, address) => host.unsubscribe(sender, address));
  registerContractHandler(dispatch, ({ sender }, envelope) => host.dispatch(sender, envelope));
}
