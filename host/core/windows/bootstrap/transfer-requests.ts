/*
 * Registers the requests by which a chat tab moves from one window to another. Each handler turns
 * the sender into its registered session and acts under that, so the request itself does not say
 * which window is speaking. A transfer begins only after the chat and the tab's ownership have
 * been checked; the coordinator then carries it through adoption, rejection and acknowledgement by
 * its transferId.
 */
import { windowInfrastructureContracts } from "#bridge/contracts/window-infrastructure.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { chatTabTransferCoordinator as transfers } from "./chat-tab-transfer.ts";
import { findAppIdOf } from "./entities.ts";

/** The steps by which two windows hand over a chat tab. */
export function registerChatTabTransferHandlers(): void {
  const contracts = windowInfrastructureContracts;

  registerContractHandler(
    contracts.beginChatTabTransfer,
    ({ sender }, { transferId, payload, tabs }) => {
      const { appId, chatId, tabInstanceId } = payload;
      // The payload's appId is only a claim. A chat that is not found fails here as well, since
      // the lookup then gives undefined.
      if (findAppIdOf({ kind: "chat", id: chatId }) !== appId)
        throw new VelkrinStudioError("Chat not found", ErrorKind.NotFound);
      const source = windowRegistry.ensureRegistered(sender);
      // Comes before `begin`, so that a refused request leaves no transfer behind.
      if (!windowRegistry.refreshChatTabOwnershipForTransfer(source, tabs, chatId, tabInstanceId))
        throw new VelkrinStudioError(
          "The source window does not own this chat tab",
          ErrorKind.Precondition,
        );
      transfers.begin(transferId, source, payload);
      return { transferId };
    },
  );
  registerContractHandler(contracts.adoptChatTabTransfer, ({ sender }, { transferId }) =>
    transfers.adopt(windowRegistry.ensureRegistered(sender), transferId),
  );
  registerContractHandler(contracts.rejectChatTabTransfer, ({ sender }, { transferId }) => ({
    aborted: transfers.reject(windowRegistry.ensureRegistered(sender), transferId),
  }));
  registerContractHandler(contracts.acknowledgeChatTabTransfer, ({ sender }, { transferId }) =>
    transfers.acknowledge(windowRegistry.ensureRegistered(sender), transferId),
  );
  registerContractHandler(contracts.confirmSourceChatTabRemoval, ({ sender }, tab) => {
    const source = windowRegistry.ensureRegistered(sender);
    // The coordinator goes first: if it throws, the registry still counts the tab as the source
    // window's.
    transfers.confirmSourceRemoval(source, tab);
    windowRegistry.removeOwnedChatTab(source, tab.chatId, tab.tabInstanceId);
  });
}
