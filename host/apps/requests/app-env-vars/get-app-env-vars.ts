import { miscContracts } from "#bridge/contracts/misc.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { folderOfApp } from "../../app-records.ts";
import { readEnvEntries } from "../../env-file.ts";
import { explained } from "./explained.ts";

export function registerGetAppEnvVars(): void {
  registerContractHandler(miscContracts.getAppEnvVars, (_event, { appId }) =>
    explained("Failed to get environment variables", () =>
      readEnvEntries({ appPath: folderOfApp(appId) }),
    ),
  );
}
