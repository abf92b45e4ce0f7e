/*
 * Puts the apps subsystem together from the services it is given. Creating it hands the git code
 * the test for app folders; the returned object then registers the request handlers and starts the
 * upkeep when its caller asks for that. Starting runs two steps in order and launches five tasks
 * that nobody waits for, so start returns while they may still be at work.
 */
import { createLogger } from "#host/base/logging.ts";
import type { Subsystem } from "#host/core/subsystem.ts";
import { recognizeApps } from "#host/git/repository-programs.ts";
import { ensureDefaultChatProject } from "./default-chat-project.ts";
import { followHome } from "./follow-home.ts";
import { recoverProjectFolders } from "./folders/recover.ts";
import { scrubGitRemoteTokens } from "./maintenance/git-remotes.ts";
import { clearOldChanges } from "./maintenance/old-changes.ts";
import { cleanupOldMedia } from "./maintenance/old-media.ts";
import { dropOldSnapshots } from "./maintenance/old-snapshots.ts";
import { isFolderOfApp } from "./names.ts";
import { registerAppBlueprintHandlers } from "./requests/app-blueprints.ts";
import { registerAppCollectionHandlers } from "./requests/app-collections.ts";
import { registerAppEnvVarHandlers } from "./requests/app-env-vars.ts";
import { registerCustomAppsFolderHandlers } from "./requests/apps-folder.ts";
import { registerCapacitorHandlers } from "./requests/capacitor.ts";
import { registerChatProjectHandlers } from "./requests/chat-project.ts";
import { registerProblemsHandlers, type TypeChecks } from "./requests/check-problems.ts";
import { registerFileManagerHandlers } from "./requests/file-manager.ts";
import { registerFirstPromptSendHandlers } from "./requests/first-prompt.ts";
import { registerAppHandlers } from "./requests/index.ts";
import { registerImportHandlers } from "./requests/import.ts";
import { registerPromptHandlers } from "./requests/prompts.ts";
import { registerSymlinkHandlers } from "./requests/symlinks.ts";
import { registerThemeHandlers } from "./requests/themes.ts";
import { registerAppUpgradeHandlers } from "./requests/upgrades.ts";
import { registerVisualEditingHandlers } from "./requests/visual-editing.ts";
import type { AppServices } from "./services.ts";
import type { AppToolchain } from "./upgrades/toolchain.ts";

const logger = createLogger("main");

/** Apps and chat projects: their rows, folders and files. */
export function createAppsSubsystem(
  services: AppServices & { toolchain: AppToolchain; typeChecks: TypeChecks },
): Subsystem {
  // Taken out of their object, shell and tellRunningApp are later called without it, so their
  // implementations must not rely on `this`.
  const { shell, tellRunningApp, toolchain, typeChecks } = services;
  // Done at creation, so it is in place before the caller can register handlers or call start.
  recognizeApps(isFolderOfApp);
  return {
    registerHandlers() {
      registerAppHandlers(services);
      registerFileManagerHandlers(services);
      registerSymlinkHandlers();
      // Gets the function itself, not its result, so that creating the subsystem doesn't call
      // shell.
      registerCustomAppsFolderHandlers(shell);
      registerProblemsHandlers(typeChecks);
      registerImportHandlers(shell);
      registerAppUpgradeHandlers(services);
      registerCapacitorHandlers(toolchain);
      registerAppEnvVarHandlers(tellRunningApp);
      registerPromptHandlers();
      registerAppBlueprintHandlers();
      registerAppCollectionHandlers();
      registerChatProjectHandlers(shell);
      registerThemeHandlers();
      registerVisualEditingHandlers(services);
      registerFirstPromptSendHandlers();
    },
    start() {
      // One try covers both steps: when followHome throws, ensureDefaultChatProject is skipped.
      // The error is logged and not passed on, so the tasks below start in either case.
      try {
        followHome();
        ensureDefaultChatProject();
      } catch (error) {
        logger.error("Failed to ensure default chat project", error);
      }
      // What follows takes its time and logs its own failures.
      void recoverProjectFolders();
      // These tasks overlap, since none waits for the one before; one that needs another's result
      // would have to be chained to it. `void` drops the promise, so a task added here must catch
      // its own errors, or its rejection goes unhandled.
      void cleanupOldMedia();
      void scrubGitRemoteTokens();
      void clearOldChanges();
      void dropOldSnapshots();
    },
  };
}
