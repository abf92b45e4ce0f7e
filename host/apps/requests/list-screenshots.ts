/*
 * Returns the screenshots of one app, loading its record first because the listing works on the
 * record, not the id.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { loadApp } from "../app-records.ts";
import { listScreenshots } from "../screenshots.ts";

export function registerListScreenshots(): void {
  registerContractHandler(appContracts.listAppScreenshots, async (_event, { appId }) => ({
    screenshots: await listScreenshots(loadApp(appId)),
  }));
}
