import { appServicesForChats } from "#host/apps/chat-services.ts";
import { registerFirstPromptSendHandlers } from "#host/apps/requests/first-prompt.ts";
import { loadChatMessages } from "#host/chat/records/load-messages.ts";
import { registerChatHandlers } from "#host/chat/requests/index.ts";
import type { Shell } from "#host/desktop/types.ts";
import { remoteMachineHost } from "#host/machines/registry.ts";
import { registerDistributedMachineHandlers } from "#host/machines/remote-host/handlers.ts";
import { registerErrorToastReadyHandler } from "./requests/error-toast-ready.ts";
import { registerReleaseNoteHandlers } from "./requests/release-notes.ts";
import { registerClearSessionDataHandler } from "./requests/session-data.ts";
import { registerShellHandlers } from "./requests/shell-handlers.ts";
import { registerSpeechHandlers } from "./requests/speak-text.ts";
import { registerUserSettingsHandlers } from "./requests/user-settings.ts";
import { readSettings } from "./settings/index.ts";
import type { SystemSpeech } from "./speech.ts";
import { registerWindowInfrastructureHandlers } from "./windows/bootstrap/index.ts";

/**
 * Registers the handler of every request and one-way message, before the first window can call.
 * `shell` is there as soon as a window can ask for something.
 */
export function registerAllIpcHandlers({
  shell,
  speech,
}: {
  shell(): Shell;
  speech: SystemSpeech;
}): void {
  registerChatHandlers(appServicesForChats);
  registerUserSettingsHandlers({});
  registerShellHandlers(shell);
  registerReleaseNoteHandlers();
  registerClearSessionDataHandler(() => shell().session);
  registerErrorToastReadyHandler();
  registerFirstPromptSendHandlers();
  registerWindowInfrastructureHandlers({
    openWindows: () => shell().windows(),
    isMultiWindowEnabled: () => readSettings().enableMultiWindow === true,
    loadChatMessages,
  });
  registerDistributedMachineHandlers(remoteMachineHost);
  registerSpeechHandlers(speech);
}
