/*
 * Lets windows acquire, restore and release their interest in an app's preview. The window is
 * identified by the sender of the request, and the coordinator does the counting of who is
 * interested.
 */
import { versionContracts } from "#bridge/contracts/version.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { loadApp } from "#host/apps/app-records.ts";
import type { VersionPreviewCoordinator } from "../actor/coordinator.ts";

export function registerWindowInterests(previews: VersionPreviewCoordinator): void {
  const acquisitions = [
    [versionContracts.acquirePreviewWindowInterest, "acquireWindowInterest"],
    [versionContracts.restorePreviewWindowInterest, "restoreWindowInterest"],
  ] as const;
  for (const [contract, acquire] of acquisitions) {
    registerContractHandler(contract, ({ sender }, { appId }) => {
      // The window may have closed while its request was on the way; it must not be registered any
      // more.
      if (sender.isDestroyed()) return { acquired: false };
      windowRegistry.ensureRegistered(sender);
      loadApp(appId);
      return { acquired: previews[acquire](appId, sender.id) };
    });
  }

  registerContractHandler(versionContracts.releasePreviewWindowInterest, ({ sender }, input) => {
    const windowSessionId = windowRegistry.ensureRegistered(sender);
    const window = { webContentsId: sender.id, windowSessionId };
    // The sender's ids are spread last, so they win over fields of the same name in the request.
    return { cleanupStarted: previews.releaseWindowInterest({ ...input, ...window }) };
  });
}
