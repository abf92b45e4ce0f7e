import { firstPromptSendContracts } from "#bridge/contracts/first-prompt.ts";
import { registerSendListener } from "#bridge/host/registrar.ts";
import { firstPromptCreations } from "../first-prompt-creations.ts";

/** Is notified whether a window keeps what its first prompt has created. */
export function registerFirstPromptSendHandlers(): void {
  registerSendListener(firstPromptSendContracts.commitCreation, (_event, { operationId }) =>
    firstPromptCreations.commit(operationId),
  );
  registerSendListener(firstPromptSendContracts.cancelCreation, (_event, { operationId }) =>
    firstPromptCreations.cancelAndLog(operationId),
  );
}
