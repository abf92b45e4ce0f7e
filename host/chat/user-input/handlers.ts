import { userInputContracts } from "#bridge/contracts/user-input.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { streamsOfChat } from "../turns/running-streams.ts";
import { userInputService } from "./index.ts";

export function registerUserInputHandlers(): void {
  registerContractHandler(userInputContracts.respond, (_event, { requestId, response }) => {
    if (response.kind === "follow-up-dispatched") userInputService.followUpDispatched(requestId);
    else userInputService.respond(requestId, response);
    // An integration is usually completed after its turn, whose end would make the follow-up due.
    for (const { status, descriptor } of userInputService.getPending())
      if (status === "armed" && streamsOfChat(descriptor.chatId).length === 0)
        userInputService.streamFinished(descriptor.chatId);
  });
  registerContractHandler(userInputContracts.getPending, ({ sender }) => {
    // From now on the window receives every change of this list.
    windowRegistry.ensureRegistered(sender);
    return userInputService.getPending();
  });
  registerContractHandler(userInputContracts.rejectFollowUp, (_event, { requestId }) =>
    userInputService.followUpRejected(requestId),
  );
}
