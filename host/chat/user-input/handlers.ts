import { userInputContracts } from "#bridge/contracts/user-input.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { userInputService } from "./index.ts";

export function registerUserInputHandlers(): void {
  registerContractHandler(userInputContracts.respond, (_event, { requestId, response }) => {
    if (response.kind === "follow-up-dispatched") userInputService.followUpDispatched(requestId);
    else userInputService.respond(requestId, response);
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
