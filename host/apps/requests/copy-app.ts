import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { toAppView } from "../app-records.ts";
import { copyApp } from "../copy-app.ts";

export function registerCopyApp(): void {
  registerContractHandler(appContracts.copyApp, async (_event, input) => ({
    app: toAppView(await copyApp(input)),
  }));
}
