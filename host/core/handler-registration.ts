import { appServicesForChats } from "#host/apps/chat-services.ts";
import { registerAppBlueprintHandlers } from "#host/apps/requests/app-blueprints/index.ts";
import { registerAppCollectionHandlers } from "#host/apps/requests/app-collections/index.ts";
import { registerAppEnvVarHandlers } from "#host/apps/requests/app-env-vars/index.ts";
import { registerCustomAppsFolderHandlers } from "#host/apps/requests/apps-folder/index.ts";
import { registerCapacitorHandlers } from "#host/apps/requests/capacitor/index.ts";
import { registerChatProjectHandlers } from "#host/apps/requests/chat-project/index.ts";
import { registerProblemsHandlers } from "#host/apps/requests/check-problems.ts";
import { registerFileManagerHandlers } from "#host/apps/requests/file-manager/index.ts";
import { registerFirstPromptSendHandlers } from "#host/apps/requests/first-prompt.ts";
import { registerAppHandlers } from "#host/apps/requests/index.ts";
import { registerImportHandlers } from "#host/apps/requests/import/index.ts";
import { registerPromptHandlers } from "#host/apps/requests/prompts/index.ts";
import { registerSymlinkHandlers } from "#host/apps/requests/symlinks/index.ts";
import { registerThemeHandlers } from "#host/apps/requests/themes/index.ts";
import { registerAppUpgradeHandlers } from "#host/apps/requests/upgrades/index.ts";
import { loadChatMessages } from "#host/chat/records/load-messages.ts";
import { registerChatHandlers } from "#host/chat/requests/index.ts";
import { withResolvedEffortLevel } from "#bridge/shared/model-effort.ts";
import type { Shell } from "#host/desktop/types.ts";
import { remoteMachineHost } from "#host/machines/registry.ts";
import { registerDistributedMachineHandlers } from "#host/machines/remote-host/handlers.ts";
import { registerDebugHandlers } from "./diagnostics/debug/index.ts";
import { applicationVersion } from "./project-files.ts";
import { registerErrorToastReadyHandler } from "./requests/error-toast-ready.ts";
import { registerReleaseNoteHandlers } from "./requests/release-notes.ts";
import { registerClearSessionDataHandler } from "./requests/session-data.ts";
import { registerShellHandlers } from "./requests/shell-handlers.ts";
import { registerSpeechHandlers } from "./requests/speak-text.ts";
import { registerUploadHandlers } from "./requests/signed-url-upload.ts";
import { registerWindowControlHandlers } from "./requests/window-controls.ts";
import { registerUserSettingsHandlers } from "./requests/user-settings.ts";
import { readSettings } from "./settings/index.ts";
import { quitRelaunchRequest } from "./shutdown.ts";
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
  registerAppHandlers({
    shell,
    applicationVersion: () => applicationVersion,
    restart: () => {
      quitRelaunchRequest.request({});
      shell().quit();
    },
  });
  registerChatHandlers(appServicesForChats);
  registerFileManagerHandlers();
  registerSymlinkHandlers();
  registerCustomAppsFolderHandlers(shell);
  registerProblemsHandlers();
  registerImportHandlers(shell);
  registerAppUpgradeHandlers();
  registerCapacitorHandlers();
  registerAppEnvVarHandlers();
  registerPromptHandlers();
  registerAppBlueprintHandlers();
  registerAppCollectionHandlers();
  registerChatProjectHandlers(shell);
  registerThemeHandlers();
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
  registerWindowControlHandlers(() => shell().windows());
  registerUploadHandlers();
  registerDebugHandlers({
    shell,
    version: applicationVersion,
    telemetryUrl: "",
    pnpmEnv: () => process.env,
    runningApps: () => [],
    resolveSelectedModel: async ({ selectedModel }) =>
      withResolvedEffortLevel({
        model: selectedModel,
        catalogModel: undefined,
        preferredEffortLevel: undefined,
      }),
    extractCodebase: async () => "This version leaves the app's code out of reports.",
  });
}
