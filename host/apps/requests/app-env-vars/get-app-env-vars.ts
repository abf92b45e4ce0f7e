/*
 * Answers two requests from a fresh reading of the app's entries: one gives only the names, the
 * other the value of a single name. Values thus leave the host only when one is asked for.
 */
import { miscContracts } from "#bridge/contracts/misc.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { folderOfApp } from "../../app-records.ts";
import { readEnvEntries } from "../../env-file.ts";
import { explained } from "./explained.ts";

export function registerGetAppEnvVars(): void {
  const read = (appId: number) =>
    explained("Failed to get environment variables", () =>
      readEnvEntries({ appPath: folderOfApp(appId) }),
    );
  // A name that is assigned twice is listed twice.
  registerContractHandler(miscContracts.getAppEnvVars, async (_event, { appId }) =>
    (await read(appId)).map(({ key }) => key),
  );
  // An unknown name gives the same empty text as a variable without a value.
  registerContractHandler(
    miscContracts.revealAppEnvVar,
    async (_event, { appId, key }) =>
      // When a key is assigned several times, the last one counts.
      (await read(appId)).findLast((entry) => entry.key === key)?.value ?? "",
  );
}
