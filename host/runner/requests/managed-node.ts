/*
 * Installs, cancels and removes the Node that the app manages itself. After an installation the
 * settings are changed and the search path is refreshed; removal does the same in the other
 * direction before it deletes the folder. The outcome of an installation is also reported as
 * telemetry.
 */
import { rm } from "node:fs/promises";
import { systemContracts, systemEvents } from "#bridge/contracts/system.ts";
import { safeSend } from "#bridge/host/broadcast.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { sendTelemetryEvent } from "#bridge/host/telemetry.ts";
import { ErrorKind, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import { ManagedNodeInstallError } from "../node/install-error.ts";
import { cancelManagedNodeInstall, installManagedNode } from "../node/install.ts";
import { findNodeIn, getManagedNodeRoot } from "../node/installation.ts";
import { refreshNodeSearchPath } from "../node/search-path.ts";
import { forgetManagedPnpmFailure } from "../pnpm/managed-pnpm.ts";
import type { RunnerServices } from "../services.ts";

const report = (properties: Record<string, string>) =>
  sendTelemetryEvent("managed_node_install", properties);

export function registerManagedNodeHandlers(shell: RunnerServices["shell"]): void {
  registerContractHandler(systemContracts.installManagedNode, async ({ sender }) => {
    report({ status: "started" });
    try {
      // Progress goes only to the sender of the request.
      const nodeVersion = await installManagedNode(shell().session, (progress) =>
        safeSend(sender, systemEvents.managedNodeInstallProgress.channel, progress),
      );
      // Runs only after a complete installation, so a failed or cancelled one leaves the settings
      // as they were.
      await useManagedNode();
      report({ status: "succeeded", node_version: nodeVersion });
      return { nodeVersion };
    } catch (error) {
      const category = error instanceof ManagedNodeInstallError ? error.category : "unknown";
      // Cancelling arrives as an error like the others, but is not counted as a failure. The
      // caller gets the error in both cases.
      if (isVelkrinStudioError(error) && error.kind === ErrorKind.UserCancelled)
        report({ status: "cancelled" });
      else report({ status: "failed", failure_category: category });
      throw error;
    }
  });

  registerContractHandler(systemContracts.cancelManagedNodeInstall, cancelManagedNodeInstall);

  registerContractHandler(systemContracts.removeManagedNode, async () => {
    // Windows deletes no program that runs: then half of it is left, which no app should be given.
    writeSettings({ nodeRuntimePreference: "system" });
    await refreshNodeSearchPath();
    // Comes last, so that if the deletion fails, the preference is already the system's Node. With
    // force, a folder that is already gone is no error.
    await rm(getManagedNodeRoot(), { recursive: true, force: true });
  });
}

/** A folder that the user has chosen stays in use. */
async function useManagedNode(): Promise<void> {
  // Looks for a Node in the chosen folder instead of trusting the setting, so a path where none is
  // found doesn't block the managed one.
  const custom = await findNodeIn(readSettings().customNodePath);
  // Spreading false adds nothing, so with a custom Node the preference keeps its present value.
  writeSettings({
    disablePreviewNodeAutoInstall: false,
    ...(!custom && { nodeRuntimePreference: "managed" }),
  });
  await refreshNodeSearchPath();
  // A pnpm failure from before this installation should not count against the new Node.
  forgetManagedPnpmFailure();
}
