// Keeps an app's pnpm-workspace.yaml in a shape that installs without prompts. Nothing here throws:
// a file that we can't handle must not keep the app from starting.
import { join } from "node:path";
import { sendTelemetryEvent } from "#bridge/host/telemetry.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { appOperationCoordinator } from "#host/apps/operation-coordinator.ts";
import { createLogger } from "#host/base/logging.ts";
import { readProjectText, writeProjectFile } from "#host/base/project-folder.ts";
import { gitCommit, gitStageFile } from "#host/git/index.ts";
import {
  type AllowBuildsList,
  builtInAllowBuildsList,
  getRemoteAllowBuildsList,
  readListHeaders,
} from "./allow-builds-list.ts";
import type { IgnoredBuild } from "./ignored-builds.ts";
import { applyAllowBuildsList } from "./workspace-edits.ts";
import { findManagedBlock, splitLines } from "./workspace-lines.ts";

const log = createLogger("socket_firewall");

export const workspaceFile = "pnpm-workspace.yaml";

/** Brings the block of allowed builds up to date, and leaves committing to the caller. */
export async function syncDefaultAllowBuilds({
  appPath,
}: {
  appPath: string;
}): Promise<{ changed: boolean; promotedPackages: string[] }> {
  try {
    const { changed, promotedPackages } = await rewriteWorkspaceFile(appPath);
    return { changed, promotedPackages };
  } catch (error) {
    log.warn("Failed to update pnpm allowBuilds config:", error);
    return { changed: false, promotedPackages: [] };
  }
}

export async function approveDefaultPnpmBuilds(
  appPath: string,
): Promise<{ promotedPackages: string[] }> {
  const { changed, promotedPackages } = await syncDefaultAllowBuilds({ appPath });
  if (changed) {
    await commitFiles(appPath, [workspaceFile], "approve pnpm dependency builds").catch(
      (error: unknown) => log.warn("Failed to commit pnpm allowBuilds config:", error),
    );
  }
  return { promotedPackages };
}

/** Denies the builds that pnpm has skipped. Returns those that nobody had decided on before. */
export async function recordIgnoredBuilds({
  appPath,
  ignoredBuilds,
  source,
}: {
  appPath: string;
  ignoredBuilds: readonly IgnoredBuild[];
  /** Where the install ran, for telemetry. */
  source: string;
}): Promise<{ deniedBuilds: IgnoredBuild[] }> {
  const deniedBuilds = await recordDeniedPnpmBuilds(appPath, ignoredBuilds);
  if (deniedBuilds.length > 0) {
    await commitFiles(appPath, [workspaceFile], "record denied pnpm dependency builds").catch(
      (error: unknown) => log.warn("Failed to commit denied pnpm builds config:", error),
    );
    const packages = deniedBuilds.map(({ packageSpec }) => packageSpec);
    sendTelemetryEvent("pnpm:build-auto-denied", { packages, source });
  }
  return { deniedBuilds };
}

async function recordDeniedPnpmBuilds(appPath: string, ignoredBuilds: readonly IgnoredBuild[]) {
  if (ignoredBuilds.length === 0) return [];
  try {
    const names = ignoredBuilds.map(({ packageName }) => packageName);
    const { deniedPackages } = await rewriteWorkspaceFile(appPath, names);
    return ignoredBuilds.filter(({ packageName }) => deniedPackages.includes(packageName));
  } catch (error) {
    log.warn("Failed to record denied pnpm builds:", error);
    return [];
  }
}

function rewriteWorkspaceFile(appPath: string, namesToDeny: string[] = []) {
  return withKeyedLock(join(appPath, workspaceFile), async () => {
    // Before reading: the file may change while the service takes its time.
    const remoteList = await getRemoteAllowBuildsList();
    const before = (await readProjectText(appPath, workspaceFile)) ?? "";
    const edit = applyAllowBuildsList(before, remoteList ?? offlineList(before), namesToDeny);
    const changed = edit.content !== before;
    if (changed) {
      await appOperationCoordinator.claimFiles(() =>
        writeProjectFile(appPath, workspaceFile, edit.content),
      );
    }
    return { ...edit, changed };
  });
}

/** None for a block that came from the service: it is newer than the built-in list. */
function offlineList(content: string): AllowBuildsList | null {
  const lines = splitLines(content);
  const block = findManagedBlock(lines);
  const { schema, channel } = readListHeaders(block ? lines.slice(block.start, block.end) : []);
  return schema === "v1" && channel === "remote" ? null : builtInAllowBuildsList();
}

/** Commits these files alone; what the user has staged stays staged. */
export function commitFiles(path: string, paths: string[], message: string): Promise<void> {
  return appOperationCoordinator.claimFiles(async () => {
    for (const filepath of paths) await gitStageFile({ path, filepath });
    await gitCommit({ path, message, paths });
  });
}
