import { templateContracts } from "#bridge/contracts/template.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { loadApp, updateApp } from "../../app-records.ts";

/** The theme that the next turns of an app's chats follow. */
export function registerAppTheme(): void {
  registerContractHandler(
    templateContracts.getAppTheme,
    (_event, { appId }) => loadApp(appId).themeId,
  );
  registerContractHandler(templateContracts.setAppTheme, (_event, { appId, themeId }) => {
    loadApp(appId);
    updateApp(appId, { themeId });
  });
}
