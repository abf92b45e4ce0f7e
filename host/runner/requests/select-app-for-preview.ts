/*
 * Remembers for each window which app its preview shows: a request stores the choice under the
 * sender's id, and two callbacks of the window registry clear it again.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { createLogger } from "#host/base/logging.ts";
import { setSelectedRuntimeApp } from "../servers/idle-collection.ts";

const log = createLogger("app_handlers");

export function registerSelectAppForPreview(): void {
  registerContractHandler(appContracts.selectAppForPreview, ({ sender }, { appId }) => {
    log.debug(appId === null ? "No app selected for preview" : `App ${appId} selected for preview`);
    // Comes first because the choice stored next is otherwise cleared only by a request with null.
    windowRegistry.ensureRegistered(sender);
    setSelectedRuntimeApp(sender.id, appId);
  });
  const deselect = (windowId: number) => setSelectedRuntimeApp(windowId, null);
  windowRegistry.onUnregister(deselect);
  windowRegistry.onDocumentEnded(deselect);
}
