/*
 * Replaces all variables in an app's .env.local by the given list. Each entry must survive being
 * written and read back before the folder is touched, and the sandbox sync is scheduled only after
 * the write. The existing text is edited in place where that yields exactly the list, and written
 * anew otherwise.
 */
import { isDeepStrictEqual } from "node:util";
import { type EnvVar, miscContracts } from "#bridge/contracts/misc.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { changeEnvText, parseEnvFile, rewriteEnvLocal, serializeEnvFile } from "../../env-file.ts";
import type { CloudSandboxSync } from "../../services.ts";
import { writeInFolder } from "../../work-in-folder.ts";
import { explained } from "./explained.ts";

export function registerSetAppEnvVars(sandboxes: CloudSandboxSync): void {
  registerContractHandler(miscContracts.setAppEnvVars, (_event, { appId, envVars }) =>
    explained("Failed to set environment variables", async () => {
      // One entry that fails refuses the whole list, with nothing written.
      for (const entry of envVars) {
        // A line break in a name, say, would begin another variable.
        if (isDeepStrictEqual(parseEnvFile(serializeEnvFile([entry])), [entry])) continue;
        const message = `"${entry.key}" can't be stored in .env.local with this name and value`;
        throw new VelkrinStudioError(message, ErrorKind.Validation);
      }
      await writeInFolder(appId, "set-app-env-vars", (folder) =>
        rewriteEnvLocal(folder, (text) => withVariables(text, envVars)),
      );
      sandboxes.scheduleCloudSandboxSync({ appId, changedPaths: [".env.local"] });
    }),
  );
}

/** Keeps the user's comments and layout, unless the order of the variables has changed. */
function withVariables(text: string | null, envVars: EnvVar[]): string {
  if (!text) return serializeEnvFile(envVars);
  // Later pairs win in fromEntries, so null remains only for names missing from the new list: with
  // A=0 and B=2 in the file and A=1 given, this is A: "1", B: null.
  const changes = Object.fromEntries<string | null>([
    ...parseEnvFile(text).map(({ key }) => [key, null] as const),
    ...envVars.map(({ key, value }) => [key, value] as const),
  ]);
  const changed = changeEnvText(text, changes);
  // Editing in place can't reorder variables or hold a name twice. When the result reads back
  // differently from the list, the file is written from the list alone, and its comments are lost.
  return isDeepStrictEqual(parseEnvFile(changed), envVars) ? changed : serializeEnvFile(envVars);
}
