/*
 * Registers the duplication of an app. Only the cloud service is taken from the services, and the
 * new record is answered as an app view.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { toAppView } from "../app-records.ts";
import { copyApp } from "../copy-app.ts";
import type { AppServices } from "../services.ts";

export function registerCopyApp({ cloud }: AppServices): void {
  registerContractHandler(appContracts.copyApp, async (_event, input) => ({
    app: toAppView(await copyApp(cloud, input)),
  }));
}
