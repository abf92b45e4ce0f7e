import { isDeepStrictEqual } from "node:util";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { parseEnvFile, rewriteEnvLocal, serializeEnvFile } from "../../env-file.ts";
import type { CloudSandboxSync } from "../../services.ts";
import { workInFolder } from "../../work-in-folder.ts";
import { explained } from "./explained.ts";

export function registerSetAppEnvVars(sandboxes: CloudSandboxSync): void {
  registerContractHandler(miscContracts.setAppEnvVars, (_event, { appId, envVars }) =>
    explained("Failed to set environment variables", async () => {
      for (const entry of envVars) {
        // A line break in a name, say, would begin another variable.
        if (isDeepStrictEqual(parseEnvFile(serializeEnvFile([entry])), [entry])) continue;
        const message = `"${entry.key}" can't be stored in .env.local with this name and value`;
        throw new VelkrinStudioError(message, ErrorKind.Validation);
      }
      await workInFolder(appId, "set-app-env-vars", (folder) =>
        rewriteEnvLocal(folder, () => serializeEnvFile(envVars)),
      );
      sandboxes.scheduleCloudSandboxSync({ appId, changedPaths: [".env.local"] });
    }),
  );
}
