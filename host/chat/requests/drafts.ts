/*
 * Connects the two draft requests to the stored drafts. The session is taken from the window that
 * sends the request and not from its data, so a window saves under its own session.
 */
import { chatContracts } from "#bridge/contracts/chat.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { getWindowInfrastructure } from "#host/core/windows/window-infrastructure.ts";
import { saveDraft, takeDrafts } from "../records/drafts.ts";

/** Stores what the user has written and not sent, over reloads, crashes and restarts. */
export function registerDraftHandlers(): void {
  // Without a window infrastructure the list is empty, and no other session counts as restorable.
  registerContractHandler(chatContracts.getDrafts, ({ sender }) =>
    takeDrafts(
      windowRegistry.ensureRegistered(sender),
      getWindowInfrastructure()?.restorableWindowSessionIds() ?? [],
    ),
  );
  registerContractHandler(chatContracts.saveDraft, ({ sender }, draft) =>
    saveDraft(windowRegistry.ensureRegistered(sender), draft),
  );
}
