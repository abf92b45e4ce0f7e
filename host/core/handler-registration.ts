import { registerWindowInfrastructureHandlers } from "./windows/bootstrap/index.ts";
import { registerErrorToastReadyHandler } from "./requests/error-toast-ready.ts";
import { registerReleaseNoteHandlers } from "./requests/release-notes.ts";
import { registerClearSessionDataHandler } from "./requests/session-data.ts";
import { registerUserSettingsHandlers } from "./requests/user-settings.ts";
import { loadChatMessages } from "#host/chat/records/load-messages.ts";
import type { Shell } from "#host/desktop/types.ts";
import { readSettings } from "./settings/index.ts";

/**
 * Registers the handler of every request and one-way message, before the first window can call.
 * `shell` is there as soon as a window can ask for something.
 */
export function registerAllIpcHandlers(shell: () => Shell): void {
  registerUserSettingsHandlers({});
  registerReleaseNoteHandlers();
  registerClearSessionDataHandler(() => shell().session);
  registerErrorToastReadyHandler();
  registerWindowInfrastructureHandlers({
    openWindows: () => shell().windows(),
    isMultiWindowEnabled: () => readSettings().enableMultiWindow === true,
    loadChatMessages,
  });
}
