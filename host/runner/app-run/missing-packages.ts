import { workInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { gitFileAtCommit } from "#host/git/history.ts";
import { lacksPackages } from "../pnpm/installed-packages.ts";
import { runningApps } from "../servers/running-apps.ts";
import { appRunController } from "./controller.ts";

const log = createLogger("app_run");

/**
 * For whoever gives an app other files, as those of another version: a running app that lacks packages of
 * theirs is started again, which installs them. With a commit that is still to be checked out, the page
 * never shows it without them. Returns whether any are missing; the preview shows how the installation goes.
 */
export async function installMissingPackages(appId: number, commitHash?: string): Promise<boolean> {
  const run = runningApps.get(appId);
  if (!run?.isInstalled || run.isStopping || run.mode === "cloud") return false;
  const report = (error: unknown) => log.warn(`Packages of app ${appId} may be missing:`, error);
  const filePath = "package.json";
  const isMissing = await workInFolder(appId, "find-missing-packages", async (path) =>
    lacksPackages(path, commitHash && (await gitFileAtCommit({ path, filePath, commitHash }))),
  ).catch(report);
  if (!isMissing) return false;
  appRunController.executeExternalLifecycle({ appId, operation: "restart" }).catch(report);
  return true;
}
