import { miscContracts } from "#bridge/contracts/misc.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { loadApp } from "../../app-records.ts";
import { readEnvEntries } from "../../env-file.ts";
import { resolveAppDirectory } from "../../names.ts";
import { explained } from "./explained.ts";

export function registerGetAppEnvVars(): void {
  registerContractHandler(miscContracts.getAppEnvVars, (_event, { appId }) =>
    explained("Failed to get environment variables", () =>
      readEnvEntries({ appPath: resolveAppDirectory(loadApp(appId)) }),
    ),
  );
}
