/*
 * Clears one app's preview data, then the whole TypeScript cache folder; if the first step fails,
 * the request fails and the cache stays, while a failed removal is ignored.
 */
import { rm } from "node:fs/promises";
import { systemContracts } from "#bridge/contracts/system.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { getTypeScriptCachePath } from "../folders.ts";

export function registerClearSessionDataHandler(
  clearPreviewData: (appId: number) => Promise<void>,
): void {
  registerContractHandler(systemContracts.clearSessionData, async (_event, { appId }) => {
    await clearPreviewData(appId);
    await rm(getTypeScriptCachePath(), { recursive: true, force: true }).catch(() => {
      // A cache that stays does no harm.
    });
  });
}
