import { readFile } from "node:fs/promises";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { parseEnvFile } from "../../env-file.ts";
import { isMissing } from "#host/base/safe-paths.ts";
import { envFileOf, explained } from "./env-file-of.ts";

export function registerGetAppEnvVars(): void {
  registerContractHandler(miscContracts.getAppEnvVars, (_event, { appId }) =>
    explained("Failed to get environment variables", async () => {
      const text = await readFile(envFileOf(appId), "utf8").catch((error: unknown) => {
        if (isMissing(error)) return "";
        throw error;
      });
      return parseEnvFile(text);
    }),
  );
}
