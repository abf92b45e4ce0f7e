import { isDeepStrictEqual } from "node:util";
import { type EnvVar, type EnvVarChange, miscContracts } from "#bridge/contracts/misc.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { validationError } from "#bridge/shared/errors.ts";
import { changeEnvText, parseEnvFile, rewriteEnvLocal, serializeEnvFile } from "../../env-file.ts";
import type { CloudSandboxSync } from "../../services.ts";
import { writeInFolder } from "../../work-in-folder.ts";
import { explained } from "./explained.ts";

export function registerChangeAppEnvVars(sandboxes: CloudSandboxSync): void {
  registerContractHandler(miscContracts.changeAppEnvVars, (_event, { appId, changes }) =>
    explained("Failed to set environment variables", async () => {
      for (const { to } of changes) {
        // A line break in a name, say, would begin another variable.
        if (to && !isDeepStrictEqual(parseEnvFile(serializeEnvFile([to])), [to]))
          throw validationError(
            `"${to.key}" can't be stored in .env.local with this name and value`,
          );
      }
      await writeInFolder(appId, "change-app-env-vars", (folder) =>
        rewriteEnvLocal(folder, (text) =>
          withVariables(text, changes.reduce(applyChange, parseEnvFile(text ?? ""))),
        ),
      );
      sandboxes.scheduleCloudSandboxSync({ appId, changedPaths: [".env.local"] });
    }),
  );
}

function applyChange(envVars: EnvVar[], { from, to }: EnvVarChange): EnvVar[] {
  if (to && !envVars.some(({ key }) => key === from))
    return [...envVars.filter(({ key }) => key !== to.key), to];
  return envVars.flatMap((entry) => (entry.key === from ? (to ?? []) : entry));
}

/** Keeps the user's comments and layout, unless the order of the variables has changed. */
function withVariables(text: string | null, envVars: EnvVar[]): string {
  if (!text) return serializeEnvFile(envVars);
  const changes = Object.fromEntries<string | null>([
    ...parseEnvFile(text).map(({ key }) => [key, null] as const),
    ...envVars.map(({ key, value }) => [key, value] as const),
  ]);
  const changed = changeEnvText(text, changes);
  return isDeepStrictEqual(parseEnvFile(changed), envVars) ? changed : serializeEnvFile(envVars);
}
