/*
 * Bundles the core request handlers into a subsystem with one method that registers them and one
 * that disposes of what they hold. Creating it registers nothing: it only works out the telemetry
 * address and makes the speech object, which the speech handlers and `dispose` then share. The
 * shell is passed on as a function and called inside the callbacks, so registration itself does
 * not need the shell to exist here. Requests that depend on settings or on a running app look
 * these up when they are called.
 */
import { analyticsScriptUrl } from "#bridge/shared/analytics.ts";
import { preconditionError } from "#bridge/shared/errors.ts";
import { registerOpenFilePath } from "#host/apps/requests/open-file-path.ts";
import { loadChatBacklog } from "#host/chat/records/load-messages.ts";
import { registerDebugHandlers } from "#host/core/diagnostics/debug/index.ts";
import type { DebugSources } from "#host/core/diagnostics/debug/sources.ts";
import { applicationVersion } from "#host/core/project-files.ts";
import { registerErrorToastReadyHandler } from "#host/core/requests/error-toast-ready.ts";
import { registerOpenExternalUrl } from "#host/core/requests/open-external-url.ts";
import { registerReleaseNoteHandlers } from "#host/core/requests/release-notes.ts";
import { registerClearSessionDataHandler } from "#host/core/requests/session-data.ts";
import { registerShowItemInFolder } from "#host/core/requests/show-item-in-folder.ts";
import { registerUploadHandlers } from "#host/core/requests/signed-url-upload.ts";
import { registerSpeechHandlers } from "#host/core/requests/speak-text.ts";
import {
  registerUserSettingsHandlers,
  type UserSettingsServices,
} from "#host/core/requests/user-settings.ts";
import { registerWindowControlHandlers } from "#host/core/requests/window-controls.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { SystemSpeech } from "#host/core/speech.ts";
import { registerWindowInfrastructureHandlers } from "#host/core/windows/bootstrap/index.ts";
import type { Shell } from "#host/desktop/types.ts";
import { findOpenQuestion, runningApps } from "#host/runner/servers/running-apps.ts";
import type { Subsystem } from "#host/core/subsystem.ts";

/**
 * The three fields left out of `debug` are not the caller's to give: `registerHandlers` fills them
 * in from the shell, the application's version and the analytics project.
 */
interface CoreServices extends UserSettingsServices {
  shell(): Shell;
  debug: Omit<DebugSources, "shell" | "version" | "telemetryUrl">;
}

/** Settings, windows, diagnostics, and the links and files that the operating system opens. */
export function createCoreSubsystem(services: CoreServices): Subsystem {
  const { shell, debug } = services;
  // A variable that is unset or holds only spaces counts as no project, and the telemetry address
  // then stays empty instead of being built from a blank name.
  const analyticsProject = process.env.VITE_MORVINT_ANALYTICS_PROJECT?.trim();
  const telemetryUrl = analyticsProject ? analyticsScriptUrl(analyticsProject) : "";
  const speech = new SystemSpeech();
  return {
    registerHandlers() {
      registerUserSettingsHandlers(services);
      registerOpenExternalUrl(shell);
      registerShowItemInFolder(shell);
      registerOpenFilePath(shell);
      registerReleaseNoteHandlers();
      registerClearSessionDataHandler(async (appId) => {
        // The address is known only while the app has an entry with a proxy in `runningApps`.
        // Without one the request fails before anything is cleared, since stored data is kept by
        // origin and an app id alone does not tell which origin to clear.
        const url = runningApps.get(appId)?.proxy?.url;
        if (!url) throw preconditionError("Start the app first: its data belongs to its address.");
        await shell().session.clearOrigin(url);
      });
      registerErrorToastReadyHandler();
      registerWindowInfrastructureHandlers({
        openWindows: () => shell().windows(),
        // Read at each call, so a changed setting counts without registering again. The strict
        // comparison makes an absent value mean off.
        isMultiWindowEnabled: () => readSettings().enableMultiWindow === true,
        loadChatBacklog,
        findOpenQuestion,
      });
      registerSpeechHandlers(speech);
      registerWindowControlHandlers(() => shell().windows());
      registerUploadHandlers();
      // The named fields come after the spread, so they would win over fields of the same name in
      // `debug`.
      registerDebugHandlers({ ...debug, shell, version: applicationVersion, telemetryUrl });
    },
    dispose: () => speech.dispose(),
  };
}
